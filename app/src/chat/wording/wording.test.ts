import { expect, test } from "vitest";
import type { ApprovalCall } from "@/api/task/agent";
import type { ToolEntry } from "../run/entries";
import { newTaskState, type TaskState } from "../run/state";
import { describeApproval } from "./approval";
import { groupSummary } from "./group";
import { runStatus } from "./status";
import { describeStep } from "./step";
import { contextLines } from "./usage";

test.each([
  ["mcp__notion__search_pages", {}, "running", "Using notion | search pages"],
  ["computer_click", { count: 2 }, "done", "Double-clicked on the screen"],
  ["computer_key", { key: "cmd+shift+t ctrl++ pagedown" }, "pending", "Press Super+Shift+T Ctrl++ Page Down"],
  ["computer_scroll", { dx: -5, dy: 4 }, "done", "Scrolled left"],
  ["app_act", { menu: "File > Export", app: "Preview" }, "running", "Choosing File › Export in Preview"],
  [
    "app_act",
    { app: "Mail", steps: [{ action: "set", name: "To", value: "a\n b" }] },
    "done",
    "Filled in “To” in Mail | “a b”",
  ],
  ["move", { from: "a/b.txt", to: "c/d.txt" }, "denied", "Move b.txt | to d.txt"],
  ["web_fetch", { url: "https://www.example.org/a" }, "done", "Read example.org"],
  ["browser_type", { text: "x".repeat(41) }, "done", `Typed “${"x".repeat(39)}…”`],
  ["read", { path: { not: "a text" } }, "done", "Read a file"],
  ["constructor", {}, "done", "Used constructor"],
])("the step %s %j", (tool, args, status, expected) => {
  const { title, detail } = describeStep(tool, args, status);
  expect(detail ? `${title} | ${detail}` : title).toBe(expected);
});

test.each([
  ["read read read_files edit edit bash:running", "Read 3 files, edited 2 files, running a command"],
  ["read edit search list write", "Read 1 file, edited 1 file, 3 more actions"],
  ["todo_write search search:failed", "Searched files twice"],
  ["todo_write todo_write", "Updated the plan"],
  ["todo_write bash:running bash:running", "Running 2 actions"],
  ["bash:denied bash:skipped", "2 actions"],
  ["tool_search read_pdf read_pdf odd_tool:running", "Looked for a tool, read a PDF twice, using odd tool"],
  ["app_act app_click browser_back mcp__a__x mcp__a__y", "Worked in Mail (2 steps), used the browser, used a twice"],
])("the group %s", (tools, expected) => {
  const steps = tools.split(" ").map((step, id): ToolEntry => {
    const [tool = "", status = "done"] = step.split(":");
    return { id, kind: "tool", tool, status, detail: "", args: { app: "Mail" } };
  });
  expect(groupSummary(steps)).toBe(expected);
});

const call = (more: Partial<ApprovalCall>) => ({
  toolCallId: "",
  toolName: "bash",
  risk: "write",
  summary: "",
  ...more,
});

test("an approval shows the highest risk, every warning and each command whole", () => {
  const long = `echo ${"a".repeat(200)} && rm -r b`;
  const calls = [
    call({ summary: "ls \u202egnp.sh", warning: "first" }),
    call({ summary: "run: echo aaa… (216 chars)", args: { command: long }, risk: "destructive", warning: "second" }),
  ];
  expect(describeApproval(calls)).toMatchObject({
    title: "Palvo wants to run a command — 2 actions",
    risk: "destructive",
    warnings: ["First", "Second"],
    lines: [{ text: "ls \\u{202e}gnp.sh" }, { text: long }],
  });
});

test("an approval keeps in sight what stands far below or beside", () => {
  const command = `ls${"\n \n".repeat(75)}rm -r b;${" ".repeat(5000)}rm c\n\nls\n`;
  expect(describeApproval([call({ summary: "run: ls", args: { command } })]).lines).toEqual([
    { text: "ls\n[149 empty lines]\nrm -r b; [5000 blanks] rm c\n\nls" },
  ]);
});

test.each([
  ["browser_navigate", "open a page in its browser"],
  ["browser_fields", "look at the page's form"],
  ["browser_dialog", "answer a message the page showed"],
  ["app_act", "work in another app"],
  ["computer_drag", "use your mouse and keyboard"],
  ["odd_tool", "use odd tool"],
  ["", "use a tool"],
])("an approval of %s is asked for in words", (toolName, wish) => {
  expect(describeApproval([call({ toolName })]).title).toBe(`Palvo wants to ${wish}`);
});

test.each([
  ["browser_type", { mark: 3, text: "4111" }, "type into element [3]", "4111"],
  ["browser_type", { text: "Jai", choose: "Jaipur" }, "type into To", 'text "Jai", choose "Jaipur"'],
  ["browser_sequence", { steps: [{ action: "back" }], dismiss: ["No"] }, "run 1 browser steps", 'back\ndismiss ["No"]'],
  ["browser_upload", { selector: "#f", paths: ["a.pdf", "b.pdf"] }, "attach files to a page", "a.pdf\nb.pdf"],
  ["computer_type", { text: "ls; rm -r b" }, 'type "ls;…"', "ls; rm -r b"],
  ["browser_run_recipe", { name: "t", params: { date: "2030-01-11" } }, "run the recipe t", 'date "2030-01-11"'],
  [
    "app_act",
    { steps: [{ name: "To", action: "set", value: "a\nb" }, { element: 7 }] },
    "run 2 steps in Mail",
    'set, name "To", value "a\\nb"\nelement 7',
  ],
])("an approval of %s shows what would be entered", (toolName, args, summary, text) => {
  expect(describeApproval([call({ toolName, args, summary })]).lines).toEqual([{ lead: summary, text }]);
});

const replaced = { path: "a.ts", edits: [{ old_text: "a\nb\nc", new_text: "a\nB\nc" }] };
const far = `/home/sam/${"notes/".repeat(12)}a.md`;
const budget = { path: "b.xlsx", sheets: [{ name: "May", cells: { B2: 5 }, rows: [["x", 1]], start: "A9" }] };

test.each([
  ["bash_input", { id: "s1", input: "y; rm -r b" }, "type into s1: y;…", "y; rm -r b", "text"],
  ["bash_input", { id: "s1", input: "y\nls", eof: true }, "type into s1: y ls", "input: y\nls\neof: true", "text"],
  ["schedule", { prompt: "run" }, "schedule a rerun", "run", "text"],
  ["remember", { title: "Tests", content: "Run make" }, "remember: Tests", "Run make", "text"],
  ["edit", replaced, "edit a.ts", " a\n-b\n+B\n c", "change"],
  [
    "edit",
    { edits: JSON.stringify(replaced.edits), old_text: "x\n", new_text: "y\n" },
    "",
    " a\n-b\n+B\n c\n@@\n-x\n+y",
    "change",
  ],
  ["write", { path: "a", content: "1\n2\n" }, "create a", "+1\n+2", "change"],
  ["spreadsheet", budget, "change b.xlsx", "@@ May\n+B2 = 5\n+A9: x | 1", "change"],
])("an approval of %s shows what acts", (toolName, args, summary, text, folds) => {
  expect(describeApproval([call({ toolName, args, summary })]).lines).toEqual([{ lead: summary, text, folds }]);
});

test("an approval of a change names the whole path", () => {
  const cut = `create …${far.slice(-58)}`;
  const [line] = describeApproval([call({ toolName: "write", args: { path: far, content: "x" }, summary: cut })]).lines;
  expect(line?.lead).toContain(far);
});

const clicked = { actions: [{ action: "click", detail: "x2 at 10,20", at: 1000 }], activityAt: 1000 };

test.each<[Partial<TaskState>, number, string]>([
  [{}, 15, "Working…"],
  [{}, 180, "Waiting for the model…"],
  [{}, 181, "Nothing new for 3m 1s — it may be stuck"],
  [clicked, 46, "Working — Double-clicked"],
  [clicked, 47, "Nothing new for 46s after Double-clicked — it may be stuck"],
  [
    { pause: { heldBy: "the screen", resumeAfterIdle: 20 } },
    999,
    "You're using the screen — Palvo carries on after 20s without you",
  ],
])("the status line for %j after %i s", (more, seconds, text) => {
  const state = { ...newTaskState({ folder: "", mode: "" }), run: { startedAt: 0, outcomeShown: false }, ...more };
  expect(runStatus(state, seconds * 1000).text).toBe(text);
});

test("the context in words", () => {
  expect(contextLines({ used: 64_000, window: 128_000, cached: 1600, compactAt: 100_000, answerRoom: 0 })).toEqual([
    "64K of 128K tokens · 50% used",
    "36K to go before older work is summarised (at 100K)",
    "1.6K of the prompt from cache (3%)",
  ]);
});
