// What is said of a skill.
import type { ImportCandidate, ImportResult, Skill } from "@/api/skills";
import { counted, DAY_MS } from "@/lib/format";

const LONGEST_NAME = 64;

/** In the order of the source filter. */
export const ORIGINS = new Map([
  ["yours", "Yours"],
  ["imported", "Imported"],
  ["project", "Project"],
  ["plugin", "Plugin"],
  ["builtin", "Built-in"],
  ["org", "Organisation"],
  ["platform", "Platform"],
]);

type Sourced = Pick<Skill, "origin">;

export const originOf = ({ origin }: Sourced) => (ORIGINS.has(origin) ? origin : "yours");
export const originLabel = (skill: Sourced) => ORIGINS.get(originOf(skill)) ?? "";
export const isRecipe = (skill: Skill) => skill.kind === "browser-recipe";
export const wasUsed = ({ lastUsed, uses }: Skill) => !!lastUsed && uses > 0;
export const summaryOf = ({ what, description }: Pick<Skill, "what" | "description">) =>
  what || description || "No description provided.";

export function usageText(skill: Skill, now: number): string {
  if (!skill.enabled) return "off";
  if (skill.usesWeek > 0) return `${counted(skill.usesWeek, "use")} this week`;
  if (!wasUsed(skill)) return "never used";
  const weeks = Math.round((now - Date.parse(skill.lastUsed ?? "")) / (7 * DAY_MS));
  return `unused · ${counted(Math.max(1, weeks), "week")}`;
}

export function triggerText({ enabled, trigger }: Skill): string {
  if (enabled) return trigger ? `Triggers when: ${trigger}` : "";
  return `off — never triggers until re-enabled${trigger ? ` (${trigger})` : ""}`;
}

export function tokenText(tokens: number): string {
  if (!(tokens > 0)) return "~0";
  if (tokens >= 10_000) return `~${Math.round(tokens / 1000)}k`;
  return tokens >= 1000 ? `~${(tokens / 1000).toFixed(1)}k` : `~${tokens}`;
}

const FILLERS = new Set("the and for with into from our that this every when then write writes".split(" "));

export function suggestedName(description: string): string {
  const words = description
    .toLowerCase()
    .replace(/[^a-z0-9 -]/g, " ")
    .split(" ")
    .filter((word) => word.length > 2 && !FILLERS.has(word));
  return words.slice(0, 3).join("-").slice(0, LONGEST_NAME).replace(/-+$/, "");
}

export const isValidName = (name: string) => name.length <= LONGEST_NAME && /^[a-z0-9]+(-[a-z0-9]+)*$/.test(name);

const IMPORT_SOURCES = new Map([
  ["claude", "Claude"],
  ["codex", "Codex"],
  ["pi", "Pi"],
]);

export const importSourceLabel = (source: string) => IMPORT_SOURCES.get(source) ?? source;

export function candidateState({ status, detail }: ImportCandidate): string {
  if (status === "new") return "no conflict";
  if (status === "installed") return "already installed — identical";
  return detail || (status === "conflict" ? "already installed — would be renamed" : "cannot be imported");
}

export function importText({ source, sourceDir, imported, renamed, existing, failures }: ImportResult): string {
  const formerNames = new Map(Object.entries(renamed).map(([former, name]) => [name, former]));
  const parts = [
    ...imported.map((name) => `imported ${formerNames.has(name) ? `${formerNames.get(name)} as ${name}` : name}`),
    ...(existing.length > 0 ? [`already identical: ${existing.join(", ")}`] : []),
    ...failures.map(({ name, error }) => `${name} failed: ${error}`),
  ];
  return parts.join(" · ") || `Nothing to import from ${sourceDir || source}.`;
}
