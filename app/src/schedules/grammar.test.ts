import { afterAll, expect, test, vi } from "vitest";
import table from "../../../desktop/ui/automations/schedule_cases.json";
import { defaultForm, readForm, type ScheduleForm, withTime, writeForm } from "./editor/form";
import { describeSchedule, nextRuns, readSchedule, WEEK } from "./grammar";
import { runLength, sinceText, untilText } from "./times";

vi.stubEnv("TZ", table.zone);
afterAll(() => vi.unstubAllEnvs());

const now = new Date("2026-08-28T09:05:00+02:00"); // a Friday

// The page foresees no idle time, and takes any date that the browser can read.
const shared = table.cases.filter(({ schedule, next }) => !(next ? /^@idle/ : /^@at [\d-]+$/).test(schedule));

test.each(shared)("agrees with the server on $schedule at $now", ({ schedule, now, next }) => {
  const read = readSchedule(schedule);
  expect(read && nextRuns(read, new Date(now))[0]).toEqual(next && new Date(next));
});

test.each([
  ["@every 1h", "Every hour"],
  ["@every 1h30m", "Every 1 hour 30 minutes"],
  ["@days sun,Saturday 0:5", "Weekends at 12:05 AM"],
  ["@days fri,mon,tue 12:00", "Every Mon, Tue and Fri at 12:00 PM"],
  ["@weekly fri 16:00", "Every Friday at 4:00 PM"],
  ["@monthly 12 09:00", "Every month on the 12th at 9:00 AM"],
  ["@monthly 31 09:00", "Every month on the 31st (or the month’s last day) at 9:00 AM"],
  ["@at 2027-01-02T08:00:00Z", "Once, Sat 2 Jan 2027 at 9:00 AM"],
  ["@idle 1h", "When idle for 1 hour"],
  ["+1.5h", "In 1 hour 30 minutes"],
  ["0 9 * * *", "0 9 * * *"],
])("%s is %s", (text, want) => expect(describeSchedule(text, now)).toBe(want));

test.each<[Partial<ScheduleForm>, string]>([
  [{}, "@at 2026-08-28T09:15:00+02:00"],
  [{ date: "2026-12-01" }, "@at 2026-12-01T09:15:00+01:00"],
  [{ time: "09:05" }, "That time has passed. Choose a later one."],
  [{ date: "" }, "Choose a date."],
  [{ kind: "daily", time: "" }, "Choose a time."],
  [{ kind: "interval" }, "@every 1h"],
  [{ kind: "interval", every: "90", unit: "minutes" }, "@every 90m"],
  [{ kind: "interval", every: "14", unit: "minutes" }, "The shortest interval is 15 minutes."],
  [{ kind: "interval", every: "169" }, "The longest interval is a week (168 hours)."],
  [{ kind: "interval", every: "1.5" }, "Enter how often it runs."],
  [{ kind: "days" }, "@weekdays 09:15"],
  [{ kind: "days", days: WEEK }, "@daily 09:15"],
  [{ kind: "days", days: [0, 6] }, "@days sat,sun 09:15"],
  [{ kind: "days", days: [3] }, "@weekly wed 09:15"],
  [{ kind: "days", days: [] }, "Choose at least one day."],
  [{ kind: "monthly" }, "@monthly 28 09:15"],
])("the form %j gives %s", (fields, want) => {
  const { text, problem } = writeForm({ ...defaultForm(now), ...fields }, now);
  expect(text ?? problem).toBe(want);
  if (text) expect(writeForm(readForm(text, undefined, now), now).text).toBe(text);
});

test("a time that is over today means tomorrow, until the date is chosen", () => {
  expect(withTime(defaultForm(now), "08:00", now).date).toBe("2026-08-29");
  expect(withTime({ ...defaultForm(now), dateByHand: true }, "08:00", now).date).toBe("2026-08-28");
});

test.each([
  [untilText, "2026-08-28T09:05:20", "any moment"],
  [untilText, "2026-08-28T09:30", "in 25 min · Fri 9:30 AM"],
  [untilText, "2026-08-28T22:00", "today 10:00 PM"],
  [untilText, "2026-08-29T07:30", "tomorrow 7:30 AM"],
  [untilText, "2026-09-04T07:30", "Fri 4 Sep 7:30 AM"],
  [sinceText, "2026-08-27T18:00", "yesterday 6:00 PM"],
  [sinceText, "2026-08-22T18:00", "Sat 6:00 PM"],
])("relative time %#", (text, moment, want) => expect(text(new Date(moment), now)).toBe(want));

test("the length of a run", () => {
  const ends = ["09:00:35", "10:05:00", "08:00:00"];
  expect(ends.map((end) => runLength("2026-08-28T09:00:00", `2026-08-28T${end}`))).toEqual(["35 s", "1 h 5 min", ""]);
});
