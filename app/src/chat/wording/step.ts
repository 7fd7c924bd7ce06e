// What a step is called: "Ran a command", "Searching the web".

import type { Args } from "@/api/task/agent";
import { baseName } from "@/lib/format";
import { scrollDirection } from "@/screen";
import { connectionTool, hostOf, keysText, listArg, numberArg, quoted, spaced, textArg } from "./names";
import { conjugate, type Verb } from "./verbs";

export interface StepText {
  title: string;
  detail: string;
  /** The detail is a command or a program. */
  code?: boolean;
}

type Phrase = [verb: Verb, object: string, detail?: string, code?: boolean];
type Wording = Phrase | ((args: Args) => Phrase);

const NAME_LENGTH = 32;

const file = (args: Args, fallback = "a file", name = "path") => baseName(textArg(args, name)) || fallback;
const host = (args: Args) => hostOf(textArg(args, "url"));
const item = (args: Args) => quoted(textArg(args, "name"), NAME_LENGTH) || "an item";
const inApp = (app: string) => (app ? ` in ${app}` : "");

function files(args: Args, fallback: string): string {
  const paths = listArg(args, "paths");
  return paths.length > 1 ? `${paths.length} files` : baseName(paths[0] ?? "") || fallback;
}

function relocation(verb: Verb, args: Args): Phrase {
  const to = file(args, "", "to");
  return [verb, file(args, "a file", "from"), to && `to ${to}`];
}

function spreadsheet(args: Args): Phrase {
  const name = file(args, "a spreadsheet");
  if (args.action === "read") return ["read", name];
  return [args.action === "edit" ? "change" : "make", name];
}

function openApp(args: Args): Phrase {
  const app = textArg(args, "app");
  return app ? ["open", app, host(args)] : ["open", host(args) || "an app"];
}

function screenClick(args: Args): Phrase {
  if (args.button === "right") return ["rightClick", "on the screen"];
  return [numberArg(args, "count") >= 2 ? "doubleClick" : "click", "on the screen"];
}

const stepsOf = (args: Args): unknown[] => (Array.isArray(args.steps) ? args.steps : []);

function pageActions(args: Args): Phrase {
  const count = stepsOf(args).length;
  return ["take", count > 1 ? `${count} actions on the page` : "an action on the page"];
}

function appAction(args: Args, app: string): Phrase {
  const steps = stepsOf(args);
  const where = inApp(app);
  if (steps.length > 1) return ["take", `${steps.length} actions${where}`];
  if (typeof steps[0] === "object" && steps[0]) return appAction({ ...steps[0], steps: undefined }, app);

  const menu = textArg(args, "menu");
  if (menu) return ["choose", menu.trim().replace(/\s*>\s*/g, " › ") + where];

  const value = quoted(textArg(args, "value"));
  switch (args.action) {
    case "set":
      return ["fill", item(args) + where, value];
    case "check":
      return ["tick", item(args) + where];
    case "uncheck":
      return ["untick", item(args) + where];
    case "pick":
      return ["choose", (value || "an option") + where];
    case "focus":
      return ["focus", item(args) + where];
    case "scroll_to":
      return ["scroll", `${app || "the app"} to ${item(args)}`];
    case "raise":
      return ["bring", `${app || "a window"} to the front`];
    case "close":
      return ["close", `a window${where}`];
    case "minimize":
      return ["minimize", `a window${where}`];
    case "type":
      return ["type", (value || "text") + where];
    case "key":
      return ["press", (keysText(textArg(args, "keys", "key", "value")) || "a key") + where];
    default:
      return ["press", item(args) + where];
  }
}

// Tools that read alike share a row.
const ROWS: Record<string, Wording> = {
  "bash shell powershell exec run": (args) => ["run", "a command", textArg(args, "command"), true],
  repl: (args) => ["run", "code", textArg(args, "code", "command"), true],
  "bash_output task_output": ["check", "a command's progress"],
  bash_input: ["send", "input to a command"],
  "bash_kill task_stop": ["stop", "a command"],
  monitor: ["watch", "for changes"],
  sleep: ["wait", ""],

  read: (args) => ["read", file(args)],
  read_files: (args) => ["read", files(args, "files")],
  read_pdf: (args) => ["read", file(args, "a PDF")],
  write: (args) => ["write", file(args)],
  "edit notebook_edit": (args) => ["edit", file(args)],
  delete: (args) => ["delete", file(args)],
  move: (args) => relocation("move", args),
  copy: (args) => relocation("copy", args),
  list: (args) => ["look", `in ${file(args, "the folder").replace(/^\.$/, "the folder")}`],
  search: (args) => ["search", "the files", textArg(args, "pattern", "query")],
  view: (args) => ["show", files(args, "a file")],
  spreadsheet,
  checkpoint: (args) => (args.id ? ["restore", "earlier files"] : ["check", "saved changes"]),
  lsp: (args) => ["look", "up code", file(args, "")],

  web_search: (args) => ["search", "the web", textArg(args, "query")],
  "web_fetch fetch": (args) => ["read", host(args) || "a page"],
  browser_navigate: (args) => ["open", host(args) || "a page"],
  browser_click: (args) => ["click", quoted(textArg(args, "name", "text", "find"), NAME_LENGTH) || "on the page"],
  browser_type: (args) => ["type", quoted(textArg(args, "text")) || "into the page"],
  browser_press: (args) => ["press", keysText(textArg(args, "keys", "key")) || "a key"],
  browser_scroll: ["scroll", "the page"],
  "browser_snapshot browser_read browser_read_all": ["read", "the page"],
  browser_read_pdf: ["read", "the PDF in the browser"],
  browser_back: ["go", "back"],
  browser_new_tab: (args) => ["open", "a new tab", host(args)],
  browser_switch_tab: ["switch", "tabs"],
  browser_close_tab: ["close", "a tab"],
  browser_tabs: ["check", "the open tabs"],
  browser_wait_for: ["wait", "for the page"],
  browser_screenshot: ["take", "a picture of the page"],
  browser_fields: ["look", "at the page's form"],
  browser_links: ["list", "the page's links"],
  browser_scrollers: ["find", "the page's scrolling areas"],
  browser_media: ["play", "the page's audio or video"],
  browser_upload: ["attach", "a file to the page"],
  browser_dialog: ["check", "a message the page showed"],
  browser_sequence: pageActions,
  browser_ask_user: ["ask", "you to take over the browser"],
  browser_finish_booking: ["finish", "the booking"],
  browser_save_recipe: ["save", "how to use this site"],
  browser_run_recipe: ["follow", "saved steps for this site"],

  screenshot: (args) => ["take", args.window ? "a screenshot of a window" : "a screenshot of the screen"],
  list_windows: (args) => ["check", "which windows are open", textArg(args, "app")],
  list_apps: (args) => ["check", args.running ? "which apps are open" : "which apps are installed"],
  open_app: openApp,
  quit_app: (args) => ["quit", textArg(args, "app") || "an app"],
  raise_window: (args) => ["bring", `${textArg(args, "app") || "a window"} to the front`],
  app_snapshot: (args) => ["look", `at what's on screen in ${textArg(args, "app") || "the app"}`],
  app_act: (args) => appAction(args, textArg(args, "app")),
  app_click: (args) => ["click", item(args) + inApp(textArg(args, "app"))],
  computer_click: screenClick,
  computer_move: ["move", "the pointer"],
  computer_drag: ["drag", "on the screen"],
  computer_scroll: (args) => ["scroll", scrollDirection(numberArg(args, "dx"), numberArg(args, "dy")) || "the screen"],
  computer_type: (args) => ["type", quoted(textArg(args, "text")) || "text"],
  computer_key: (args) => ["press", keysText(textArg(args, "key", "keys")) || "a key"],
  request_permission: ["ask", "for a permission"],

  todo_write: ["update", "the plan"],
  enter_plan_mode: ["start", "planning"],
  exit_plan_mode: ["finish", "the plan"],
  ask_user_question: ["ask", "you a question"],
  remember: ["save", "a memory"],
  forget: ["forget", "a memory"],
  task: (args) => ["start", "a helper", textArg(args, "description")],
  enter_worktree: (args) => ["open", "a separate copy of the project", textArg(args, "branch")],
  exit_worktree: (args) => (args.remove ? ["delete", "the project's separate copy"] : ["go", "back to the project"]),
  skill: (args) => ["load", textArg(args, "name") ? `the ${textArg(args, "name")} skill` : "a skill"],
  skill_search: ["look", "for a skill"],
  tool_search: ["look", "for a tool"],
  cron_create: ["schedule", "a run"],
  cron_list: ["list", "scheduled runs"],
  cron_delete: ["cancel", "a scheduled run"],
  send_message: ["send", "a message to a teammate"],
  config: (args) => (args.value === undefined ? ["check", "the settings"] : ["change", "a setting"]),
};

const WORDINGS = new Map(
  Object.entries(ROWS).flatMap(([tools, wording]) => tools.split(" ").map((tool) => [tool, wording] as const)),
);

function phraseOf(tool: string, args: Args): Phrase {
  const connection = connectionTool(tool);
  if (connection) return ["use", connection.server, spaced(connection.tool)];
  const wording = WORDINGS.get(tool) ?? ["use", spaced(tool) || "a tool"];
  return typeof wording === "function" ? wording(args) : wording;
}

export function describeStep(tool: string, args: Args | undefined, status: string): StepText {
  const [verb, object, detail = "", code] = phraseOf(tool, args ?? {});
  return { title: `${conjugate(verb, status)} ${object}`.trim(), detail, code };
}
