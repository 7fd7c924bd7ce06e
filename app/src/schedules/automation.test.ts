import { expect, test } from "vitest";
import type { Automation } from "@/api/schedules";
import { gapsText, runText, stateOf } from "./automation";
import { changes, type Draft, draftOf } from "./editor/draft";
import { writeForm } from "./editor/form";
import { splitRunHeading } from "./origin";

const now = new Date("2026-08-28T09:00:00Z");

const stored: Automation = {
  id: "a1",
  chatId: "c1",
  chatTitle: "Budget",
  prompt: "Add it up.",
  trigger: "schedule",
  schedule: "@idle 30m",
  context: "continue",
  recurring: true,
  paused: false,
  done: false,
  running: false,
  model: "large:cloud",
  mode: "plan",
  workspace: "/books",
  connectors: ["mail", "bank"],
  skills: [],
  runs: [],
};

test.each<[Partial<Draft>, object]>([
  [{ connectors: ["bank", "mail"], name: " " }, {}],
  [{ context: "own" }, { chatId: "" }],
  [{ context: "fresh" }, { context: "fresh" }],
  [{ task: { id: "c2", title: "Other" } }, { chatId: "c2" }],
  [{ limited: false }, { connectors: null, skills: null }],
  [{ skills: ["sums"] }, { skills: ["sums"] }],
  [
    { trigger: "folder", watch: " /scans " },
    { trigger: "folder", watch: "/scans" },
  ],
])("changing %j sends %j", (fields, want) => {
  const draft = { ...draftOf(stored, now), ...fields };
  expect(changes(stored, draft, writeForm(draft.form, now, stored).text)).toEqual(want);
});

test.each(["@at 2026-08-27T10:00:00Z", "+45m"])("what ran once, %s, is corrected without a new time", (schedule) => {
  const done = { ...stored, schedule, nextRun: "2026-08-27T10:00:00Z", recurring: false, done: true };
  const draft = { ...draftOf(done, now), prompt: "Add it up again." };
  expect(changes(done, draft, writeForm(draft.form, now, done).text)).toEqual({ prompt: "Add it up again." });
  const later = { ...draft.form, date: "2026-08-26" };
  expect(writeForm(later, now, done).problem).toBe("That time has passed. Choose a later one.");
});

test.each([
  [{ taskBusy: true }, false, "Waiting for its task to be free"],
  [{}, true, "Waiting for a free slot"],
  [{}, false, "Active"],
  [{ paused: true }, true, "Paused"],
])("a due automation with %j, slots full: %s", (fields, full, want) => {
  expect(stateOf({ ...stored, nextRun: now.toISOString(), ...fields }, full, +now)).toBe(want);
});

test.each([
  [
    { ok: true, manual: true, note: "# Done\n- **two** [links](x) in `a_b_c`" },
    "Run now · Completed — Done two links in a_b_c",
  ],
  [{ ok: false, trigger: "folder", detail: "3 files", note: "no disk" }, "3 files · Failed — no disk"],
  [
    { ok: false, skipped: true, manual: true, note: "Skipped 1 step that needed your approval (x). Done." },
    "Run now · Completed in part — Skipped 1 step that needed your approval (x). Done.",
  ],
  [{ ok: false, stopped: true, note: "Stopped at quit" }, "Stopped at quit"],
])("a run %j", (run, want) => {
  const times = { startedAt: "2026-08-28T08:59:48Z", finishedAt: now.toISOString() };
  expect(runText({ ...times, ...run }, now)).toBe(`just now · 12 s · ${want}`);
});

test("many gaps are cut short", () => {
  expect(gapsText([..."abcde"])).toBe("a. b. c. And 2 more. Runs go ahead without them.");
});

test("the heading of a run's message", () => {
  expect(splitRunHeading('[Scheduled run a1, per schedule "@every 1h"]\n\nGo')).toMatchObject({
    origin: { kind: "Scheduled", id: "a1", schedule: "@every 1h" },
    body: "Go",
  });
  expect(splitRunHeading("[Morning run 5k] was fine")).toEqual({ body: "[Morning run 5k] was fine" });
});
