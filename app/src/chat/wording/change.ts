// What a call would do to a file, written out for the person who allows it. A line begins with what happens to it: "-"
// removed, "+" added, " " stays.
import type { Args } from "@/api/task/agent";

const marked = (mark: string, lines: string[]) => lines.map((line) => mark + line);

/** Models send lists and objects also as a text that holds them. */
function parsed(value: unknown): unknown {
  if (typeof value !== "string") return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

const isRecord = (value: unknown): value is Args =>
  typeof value === "object" && value !== null && !Array.isArray(value);
const records = (value: unknown) => [parsed(value)].flat().filter(isRecord);

function replacement(before: string, after: string): string[] {
  // The last line's end is no line of its own, unless it is there only before or after.
  const whole = [before, after].every((text) => text === "" || text.endsWith("\n"));
  const lines = (text: string) => (text === "" ? [] : (whole ? text.slice(0, -1) : text).split("\n"));
  const [old, now] = [lines(before), lines(after)];
  let head = 0;
  while (head < Math.min(old.length, now.length) && old[head] === now[head]) head++;
  let tail = 0;
  while (tail < Math.min(old.length, now.length) - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return [
    ...marked(" ", old.slice(0, head)),
    ...marked("-", old.slice(head, old.length - tail)),
    ...marked("+", now.slice(head, now.length - tail)),
    ...marked(" ", old.slice(old.length - tail)),
  ];
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
const added = (text: unknown) => marked("+", textOf(text).replace(/\n$/, "").split("\n"));

function edits(args: Args): string[] {
  const all = [...records(args.edits), args];
  const changes = all.map((edit) =>
    replacement(textOf(edit.old_text ?? edit.oldText), textOf(edit.new_text ?? edit.newText)),
  );
  return changes.filter((lines) => lines.length > 0).flatMap((lines, index) => (index > 0 ? ["@@", ...lines] : lines));
}

const shown = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value));

/** `Budget: B2 = 5`, and each row as it comes. */
function cells(args: Args): string[] {
  return records(args.sheets).flatMap(({ name, cells, rows, start, ...rest }) => [
    `@@ ${shown(name ?? "")}`,
    ...Object.entries((parsed(cells) as Args) ?? {}).map(([cell, value]) => `+${cell} = ${shown(value)}`),
    ...[parsed(rows) ?? []].flat().map((row, index) => {
      const at = index === 0 ? `${shown(start ?? "A1")}: ` : "";
      return `+${at}${[row].flat().map(shown).join(" | ")}`;
    }),
    ...Object.entries(rest).map(([key, value]) => `+${key}: ${shown(value)}`),
  ]);
}

const WRITTEN_OUT: Record<string, (args: Args) => string[]> = {
  edit: edits,
  write: (args) => added(args.content),
  notebook_edit: (args) => added(args.new_source),
  spreadsheet: cells,
};

/** Undefined for a tool that changes no file's content. */
export const changeOf = (tool: string, args: Args): string | undefined => WRITTEN_OUT[tool]?.(args).join("\n");
