// Reads a schedule's text, says it in words and foresees its runs. The server stays the judge of every schedule.
import { inWords, MINUTE_MS } from "@/lib/format";
import { type Clock, clockOf, clockText, dateText, dayNames, durationText, ordinal, shortDay } from "./times";

export type Schedule =
  | { kind: "every" | "idle" | "in"; minutes: number }
  | { kind: "clock"; days: number[]; clock: Clock; daily?: boolean }
  | { kind: "monthly"; day: number; clock: Clock }
  | { kind: "at"; moment: Date };

/** Sets of days are always in this order. */
export const WEEK = [1, 2, 3, 4, 5, 6, 0];
export const WORKDAYS = WEEK.slice(0, 5);
export const WEEKEND = WEEK.slice(5);

const FORESEEN_RUNS = 3;
const minutesPer = { h: 60, m: 1, s: 1 / 60 };

export const sameDays = (a: number[], b: number[]) => a.join() === b.join();
export const dayWord = (day: number) => shortDay(day).toLowerCase();

export function readClock(text: string): Clock | undefined {
  const [, hour, minute] = /^(\d\d?):(\d\d?)$/.exec(text)?.map(Number) ?? [];
  if (hour === undefined || minute === undefined || hour > 23 || minute > 59) return undefined;
  return { hour, minute };
}

function readLength(kind: "every" | "idle" | "in", text: string): Schedule | undefined {
  const group = /(\d+(?:\.\d*)?|\.\d+)([hms])/g;
  if (text.replace(group, "")) return undefined;
  let minutes = 0;
  for (const [, count, unit] of text.matchAll(group)) minutes += Number(count) * minutesPer[unit as "h" | "m" | "s"];
  return minutes >= 1 ? { kind, minutes } : undefined;
}

function readDays(list: string): number[] | undefined {
  const named = list
    .split(",")
    .map((word) => word.trim().toLowerCase())
    .map((word) => dayNames.findIndex((name, day) => word === name.toLowerCase() || word === dayWord(day)));
  return named.includes(-1) ? undefined : WEEK.filter((day) => named.includes(day));
}

export function readSchedule(text: string): Schedule | undefined {
  const [keyword = "", ...words] = text.trim().split(/\s+/);
  const rest = words.join(" ");
  if (keyword.startsWith("+")) return readLength("in", text.trim().slice(1));
  if (keyword === "@every") return readLength("every", rest);
  if (keyword === "@idle") return readLength("idle", rest);
  if (keyword === "@at") return Number.isNaN(Date.parse(rest)) ? undefined : { kind: "at", moment: new Date(rest) };

  const clock = readClock(words.at(-1) ?? "");
  const when = words.slice(0, -1).join(" ");
  if (!clock) return undefined;
  if (keyword === "@daily" && !when) return { kind: "clock", days: WEEK, clock, daily: true };
  if (keyword === "@weekdays" && !when) return { kind: "clock", days: WORKDAYS, clock };
  if (keyword === "@days" || (keyword === "@weekly" && !when.includes(","))) {
    const days = readDays(when);
    return days && { kind: "clock", days, clock };
  }
  const day = /^\d\d?$/.test(when) ? Number(when) : 0;
  return keyword === "@monthly" && day >= 1 && day <= 31 ? { kind: "monthly", day, clock } : undefined;
}

function daysText(days: number[]): string {
  if (sameDays(days, WEEK)) return "Every day";
  if (sameDays(days, WORKDAYS)) return "Weekdays";
  if (sameDays(days, WEEKEND)) return "Weekends";
  return `Every ${inWords(days.map((day) => (days.length === 1 ? `${dayNames[day]}` : shortDay(day))))}`;
}

const untimed = new Map([
  ["@manual", "Manual"],
  ["@webhook", "Webhook"],
  ["@folder", "When files change"],
]);

/** A text that can't be read is shown as it is. */
export function describeSchedule(text: string, now = new Date()): string {
  const schedule = readSchedule(text);
  switch (schedule?.kind) {
    case undefined:
      return untimed.get(text.trim()) ?? text;
    case "every":
      return `Every ${durationText(schedule.minutes, "short")}`;
    case "idle":
      return `When idle for ${durationText(schedule.minutes, "long")}`;
    case "in":
      return `In ${durationText(schedule.minutes, "long")}`;
    case "clock":
      return `${daysText(schedule.days)} at ${clockText(schedule.clock)}`;
    case "monthly": {
      const orLast = schedule.day >= 29 ? " (or the month’s last day)" : "";
      return `Every month on the ${ordinal(schedule.day)}${orLast} at ${clockText(schedule.clock)}`;
    }
    case "at":
      return `Once, ${dateText(schedule.moment, now)} at ${clockText(clockOf(schedule.moment))}`;
  }
}

function runAfter(schedule: Schedule, last: Date): Date | undefined {
  const year = last.getFullYear();
  const month = last.getMonth();
  switch (schedule.kind) {
    case "every":
    case "in":
      return new Date(+last + schedule.minutes * MINUTE_MS);
    case "idle":
      return undefined;
    case "at":
      return schedule.moment > last ? schedule.moment : undefined;
    case "clock": {
      const { hour, minute } = schedule.clock;
      const moments = Array.from(
        { length: 8 },
        (_, days) => new Date(year, month, last.getDate() + days, hour, minute),
      );
      return moments.find((moment) => moment > last && schedule.days.includes(moment.getDay()));
    }
    case "monthly": {
      const { hour, minute } = schedule.clock;
      const dayIn = (month: number) => Math.min(schedule.day, new Date(year, month + 1, 0).getDate());
      const moments = [month, month + 1, month + 2].map((month) => new Date(year, month, dayIn(month), hour, minute));
      return moments.find((moment) => moment > last);
    }
  }
}

/** Begins with the known next run, when there is one. */
export function nextRuns(schedule: Schedule, now: Date, known?: Date): Date[] {
  if (schedule.kind === "idle") return [];
  const most = schedule.kind === "at" || schedule.kind === "in" ? 1 : FORESEEN_RUNS;
  const runs = known ? [known] : [];
  while (runs.length < most) {
    const next = runAfter(schedule, runs.at(-1) ?? now);
    if (!next) break;
    runs.push(next);
  }
  return runs;
}
