// The files that a task has shown or written, each list with the newest last.
import type { Args } from "@/api/task/agent";
import { textArg } from "../wording/names";

export interface TaskFiles {
  shown: string[];
  written: string[];
}

export const NO_FILES: TaskFiles = { shown: [], written: [] };

const without = (list: string[], paths: string[]) => list.filter((path) => !paths.includes(path));
const movedToEnd = (list: string[], paths: string[]) => [...without(list, paths), ...new Set(paths)];

export const withShown = ({ shown, written }: TaskFiles, paths: string[]): TaskFiles => ({
  shown: movedToEnd(shown, paths),
  written: without(written, paths),
});

export const withWritten = (files: TaskFiles, paths: string[]): TaskFiles => ({
  ...files,
  written: movedToEnd(files.written, paths),
});

export const mergedFiles = (old: TaskFiles, added: TaskFiles) =>
  withShown(withWritten(old, added.written), [...old.shown, ...added.shown]);

export const allFiles = ({ shown, written }: TaskFiles) => movedToEnd(written, shown);

/** The file that a call writes; empty when it writes none. */
export function writtenFile(tool: string, args: Args | undefined): string {
  if (tool === "move" || tool === "copy") return textArg(args, "to");
  const writes = tool === "write" || tool === "edit" || (tool === "spreadsheet" && args?.action !== "read");
  return writes ? textArg(args, "path") : "";
}
