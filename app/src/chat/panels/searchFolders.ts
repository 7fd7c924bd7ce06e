// The folders that a task worked in. With them the server finds a file that the model named from one of those.
import type { Entry, ToolEntry } from "../run/entries";
import { listArg, textArg } from "../wording/names";

const MOST_FOLDERS = 32;
const FOLDER_ARGS = ["workdir", "cwd", "working_dir", "directory", "dir"];
const FILE_ARGS = ["path", "file_path", "from", "to"];
const CHANGE_OF_FOLDER = /(?:^|&&|\|\||[;\n(])[ \t]*cd[ \t]+(?:--[ \t]+)?(?:"([^"]*)"|'([^']*)'|([^\s;&|()]+))/g;

const parentOf = (path: string) => path.replaceAll("\\", "/").split("/").slice(0, -1).join("/");

export function foldersOfStep(args: ToolEntry["args"]): string[] {
  const files = [...FILE_ARGS.map((name) => textArg(args, name)), ...listArg(args, "paths")];
  const entered = [...textArg(args, "command").matchAll(CHANGE_OF_FOLDER)]
    .map(([, double, single, bare]) => double ?? single ?? bare ?? "")
    .filter((target) => target !== "-" && !/[$`]/.test(target));
  const folders = [...FOLDER_ARGS.map((name) => textArg(args, name)), ...files.map(parentOf), ...entered];
  return folders.map((folder) => folder.trim()).filter((folder) => !["", ".", "/"].includes(folder));
}

export function searchFoldersOf(entries: Entry[]): string[] {
  const folders = new Set<string>();
  for (const entry of entries.toReversed()) {
    if (folders.size >= MOST_FOLDERS) break;
    if (entry.kind === "tool") for (const folder of foldersOfStep(entry.args)) folders.add(folder);
  }
  return [...folders].slice(0, MOST_FOLDERS);
}
