// Each way to write an age, a size, a count or a name.

export const SECOND_MS = 1000;
export const MINUTE_MS = 60 * SECOND_MS;
export const HOUR_MS = 60 * MINUTE_MS;
export const DAY_MS = 24 * HOUR_MS;

/** "1 task", "3 tasks". */
export const counted = (count: number, one: string, many = `${one}s`) => `${count} ${count === 1 ? one : many}`;

/** "a", "a and b", "a, b and c". */
export function inWords(names: string[]): string {
  return names.length < 2 ? names.join("") : `${names.slice(0, -1).join(", ")} and ${names.at(-1)}`;
}

/** At most that many characters, and "…" when some are left out. */
export function cut(text: string, length: number): string {
  const characters = [...text];
  return characters.length > length ? `${characters.slice(0, length).join("")}…` : text;
}

export const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
export const uncapitalised = (text: string) => text.charAt(0).toLowerCase() + text.slice(1);

/** "MO" for "Mira Okafor" and for "mira.okafor@example.org". */
export function initials(name: string): string {
  const parts = name.split(/[\s@._-]+/).filter(Boolean);
  const letters = parts.slice(0, 2).map(([first]) => first);
  return letters.join("").toUpperCase() || "?";
}

export const baseName = (path: string) => path.split("/").findLast(Boolean) ?? path;

/** Whether each word that was typed occurs in the text, whatever its case. */
export function hasEveryWord(text: string, search: string): boolean {
  const words = search.toLowerCase().split(/\s+/);
  return words.every((word) => text.toLowerCase().includes(word));
}

/** "612 B", "148 KB", "1.2 MB". */
export function fileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** "9:05 AM". */
export const clockTime = (time: number | Date) =>
  new Date(time).toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });

/** "now", "42m", "5h", "3d", "Mar 2"; nothing for a time that can't be read. */
export function shortAge(time: string, now: number): string {
  const then = Date.parse(time);
  if (Number.isNaN(then)) return "";
  const minutes = Math.round((now - then) / MINUTE_MS);
  const hours = Math.round(minutes / 60);
  const days = Math.round(hours / 24);
  if (minutes < 1) return "now";
  if (minutes < 60) return `${minutes}m`;
  if (hours < 24) return `${hours}h`;
  if (days < 7) return `${days}d`;
  return new Date(then).toLocaleDateString([], { month: "short", day: "numeric" });
}

/** "just now", "1 minute ago", "3 days ago", rounded down. */
export function timeAgo(time: string, now: number): string {
  const age = now - Date.parse(time);
  if (age >= DAY_MS) return `${counted(Math.floor(age / DAY_MS), "day")} ago`;
  if (age >= HOUR_MS) return `${counted(Math.floor(age / HOUR_MS), "hour")} ago`;
  if (age >= MINUTE_MS) return `${counted(Math.floor(age / MINUTE_MS), "minute")} ago`;
  return "just now";
}

/** "just now", "5m ago", "3h ago", "12d ago", "2mo ago", rounded. */
export function briefAgo(time: string, now: number): string {
  const minutes = Math.round((now - Date.parse(time)) / MINUTE_MS);
  const hours = Math.round(minutes / 60);
  const days = Math.round(hours / 24);
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  if (hours < 24) return `${hours}h ago`;
  return days < 30 ? `${days}d ago` : `${Math.round(days / 30)}mo ago`;
}

/** What to show of something that was thrown. */
export function errorText(error: unknown, fallback = "That did not work."): string {
  return (error instanceof Error && error.message) || fallback;
}

const WORDS_IN_JSON = /"(?:message|error)"\s*:\s*"((?:[^"\\]|\\.)+)/;

/** A cloud's refusal ends in the JSON that it sent, which may be cut; the person needs only its words. */
export function failureText(text: string): string {
  const start = text.indexOf(": {");
  const [, words] = (start >= 0 && WORDS_IN_JSON.exec(text.slice(start))) || [];
  try {
    return words ? `${text.slice(0, start)}: ${JSON.parse(`"${words}"`)}` : text;
  } catch {
    return text; // cut within an escape
  }
}

const SPAN_UNITS: [below: number, size: number, unit: string][] = [
  [1, 0.001, "µs"],
  [SECOND_MS, 1, "ms"],
  [MINUTE_MS, SECOND_MS, "s"],
  [HOUR_MS, MINUTE_MS, "min"],
  [DAY_MS, HOUR_MS, "h"],
];

/** How long something took: "2.8 s", "42 s", "3 min". */
export function duration(ms: number | undefined): string {
  if (ms === undefined || !(ms >= 0)) return "—";
  if (ms === 0) return "0 ms";
  const [, size = DAY_MS, unit = "d"] = SPAN_UNITS.find(([below]) => ms < below) ?? [];
  const value = ms / size;
  return `${value >= 10 ? Math.round(value) : Math.round(value * 10) / 10} ${unit}`;
}

/** A clock that runs: "12s", "3m 4s", "1h 2m". */
export function elapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / SECOND_MS));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

/** "now", "12s", "3m", "2h"; nothing without a time. */
export function stepAge(at: number | undefined, now: number): string {
  if (!at) return "";
  const age = now - at;
  if (age < 5 * SECOND_MS) return "now";
  if (age < MINUTE_MS) return `${Math.floor(age / SECOND_MS)}s`;
  return age < HOUR_MS ? `${Math.floor(age / MINUTE_MS)}m` : `${Math.floor(age / HOUR_MS)}h`;
}

/** "950", "1.2K", "128K", "1.0M". */
export function tokenCount(tokens: number): string {
  const decimal = (value: number) => value.toLocaleString([], { minimumFractionDigits: 1, maximumFractionDigits: 1 });
  if (tokens >= 1_000_000) return `${decimal(tokens / 1_000_000)}M`;
  if (tokens >= 10_000) return `${Math.round(tokens / 1000)}K`;
  return tokens >= 1000 ? `${decimal(tokens / 1000)}K` : String(Math.max(0, Math.round(tokens)));
}

/** For sorting: case is ignored, and numbers count by their value. */
export const byName = (a: { name: string }, b: { name: string }) =>
  a.name.localeCompare(b.name, undefined, { numeric: true, sensitivity: "base" });

/** "WD" for "weekly-digest", "NO" for "notes". */
export function monogram(name: string): string {
  const [first = "", second] = name.split(/[-_:]/).filter(Boolean);
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase();
}
