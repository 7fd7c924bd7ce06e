// Paths as a model or a tool wrote them, counted from the task's folder.

const slashed = (path: string) => path.replaceAll("\\", "/");
export const partsOf = (path: string) =>
  slashed(path)
    .split("/")
    .filter((part) => part !== "" && part !== ".");

/** Undefined for a path that leaves the folder. */
function relativeTo(folder: string, path: string): string | undefined {
  const root = slashed(path).startsWith("/") ? partsOf(folder) : [];
  const parts = partsOf(path);
  const inside = root.every((part, index) => parts[index] === part) && !parts.includes("..");
  return inside ? parts.slice(root.length).join("/") : undefined;
}

export const parentOf = (path: string) => partsOf(path).slice(0, -1).join("/");
export const folderOf = (folder: string, path: string) => parentOf(relativeTo(folder, path) ?? "");

/** The files, and every folder above one of them. */
export function withAncestors(folder: string, paths: string[]): Set<string> {
  const lines = paths.map((path) => partsOf(relativeTo(folder, path) ?? ""));
  return new Set(lines.flatMap((parts) => parts.map((_, index) => parts.slice(0, index + 1).join("/"))));
}
