// The editor's "When", and the way between it and a schedule's text.
import type { Automation } from "@/api/schedules";
import { dayWord, readClock, readSchedule, sameDays, WEEK, WORKDAYS } from "../grammar";
import { type Clock, clockOf, twoDigits } from "../times";

export interface ScheduleForm {
  /** "keep" leaves a text alone that the form can't hold. */
  kind: "keep" | "once" | "interval" | "daily" | "days" | "monthly";
  time: string;
  date: string;
  dateByHand: boolean;
  /** As typed. */
  every: string;
  unit: "hours" | "minutes";
  days: number[];
  dayOfMonth: number;
}

export type Written = { text: string; problem?: undefined } | { problem: string; text?: undefined };

const SHORTEST_MINUTES = 15;
const LONGEST_MINUTES = 168 * 60;

const timeField = ({ hour, minute }: Clock) => `${twoDigits(hour)}:${twoDigits(minute)}`;

export const dateField = (moment: Date) =>
  `${moment.getFullYear()}-${twoDigits(moment.getMonth() + 1)}-${twoDigits(moment.getDate())}`;

const fieldsOf = (moment: Date) => ({ date: dateField(moment), time: timeField(clockOf(moment)) });

export function defaultForm(now: Date): ScheduleForm {
  const soon = new Date(now);
  soon.setMinutes(now.getMinutes() - (now.getMinutes() % 15) + 15, 0, 0);
  const repeating = { every: "1", unit: "hours", days: WORKDAYS, dayOfMonth: now.getDate() } as const;
  return { kind: "once", ...fieldsOf(soon), dateByHand: false, ...repeating };
}

/** Until the date is chosen by hand, it is that of the next time the clock shows this. */
export function withTime(form: ScheduleForm, time: string, now: Date): ScheduleForm {
  const clock = readClock(time);
  if (!clock || form.kind !== "once" || form.dateByHand) return { ...form, time };
  const moment = new Date(now.getFullYear(), now.getMonth(), now.getDate(), clock.hour, clock.minute);
  if (moment <= now) moment.setDate(moment.getDate() + 1);
  return { ...form, time, date: dateField(moment) };
}

export function readForm(text: string, nextRun: string | undefined, now: Date): ScheduleForm {
  const form = defaultForm(now);
  const kept: ScheduleForm = { ...form, kind: "keep" };
  const once = (moment: Date) => ({ ...form, ...fieldsOf(moment), dateByHand: true });
  const schedule = readSchedule(text);
  switch (schedule?.kind) {
    case "every": {
      const { minutes } = schedule;
      if (!Number.isInteger(minutes) || minutes < SHORTEST_MINUTES || minutes > LONGEST_MINUTES) return kept;
      if (minutes % 60 === 0) return { ...form, kind: "interval", every: String(minutes / 60) };
      return { ...form, kind: "interval", every: String(minutes), unit: "minutes" };
    }
    case "clock":
      if (schedule.daily) return { ...form, kind: "daily", time: timeField(schedule.clock) };
      return { ...form, kind: "days", days: schedule.days, time: timeField(schedule.clock) };
    case "monthly":
      return { ...form, kind: "monthly", dayOfMonth: schedule.day, time: timeField(schedule.clock) };
    case "at":
      return once(schedule.moment);
    case "in":
      return nextRun ? once(new Date(nextRun)) : kept;
    default:
      return kept;
  }
}

function writeInterval({ every, unit }: ScheduleForm): Written {
  const count = Number(every);
  if (!Number.isInteger(count) || count < 1) return { problem: "Enter how often it runs." };
  const minutes = unit === "hours" ? count * 60 : count;
  if (minutes < SHORTEST_MINUTES) return { problem: "The shortest interval is 15 minutes." };
  if (minutes > LONGEST_MINUTES) return { problem: "The longest interval is a week (168 hours)." };
  return { text: minutes % 60 === 0 ? `@every ${minutes / 60}h` : `@every ${minutes}m` };
}

function writeDays(chosen: number[], time: string): Written {
  const days = WEEK.filter((day) => chosen.includes(day));
  if (days.length === 0) return { problem: "Choose at least one day." };
  if (sameDays(days, WEEK)) return { text: `@daily ${time}` };
  if (sameDays(days, WORKDAYS)) return { text: `@weekdays ${time}` };
  return { text: `${days.length === 1 ? "@weekly" : "@days"} ${days.map(dayWord).join()} ${time}` };
}

function writeOnce(day: string, clock: string, now: Date): Written {
  const moment = new Date(`${day}T${clock}:00`);
  if (!/^\d{4}-\d\d-\d\d$/.test(day) || Number.isNaN(+moment)) return { problem: "Choose a date." };
  if (moment <= now) return { problem: "That time has passed. Choose a later one." };
  // Read back from the moment: the day on which summer time begins lacks an hour.
  const { date, time } = fieldsOf(moment);
  const east = -moment.getTimezoneOffset();
  const offset = timeField({ hour: Math.floor(Math.abs(east) / 60), minute: Math.abs(east) % 60 });
  return { text: `@at ${date}T${time}:00${east < 0 ? "-" : "+"}${offset}` };
}

/** A time that stays as it was stored may have passed: the automation has run, and is being corrected. */
export function writeForm(form: ScheduleForm, now: Date, stored?: Pick<Automation, "schedule" | "nextRun">): Written {
  const kept = stored && readForm(stored.schedule, stored.nextRun, now);
  const same = form.kind === "once" && form.date === kept?.date && form.time === kept.time;
  if (stored && (form.kind === "keep" || (same && kept?.kind === "once"))) return { text: stored.schedule };
  if (form.kind === "interval") return writeInterval(form);
  const clock = readClock(form.time);
  if (!clock) return { problem: "Choose a time." };
  const time = timeField(clock);
  if (form.kind === "daily") return writeDays(WEEK, time);
  if (form.kind === "days") return writeDays(form.days, time);
  if (form.kind === "once") return writeOnce(form.date, time, now);
  const day = form.dayOfMonth;
  if (!Number.isInteger(day) || day < 1 || day > 31) return { problem: "Choose a day of the month from 1 to 31." };
  return { text: `@monthly ${day} ${time}` };
}
