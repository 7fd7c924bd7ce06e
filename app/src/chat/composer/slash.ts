// What can follow a slash in the composer.

export interface SlashEntry {
  name: string;
  description: string;
  /** An action runs as soon as it is picked. */
  kind: "action" | "command" | "skill";
}

type Named = { name: string; description?: string };

export const KIND_LABELS = { skill: "Skill", command: "Prompt", action: "Action" };

const COMPACT: SlashEntry = {
  name: "compact",
  description: "Summarise earlier messages to free up context",
  kind: "action",
};

function sorted(list: Named[], kind: SlashEntry["kind"]): SlashEntry[] {
  return list
    .map(({ name, description = "" }) => ({ name, description, kind }))
    .sort((a, b) => a.name.localeCompare(b.name));
}

export function slashEntries(commands: Named[], skills: Named[], canCompact: boolean): SlashEntry[] {
  const all = [...(canCompact ? [COMPACT] : []), ...sorted(commands, "command"), ...sorted(skills, "skill")];
  return all.filter((entry, index) => entry.name && all.findIndex(({ name }) => name === entry.name) === index);
}

/** What follows the slash, when the whole text is a name so far. */
export const typedName = (text: string) => /^\/([\p{L}\p{N}_:.-]*)$/u.exec(text)?.[1];

export function matching(entries: SlashEntry[], query: string): SlashEntry[] {
  const place = (entry: SlashEntry) => entry.name.toLowerCase().indexOf(query.toLowerCase());
  return [...entries.filter((entry) => place(entry) === 0), ...entries.filter((entry) => place(entry) > 0)];
}

export const named = (entries: SlashEntry[], name: string | undefined) =>
  entries.find((entry) => entry.name.toLowerCase() === name?.toLowerCase());

/** The entry that a text begins with, once a space has ended its name. */
export const begunWith = (entries: SlashEntry[], text: string) => named(entries, /^\/(\S+) /.exec(text)?.[1]);
