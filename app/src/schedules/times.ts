// Moments and lengths of time, as schedules tell them.
import { counted, DAY_MS, MINUTE_MS, SECOND_MS } from "@/lib/format";

/** Sunday is 0, as for a Date. */
export const dayNames = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
const months = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

export const shortDay = (day: number) => dayNames[day]?.slice(0, 3) ?? "";
export const twoDigits = (value: number) => String(value).padStart(2, "0");

export interface Clock {
  hour: number;
  minute: number;
}

export const clockOf = (moment: Date): Clock => ({ hour: moment.getHours(), minute: moment.getMinutes() });

export const clockText = ({ hour, minute }: Clock) =>
  `${hour % 12 || 12}:${twoDigits(minute)} ${hour < 12 ? "AM" : "PM"}`;

/** "Wed 11 Mar", with the year when it is another. */
export function dateText(moment: Date, now: Date): string {
  const year = moment.getFullYear() === now.getFullYear() ? "" : ` ${moment.getFullYear()}`;
  return `${shortDay(moment.getDay())} ${moment.getDate()} ${months[moment.getMonth()]}${year}`;
}

/** The short form follows "Every": "hour" for "1 hour". */
export function durationText(length: number, form: "short" | "long"): string {
  const whole = Math.round(length);
  if (form === "short" && whole === 60) return "hour";
  if (form === "short" && whole === 1) return "minute";
  const [hours, minutes] = [Math.floor(whole / 60), whole % 60];
  if (hours === 0) return counted(minutes, "minute");
  return minutes === 0 ? counted(hours, "hour") : `${counted(hours, "hour")} ${counted(minutes, "minute")}`;
}

export function ordinal(day: number): string {
  const ending = day >= 11 && day <= 13 ? undefined : { 1: "st", 2: "nd", 3: "rd" }[day % 10];
  return `${day}${ending ?? "th"}`;
}

const calendarDay = (moment: Date) => Date.UTC(moment.getFullYear(), moment.getMonth(), moment.getDate()) / DAY_MS;
const weekdayAndClock = (moment: Date) => `${shortDay(moment.getDay())} ${clockText(clockOf(moment))}`;

function dayAndClock(moment: Date, now: Date): string {
  const ahead = calendarDay(moment) - calendarDay(now);
  const near = { "-1": "yesterday", 0: "today", 1: "tomorrow" }[ahead];
  if (!near && Math.abs(ahead) <= 6) return weekdayAndClock(moment);
  return `${near ?? dateText(moment, now)} ${clockText(clockOf(moment))}`;
}

export function untilText(moment: Date, now: Date): string {
  const minutes = Math.round((+moment - +now) / MINUTE_MS);
  if (minutes <= 0) return "any moment";
  if (minutes < 60) return `in ${minutes} min · ${weekdayAndClock(moment)}`;
  const today = calendarDay(moment) === calendarDay(now);
  if (today && minutes < 12 * 60) return `in ${Math.round(minutes / 60)} h · ${weekdayAndClock(moment)}`;
  return dayAndClock(moment, now);
}

export function sinceText(moment: Date, now: Date): string {
  const minutes = Math.floor((+now - +moment) / MINUTE_MS);
  if (minutes < 1) return "just now";
  return minutes < 60 ? `${minutes} min ago` : dayAndClock(moment, now);
}

export function runLength(startedAt: string, finishedAt: string): string {
  const elapsed = Date.parse(finishedAt) - Date.parse(startedAt);
  if (!(elapsed >= 0)) return "";
  const seconds = Math.round(elapsed / SECOND_MS);
  const minutes = Math.round(seconds / 60);
  if (seconds < 60) return `${seconds} s`;
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}
