import { describe, expect, test } from "vitest";
import type { RunEvent, ServerMessage, Todo } from "@/api/task/agent";
import type { StoreMessage } from "@/api/wire";
import { withCards } from "./cards";
import { beginRun, endRun, requestOf, userEntry } from "./lifecycle";
import { applyMessage } from "./messages";
import { addEntry, newTaskState, type TaskState } from "./state";
import { followDecision, loadChat, reloadChat } from "./stored";
import { Task } from "./task";

const idle = newTaskState({ folder: "/books", mode: "default" });
const draft = { text: "Hello", attachments: [] };
const running = beginRun(idle, { kind: "prompt", draft }, 0);

const told = (state: TaskState, ...messages: ServerMessage[]) =>
  messages.reduce((state, message, second) => applyMessage(state, message, 1000 * (second + 1)), state);
const after = (...events: RunEvent[]) => told(running, ...events.map((event) => ({ type: "event", event }) as const));
const kinds = ({ items }: TaskState) => items.map((item) => item.kind).join(" ");
const started = (toolName: string, more: Partial<RunEvent> = {}) => ({ type: "tool_started", toolName, ...more });
const finished = (toolName: string, more: Partial<RunEvent> = {}) => ({ type: "tool_finished", toolName, ...more });
const todo = (content: string, status: Todo["status"]): Todo => ({ content, status });

describe("events", () => {
  test("thinking and words join one entry; a helper's are not shown", () => {
    const state = after(
      { type: "thinking_delta", thinking: "Hm" },
      { type: "message_delta", content: "not mine", agentType: "explore" },
      { type: "message_delta", content: "Yes" },
      { type: "message_delta", content: ", sure" },
    );
    expect(state.items.slice(1)).toMatchObject([
      { thinking: "Hm", text: "Yes, sure", thinkingStart: 1000, thinkingEnd: 3000 },
    ]);
  });

  test("steps of one agent are grouped, and a word leaves the groups as they are", () => {
    const helper = { agentType: "explore" };
    const state = after(started("read"), started("read"), started("read", helper), started("skill"), started("read"));
    expect(kinds(state)).toBe("user group tool tool tool");
    const word = { type: "event", event: { type: "message_delta", content: "a" } } as const;
    expect(told(state, word, word).items[1]).toBe(state.items[1]);
  });

  test("an end without an id goes to the newest step of that tool, one without a start is added", () => {
    const state = after(
      started("bash"),
      started("bash"),
      finished("bash", { content: "x".repeat(25_000) }),
      finished("read", { toolStatus: "denied" }),
    );
    expect(state.entries.slice(1)).toMatchObject([
      { status: "running" },
      { status: "done", result: `${"x".repeat(20_000)}\n… (truncated)` },
      { tool: "read", status: "denied" },
    ]);
  });

  test("a password that only its field showed to be one is covered at the end", () => {
    const type = (text: string) => ({ args: { name: "Passwort", text } });
    const state = after(started("browser_type", type("hunter2")), finished("browser_type", type("••••••")));
    expect(JSON.stringify(state)).not.toContain("hunter2");
  });

  test("only what was really written counts, and only the server's own media show", () => {
    const own = `/api/v1/agent/media/${"a".repeat(32)}.png`;
    const media = [own, `https://example.org${own}`].map((url) => ({ type: "image/png", url }));
    const state = after(
      started("edit", { args: { path: "a.txt" } }),
      finished("edit", { error: "no match", toolStatus: "failed", content: "x\n--- a\n+++ a" }),
      started("copy", { args: { to: "b.png" } }),
      finished("copy", { content: "Copied\n--- b\n+++ b", media }),
      finished("bash", { content: "3 tests\n--- FAIL: Totals\nexit 1" }),
    );
    expect(state.files).toEqual({ written: ["b.png"], shown: ["b.png"] });
    expect(state.entries.slice(1)).toMatchObject([
      { result: "no match", diff: undefined },
      { diff: "--- b\n+++ b", media: [{ url: own }] },
      { diff: undefined },
    ]);
  });

  test("a run's warning stays below its answer; a helper's is not shown", () => {
    const content = "The answer was cut off.";
    const helper = { type: "run_finished", content, agentType: "explore" };
    const state = after({ type: "message_delta", content: "Half" }, helper, { type: "run_finished", content });
    expect(state.items.slice(1)).toMatchObject([{ text: "Half" }, { kind: "notice", text: content }]);
  });

  test("retries leave one notice", () => {
    const state = after({ type: "retry" }, { type: "retry", error: "Busy", content: "2s", attempt: 2 });
    expect(state.items.slice(1)).toMatchObject([{ text: "Busy — retrying in 2s (attempt 2)." }]);
  });

  test("an approval that the server gave up on goes", () => {
    const calls = [{ toolCallId: "7", toolName: "bash", risk: "write", summary: "ls" }];
    const asked = told(running, { type: "approval_request", requestId: "req-1", calls });
    const ended = (toolCallId: string) => told(asked, { type: "event", event: finished("bash", { toolCallId }) });
    expect([ended("6").approval?.requestId, ended("7").approval]).toEqual(["req-1", undefined]);
  });

  test("only the newest of 200 screen actions keeps its picture", () => {
    const { actions } = after(...Array.from({ length: 201 }, (_, i) => ({ type: "computer_use", screenshot: `${i}` })));
    expect([actions.length, actions.flatMap(({ screenshot }) => screenshot ?? [])]).toEqual([200, ["200"]]);
  });
});

describe("a run's beginning and end", () => {
  test.each([
    ["/compact", { kind: "compact" }],
    ["/compact  4", { kind: "compact", keepUserTurns: 4 }],
    ["/compact this", { kind: "prompt" }],
  ])("%s", (text, request) => {
    expect(requestOf({ ...draft, text })).toMatchObject(request);
  });

  test.each([
    ["finished", after({ type: "run_finished" }), "closed", "user"],
    ["stopped", running, "stopped", "user notice"],
    ["stopped in another window", after({ type: "run_finished", status: "canceled" }), "closed", "user notice"],
    ["lost", running, "closed", "user error"],
    ["lost after a helper had finished", after({ type: "run_finished", agentType: "explore" }), "closed", "user error"],
  ] as const)("%s", (_, state, ending, expected) => {
    expect(kinds(endRun(state, ending, true, 0))).toBe(expected);
  });

  test("nothing goes on spinning", () => {
    const state = told(after(started("bash")), { type: "todos", todos: [todo("Test", "in_progress")] });
    expect(endRun(state, "stopped", true, 0)).toMatchObject({
      todos: [{ status: "pending" }],
      entries: [
        {},
        { status: "stopped" },
        { text: "Plan: “Test” didn’t finish, so it’s queued again." },
        { text: "You stopped it here." },
      ],
    });
  });

  test("a stop tells what the person was asked for", () => {
    const call = { toolCallId: "1", toolName: "bash", risk: "write", summary: "", args: { command: "make" } };
    const calls = [call, { ...call, toolName: "folder_consent" }];
    const state = told(running, { type: "approval_request", requestId: "a", calls });
    const asked = { kind: "tool", tool: "bash", detail: "make", status: "skipped" };
    expect(endRun(state, "stopped", true, 0).entries).toMatchObject([{}, asked, { text: "You stopped it here." }]);
    expect(kinds(endRun(state, "closed", true, 0))).toBe("user error"); // the server may still be waiting
  });

  test("a message that never left is taken back, with the plan that it had archived", () => {
    const todos = [todo("Test", "completed")];
    const begun = beginRun({ ...idle, todos }, { kind: "prompt", draft }, 0);
    expect([kinds(begun), begun.todos]).toEqual(["archived-plan user", []]);
    expect(endRun(begun, "closed", false, 0)).toMatchObject({ todos, entries: [{ kind: "error", unsent: draft }] });
  });
});

describe("the cards of a run without this window", () => {
  const card: ServerMessage = { type: "approval_request", requestId: "a", calls: [] };
  const asked: ServerMessage = { type: "event", event: started("browser_ask_user", { toolCallId: "1" }) };

  test("show, stay the same while they are open, and go", () => {
    const shown = withCards(idle, [card, asked], 0);
    expect(shown).toMatchObject({ approval: card, waitingStep: { tool: "browser_ask_user", status: "running" } });
    const again = withCards(shown, [{ ...card }, { ...asked }], 1000);
    expect(again.approval).toBe(shown.approval);
    expect(again.waitingStep).toBe(shown.waitingStep);
    expect(withCards(again, [], 0)).toMatchObject({ approval: undefined, waitingStep: undefined });
  });

  test("an answer to one that has gone does not reach the next", () => {
    const task = new Task({ folder: "/books", mode: "default" });
    task.showCards([{ ...card, requestId: "b" }]);
    task.decide("a", "once");
    expect(task.state.get().approval?.requestId).toBe("b");
  });

  test("one that another page has answered goes from the run's own window", () => {
    const state = told(running, card, { type: "answered", requestId: "other" });
    expect(state.approval).toBe(card);
    expect(told(state, { type: "answered", requestId: "a" }).approval).toBeUndefined();
  });
});

describe("a stored chat", () => {
  const time = "2026-03-01T10:00:00Z";
  const message = (role: string, content: string, more: Partial<StoreMessage> = {}): StoreMessage => ({
    ...{ role, content, thinking: "", stream: false, created_at: time, updated_at: time },
    ...more,
  });
  const call = (name: string, json: string) => ({ type: "function", function: { name, arguments: json } });
  const messages = [
    message("user", "Hello"),
    message("assistant", "Writing.", { tool_calls: [call("write", '{"path":"a.md"}'), call("bash", "{broken")] }),
    message("tool", "wrote"),
    message("tool", "Error: no"),
    message("user", "<report>", { tool_name: "task_notification" }),
    message("tool", "stray", { tool_name: "read" }),
    message("plan", "no list"),
  ];
  const loaded = loadChat(idle, { messages, plan: [todo("Test", "in_progress")] }, 0);

  test("becomes a transcript in which a task's report is no turn of the person's", () => {
    expect(kinds(loaded)).toBe("user assistant group notice tool notice");
    expect(loaded.entries.slice(2, 4)).toMatchObject([
      { detail: "a.md", result: "wrote" },
      { args: undefined, status: "failed" },
    ]);
    expect(loaded).toMatchObject({ files: { written: ["a.md"] }, loadedAt: Date.parse(time) });
  });

  test("tells where the person stopped it, and a step that was stopped reads neither as done nor as failed", () => {
    const stored = [
      message("assistant", "", { tool_calls: [call("bash", "{}"), call("task", "{}")] }),
      message("tool", "started\n\nError: command was canceled", { tool_result: { status: "done" } }),
      message("tool", "Error: cancelled", { tool_result: { status: "failed" } }),
      message("stop", ""),
      message("stop", "This was cut off here."),
    ];
    const { entries } = loadChat(idle, { messages: stored, plan: [] }, 0);
    expect(entries).toMatchObject([
      { status: "stopped" },
      { status: "stopped" },
      { text: "You stopped it here." },
      { text: "This was cut off here." },
    ]);
  });

  test("tells what became of each step, whatever its words", () => {
    const writes = ["a", "b", "c", "d"].map((path) => call("write", JSON.stringify({ path })));
    const stored = [
      message("assistant", "", { tool_calls: writes }),
      message("tool", "Not on Sundays.", { tool_result: { status: "denied" } }),
      message("tool", "Error: deploy of web: cancelled", { tool_result: { status: "done", stopped: false } }),
      message("tool", "Half of it", { tool_result: { status: "done", stopped: true } }),
    ];
    expect(loadChat(idle, { messages: stored, plan: [] }, 0)).toMatchObject({
      entries: [{ status: "denied" }, { status: "done" }, { status: "stopped" }, { status: "unfinished" }],
      files: { written: ["b"] },
    });
  });

  test("keeps its pictures, and each message the number by which the server knows it", () => {
    const picture = `media:${"a".repeat(32)}.png`;
    const stored = message("user", "(1 attachment)", { id: 7, attachments: [{ filename: picture, data: "" }] });
    expect(loadChat(idle, { messages: [stored], plan: [] }, 0).entries).toMatchObject([
      { text: "", message: 7, attachments: [{ kind: "image", dataURL: `/api/v1/agent/media/${"a".repeat(32)}.png` }] },
    ]);
    const said = told(
      addEntry(told(running, { type: "ready", message: 8, workspace: "/", diagnostics: [] }), userEntry(draft)),
      { type: "stored", message: 9, text: draft.text },
    );
    expect(said.entries).toMatchObject([{ message: 8 }, { message: 9 }]);
  });

  test("results find their steps by id, in whatever order they came", () => {
    const stored = [
      message("assistant", "", { tool_calls: ["1", "2"].map((id) => ({ ...call("read", "{}"), id })) }),
      message("tool", "second", { tool_call_id: "2" }),
      message("tool", "first", { tool_call_id: "1" }),
    ];
    expect(loadChat(idle, { messages: stored, plan: [] }, 0).entries).toMatchObject([
      { result: "first" },
      { result: "second" },
    ]);
  });

  test("keeps the ids of its leading entries when it is read again", () => {
    const again = reloadChat(loaded, { messages: [...messages, message("user", "More")], plan: [] }, 0, 0);
    expect(again.entries.map(({ id }) => id)).toEqual([1, 2, 3, 4, 5, 6, 8]);
  });

  test.each([
    [running, false, 9, true, "keep"],
    [{ ...idle, loadedAt: 9 }, false, 5, true, "reload"],
    [idle, true, Number.NaN, false, "keep"],
    [idle, true, 5, false, "reload"],
    [idle, false, 5, false, "adopt"],
    [{ ...idle, loadedAt: 4 }, false, 5, false, "reload"],
    [{ ...idle, loadedAt: 5 }, true, 5, true, "keep"],
  ])("following a run elsewhere, case %#", (state, runs, updatedAt, sawRun, decision) => {
    expect(followDecision(state, { running: runs, updatedAt }, sawRun)).toBe(decision);
  });
});
