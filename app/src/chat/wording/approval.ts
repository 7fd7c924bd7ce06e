import type { ApprovalCall, Args } from "@/api/task/agent";
import { capitalised, uncapitalised } from "@/lib/format";
import { changeOf } from "./change";
import { connectionTool, FOLDER_CONSENT, isComputerTool, listArg, spaced, textArg } from "./names";
import { describeStep } from "./step";

const FILE_BELOW = "The exact file is shown below.";

const ROWS: [tools: string[], title: string, consequence?: string][] = [
  [
    ["shell", "bash", "exec", "run"],
    "Palvo wants to run a command",
    "It starts in your folder, but can change anything that you can.",
  ],
  [["write"], "Palvo wants to create or overwrite a file", FILE_BELOW],
  [["spreadsheet"], "Palvo wants to create or change a spreadsheet", FILE_BELOW],
  [["edit"], "Palvo wants to change a file", "You can review the change in the transcript afterwards."],
  [["delete", "remove"], "Palvo wants to delete something", "This cannot be undone from here — check the path below."],
  [["move", "copy"], "Palvo wants to move or copy a file"],
  [
    ["browser", "browse", "open_page", "browser_navigate", "browser_new_tab"],
    "Palvo wants to open a page in its browser",
    "The agent's browser keeps its own cookies and logins — separate from yours.",
  ],
  [["browser_dialog"], "Palvo wants to answer a message the page showed"],
  [["app_act", "app_click"], "Palvo wants to work in another app"],
  [["checkpoint"], "Palvo wants to restore earlier files"],
  [["config"], "Palvo wants to change a setting"],
  [["fetch", "web_fetch", "http"], "Palvo wants to fetch a web page"],
  [
    ["computer", "computer_use"],
    "Palvo wants to use your mouse and keyboard",
    "You will see every action live, and Stop halts it instantly.",
  ],
];

function heading(tool: string): { title: string; consequence?: string } {
  const server = connectionTool(tool)?.server;
  if (server) {
    return {
      title: `Palvo wants to use ${server}`,
      consequence: `Through your ${server} connection — the exact request is shown below.`,
    };
  }
  const kind = tool.startsWith("computer_") ? "computer" : tool;
  const [, title = `Palvo wants to ${uncapitalised(describeStep(tool, undefined, "").title)}`, consequence] =
    ROWS.find(([tools]) => tools.includes(kind)) ?? [];
  return { title, consequence };
}

export interface ApprovalLine {
  /** What the line is, where its text alone doesn't say. */
  lead?: string;
  text: string;
  /** Long ones fold, but never a command: removed and added lines, or other text that will act. */
  folds?: "change" | "text";
}

const FOLDER_WISHES = new Map([
  ["allow rule", "Allow this without asking"],
  ["working folder", "Work in another folder too"],
  ["mode", "Set the permission mode"],
  ["hook", "Run a command by itself"],
  ["server", "Start a connection"],
]);

function folderLine({ summary }: ApprovalCall): ApprovalLine {
  const [, kind = "", text = ""] = /^([a-z ]+): (.*)$/s.exec(summary) ?? [];
  const lead = FOLDER_WISHES.get(kind);
  return lead ? { lead, text } : { text: summary };
}

/**
 * Writes out the characters that could hide or reorder a part of what is being allowed, and counts those that would
 * only push it out of sight.
 */
function visible(text: string): string {
  return text
    .replace(/(?![\n\t])[\p{Cc}\p{Cf}]/gu, (hidden) => `\\u{${hidden.codePointAt(0)?.toString(16)}}`)
    .replace(/\n(?:[^\S\n]*\n){4,}/g, (gap) => `\n[${gap.split("\n").length - 2} empty lines]\n`)
    .replace(/[^\S\n]{100,}/g, (gap) => ` [${gap.length} blanks] `);
}

/** Nothing of the step is left out: `type, name "Date", text "2030-01-15"`. */
function stepLine(step: unknown): string {
  if (typeof step !== "object" || !step) return JSON.stringify(step);
  const word = (text: unknown) => (typeof text === "string" && /^\w+$/.test(text) ? text : JSON.stringify(text));
  const { action, ...rest } = step as Args;
  const details = Object.entries(rest).map(([key, value]) => `${word(key)} ${JSON.stringify(value)}`);
  return (action === undefined ? details : [word(action), ...details]).join(", ");
}

/** What a step in the browser or on the screen enters, attaches or does; its summary may not say that. */
function operation(tool: string, args: Args = {}): string {
  if (!tool.startsWith("browser_") && !isComputerTool(tool)) return "";
  // A site recipe has params, and a choice where it had stopped.
  const steps = [args.steps, args.choice, args.params].flatMap((given) => given ?? []);
  const only = (...names: string[]) =>
    Object.fromEntries(Object.entries(args).filter(([name]) => names.includes(name)));
  if (args.choose || args.submit) steps.push(only("text", "value", "choose", "submit"));
  if (args.dismiss) steps.push(only("dismiss")); // pressed too, where something covers a step
  return steps.map(stepLine).join("\n") || listArg(args, "paths").join("\n") || textArg(args, "value", "text");
}

/** As words of its own: "confirmation" doesn't tell "on". */
function tells(summary: string, text: string): boolean {
  const around = summary.split(text);
  return around.some((before, index) => !/\w$/.test(before) && !/^\w/.test(around[index + 1] ?? "x"));
}

/** What the call is given besides: the prompt of a schedule, the text of a memory, a line for a running program. */
function details(summary: string, args: Args = {}): string {
  const untold = Object.entries(args).flatMap(([key, value]) => {
    const text = typeof value === "string" ? value : JSON.stringify(value);
    return value === false || value === null || !text || tells(summary, text) ? [] : { key, text };
  });
  return untold.map(({ key, text }) => (untold.length > 1 ? `${spaced(key)}: ${text}` : text)).join("\n");
}

// A summary may be shortened; what acts is allowed only as a whole.
function callLine({ toolName, summary, args }: ApprovalCall): ApprovalLine {
  if (connectionTool(toolName) && args) return { lead: summary, text: visible(JSON.stringify(args, null, 2)) };
  const command = (textArg(args, "command", "code") || operation(toolName, args)).trim();
  if (!command) {
    const change = args && changeOf(toolName, args);
    const text = change || details(summary, args);
    // The beginning of a long path is cut, and it tells whose file it is.
    const path = textArg(args, "path").trim();
    const lead = change && !summary.includes(path) ? `${summary}: ${path}` : summary;
    return text
      ? { lead: visible(lead), text: visible(text), folds: change ? "change" : "text" }
      : { text: visible(summary) };
  }
  if (summary.startsWith("run: ")) return { text: visible(command) };
  if (summary.includes(command)) return { text: visible(summary) };
  const [how] = /^run[^:]*: /.exec(summary) ?? [];
  return how ? { text: how + visible(command) } : { lead: visible(summary), text: visible(command) };
}

const RISKS = ["destructive", "write"];

export function describeApproval(calls: ApprovalCall[]) {
  const [first] = calls;
  const risk = RISKS.find((risk) => calls.some((call) => call.risk === risk)) ?? first?.risk ?? "";
  const warnings = [...new Set(calls.flatMap((call) => capitalised(call.warning ?? "") || []))];
  const message = warnings.length === 0 && first?.message !== first?.summary ? first?.message : undefined;

  if (first?.toolName === FOLDER_CONSENT) {
    const consequence = "Its own settings ask for this. If you decline, the task goes on without.";
    return { title: "This folder wants to…", consequence, lines: calls.map(folderLine), risk, warnings, message };
  }
  const { title, consequence } = heading(first?.toolName ?? "");
  const count = calls.length > 1 ? ` — ${calls.length} actions` : "";
  return { title: title + count, consequence, lines: calls.map(callLine), risk, warnings, message };
}
