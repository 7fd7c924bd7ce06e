import { beforeEach, expect, test } from "vitest";
import { prefs } from "@/lib/prefs";
import { TaskSessions } from "./sessions";

const activeKey = () => TaskSessions.get().activeKey;

/** The chats of the sessions: "-" for none, "*" after one that runs, the active one in brackets. */
function shown() {
  const names = TaskSessions.get().sessions.map(({ key, chatId = "-", running }) => {
    const name = chatId + (running ? "*" : "");
    return key === activeKey() ? `[${name}]` : name;
  });
  return names.join(" ");
}

beforeEach(() => {
  prefs.agentChatId.set("a");
  TaskSessions.start();
});

test("an idle session goes when another is opened, a running one stays until it stops", () => {
  expect(shown()).toBe("[a]");
  TaskSessions.openChat("b");
  const b = activeKey();
  TaskSessions.setRunning(b, true);
  TaskSessions.openChat("c");
  expect([shown(), prefs.agentChatId.get()]).toEqual(["b* [c]", "c"]);

  TaskSessions.openChat("b");
  expect([shown(), activeKey()]).toEqual(["[b*]", b]);
  TaskSessions.newTask();
  TaskSessions.setRunning(b, false);
  expect([shown(), prefs.agentChatId.get()]).toEqual(["[-]", undefined]);
});

test("what changes nothing tells nobody", () => {
  TaskSessions.newTask();
  const before = TaskSessions.get();
  TaskSessions.newTask();
  TaskSessions.setRunning(activeKey(), false);
  TaskSessions.setChat("gone", "x");
  expect(TaskSessions.get()).toBe(before);
});

test("a deleted chat leaves an empty session, unless it still runs", () => {
  TaskSessions.setRunning(activeKey(), true);
  TaskSessions.forgetChat("a");
  expect(shown()).toBe("[a*]");
  TaskSessions.setRunning(activeKey(), false);
  TaskSessions.forgetChat("a");
  expect(shown()).toBe("[-]");
});
