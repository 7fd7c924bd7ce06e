// Which skills are shown, and in which order.
import type { Skill } from "@/api/skills";
import { byName, hasEveryWord } from "@/lib/format";
import { originLabel, originOf } from "./wording";

const MOST_RECENT = 6;

export interface Filters {
  search: string;
  state: "all" | "on" | "off";
  /** Empty for all. */
  origin: string;
}

export const noFilters: Filters = { search: "", state: "all", origin: "" };

export const isFiltered = ({ search, state, origin }: Filters) => !!search.trim() || state !== "all" || !!origin;

function passes(skill: Skill, { search, state, origin }: Filters): boolean {
  const switched = skill.enabled ? "on" : "off";
  const words = [skill.name, skill.description, skill.dir, skill.importedFrom, originLabel(skill), switched].join(" ");
  return (
    (state === "all" || state === switched) && (!origin || origin === originOf(skill)) && hasEveryWord(words, search)
  );
}

/** Those whose name fits the search best come first. */
export function matching(skills: Skill[], filters: Filters): Skill[] {
  const words = filters.search.toLowerCase().split(/\s+/).filter(Boolean);
  function misfit({ name }: Skill) {
    const found = words.filter((word) => name.toLowerCase().includes(word)).length;
    if (found === words.length) return 0;
    return found > 0 ? 1 : 2;
  }
  return skills.filter((skill) => passes(skill, filters)).sort((a, b) => misfit(a) - misfit(b) || byName(a, b));
}

/** With `most` skills in all; `count` is a group's size before it was cut. */
export function grouped(skills: Skill[], most: number): { title: string; count: number; skills: Skill[] }[] {
  const recent = skills
    .filter(({ enabled, lastUsed }) => enabled && lastUsed)
    .sort((a, b) => Date.parse(b.lastUsed ?? "") - Date.parse(a.lastUsed ?? ""))
    .slice(0, MOST_RECENT);
  const others = skills.filter((skill) => skill.enabled && !recent.includes(skill));
  const groups = {
    "Recently used": recent,
    "This project": others.filter(({ origin }) => origin === "project"),
    "Switched on": others.filter(({ origin }) => origin !== "project"),
    "Switched off": skills.filter(({ enabled }) => !enabled),
  };
  let room = most;
  return Object.entries(groups).flatMap(([title, all]) => {
    const shown = all.slice(0, room);
    room -= shown.length;
    return shown.length > 0 ? [{ title, count: all.length, skills: shown }] : [];
  });
}
