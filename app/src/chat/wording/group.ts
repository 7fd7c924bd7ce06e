// What a row of steps is called: "Read 3 files, edited 2 files, running a command".
import { baseName, capitalised, counted, uncapitalised } from "@/lib/format";
import type { ToolEntry } from "../run/entries";
import { isComputerTool, listArg, textArg } from "./names";
import { describeStep } from "./step";

interface Label {
  finished: (count: number) => string;
  running: (file: string) => string;
}

const MOST_LABELS = 3;
const PLAN_UPDATED = "updated the plan";

function repeat(count: number): string {
  if (count === 1) return "";
  return count === 2 ? " twice" : ` ${count} times`;
}

const things = (did: string, noun: string, running: string): Label => ({
  finished: (count) => `${did} ${counted(count, noun)}`,
  running: () => running,
});
const files = (did: string, doing: string, noun = "file"): Label => ({
  finished: (count) => `${did} ${counted(count, noun)}`,
  running: (file) => `${doing} ${file || `a ${noun}`}`,
});
const repeated = (did: string, running: string): Label => ({
  finished: (count) => did + repeat(count),
  running: () => running,
});
const inSteps = (did: string, running: string): Label => ({
  finished: (count) => (count === 1 ? did : `${did} (${count} steps)`),
  running: () => running,
});
const once = (did: string, running: string): Label => ({ finished: () => did, running: () => running });

const ROWS: Record<string, Label> = {
  "bash powershell repl bash_input": things("ran", "command", "running a command"),
  "bash_output task_output monitor": repeated("checked output", "checking output"),
  bash_kill: {
    finished: (count) => `stopped ${counted(count, "process", "processes")}`,
    running: () => "stopping a process",
  },
  write: files("wrote", "writing"),
  "edit notebook_edit": files("edited", "editing"),
  "read read_files": files("read", "reading"),
  delete: files("deleted", "deleting"),
  move: files("moved", "moving"),
  copy: files("copied", "copying"),
  spreadsheet: files("worked on", "working on", "spreadsheet"),
  view: files("showed", "showing"),
  list: files("listed", "listing", "folder"),
  search: repeated("searched files", "searching files"),
  web_search: repeated("searched the web", "searching the web"),
  web_fetch: things("fetched", "page", "fetching a page"),
  screenshot: things("took", "screenshot", "taking a screenshot"),
  task: things("started", "helper", "running a helper"),
  todo_write: once(PLAN_UPDATED, "updating the plan"),
  remember: once("saved a memory", "saving a memory"),
};

const LABELS = new Map(
  Object.entries(ROWS).flatMap(([tools, label]) => tools.split(" ").map((tool) => [tool, label] as const)),
);

function labelOf({ tool, args }: ToolEntry, app: string): Label {
  const known = LABELS.get(tool);
  if (known) return known;
  if (tool.startsWith("browser_")) return inSteps("used the browser", "using the browser");
  if (isComputerTool(tool)) {
    return app ? inSteps(`worked in ${app}`, `working in ${app}`) : inSteps("used the computer", "using the computer");
  }
  const title = (status: string) => uncapitalised(describeStep(tool, args, status).title);
  return repeated(title("done"), title("running"));
}

function soleApp(steps: ToolEntry[]): string {
  const apps = new Set(steps.filter((step) => isComputerTool(step.tool)).map((step) => textArg(step.args, "app")));
  const [app = ""] = apps;
  return apps.size === 1 ? app : "";
}

const withStatus = (steps: ToolEntry[], ...statuses: string[]) =>
  steps.filter((step) => statuses.includes(step.status));

export function groupSummary(steps: ToolEntry[]): string {
  const app = soleApp(steps);
  const running = withStatus(steps, "running");

  const tallies = new Map<string, { label: Label; count: number; steps: number }>();
  for (const step of withStatus(steps, "done", "failed")) {
    const label = labelOf(step, app);
    const key = label.finished(1);
    const before = tallies.get(key) ?? { count: 0, steps: 0 };
    const count = listArg(step.args, "paths").length || 1;
    tallies.set(key, { label, count: before.count + count, steps: before.steps + 1 });
  }
  if (tallies.size > 1 || running.length > 0) tallies.delete(PLAN_UPDATED);

  const named = [...tallies.values()];
  const rest = named.length > MOST_LABELS ? named.splice(MOST_LABELS - 1) : [];
  const parts = named.map(({ label, count }) => label.finished(count));
  const more = rest.reduce((sum, tally) => sum + tally.steps, 0);
  if (more > 0) parts.push(counted(more, "more action"));

  const [first] = running;
  if (running.length > 1) parts.push(`running ${running.length} actions`);
  else if (first) parts.push(labelOf(first, app).running(baseName(textArg(first.args, "path"))));
  return capitalised(parts.join(", ") || counted(steps.length, "action"));
}

export function groupCounts(steps: ToolEntry[]) {
  return {
    running: withStatus(steps, "running").length,
    failed: withStatus(steps, "failed").length,
    declined: withStatus(steps, "denied").length,
    unanswered: withStatus(steps, "unanswered").length,
    skipped: withStatus(steps, "skipped", "disabled").length,
  };
}

/** From the first start to the last finish; 0 while a step runs, and for stored steps, which have no times. */
export function groupDuration(steps: ToolEntry[]): number {
  const starts = steps.flatMap((step) => step.startedAt ?? []);
  const ends = steps.flatMap((step) => step.finishedAt ?? []);
  return starts.length > 0 && ends.length === steps.length ? Math.max(...ends) - Math.min(...starts) : 0;
}

export function groupPlanSteps(steps: ToolEntry[]): string | undefined {
  const texts = steps.flatMap(({ step, stepIndex }) => {
    if (!step) return [];
    return stepIndex ? `Step ${stepIndex}: ${step}` : step;
  });
  return texts.length > 0 ? `For the plan: ${[...new Set(texts)].join(", ")}` : undefined;
}
