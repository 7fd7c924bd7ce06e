// The permission modes and the efforts that the composer offers.
import { capitalised } from "@/lib/format";

export interface Choice {
  value: string;
  label: string;
  hint?: string;
}

const MODES: Choice[] = [
  { value: "default", label: "Ask first", hint: "Confirm every change" },
  { value: "acceptEdits", label: "Accept edits", hint: "Edits in this folder run without asking" },
  { value: "plan", label: "Plan only", hint: "Investigate and propose, change nothing" },
  { value: "bypassPermissions", label: "Bypass", hint: "Run everything except denied rules" },
  { value: "dontAsk", label: "Never ask", hint: "Refuse anything needing approval" },
];
const ALL_MODES = MODES.map((mode) => mode.value);

export const offeredMode = (stored: string, offered = ALL_MODES) => (offered.includes(stored) ? stored : "acceptEdits");

export const modeChoice = (value: string): Choice =>
  MODES.find((mode) => mode.value === value) ?? { value, label: value };

export function modeChoices(current: string, running: boolean, offered = ALL_MODES): Choice[] {
  // In our order, not the server's: a digit must pick the same mode before and after the first run.
  const modes = [...new Set([...ALL_MODES, ...offered])].filter((mode) => offered.includes(mode));
  return modes.filter((mode) => !running || mode !== "bypassPermissions" || mode === current).map(modeChoice);
}

export interface Reasoning {
  mode: string;
  efforts: string[];
}

const EFFORT_LABELS = new Map([
  ["xhigh", "Extra high"],
  ["xlow", "Extra low"],
]);
const EFFORT_HINTS = new Map([
  ["minimal", "Barely thinks, fastest"],
  ["xlow", "Barely thinks, fastest"],
  ["low", "Quick answers to simple asks"],
  ["medium", "A balance of speed and depth"],
  ["high", "Thinks longer on harder work"],
  ["xhigh", "Longer still, for the hardest work"],
  ["max", "As long as the work needs"],
  ["on", "Thinks before it answers"],
  ["none", "Answers without thinking first"],
]);

/** None where the model leaves nothing to choose. */
export function effortChoices({ mode, efforts }: Reasoning): Choice[] {
  if (mode !== "optional" && (mode !== "always" || efforts.length === 0)) return [];
  const values = new Set(efforts.length > 0 ? efforts : ["on"]);
  if (mode === "optional") values.add("none");
  return [
    { value: "", label: "Auto", hint: "The model's own default" },
    ...[...values].map((value) => ({
      value,
      label: EFFORT_LABELS.get(value) ?? capitalised(value),
      hint: EFFORT_HINTS.get(value),
    })),
  ];
}

/** Empty stands for Auto. */
export const validEffort = (stored: string, reasoning: Reasoning) =>
  effortChoices(reasoning).some((choice) => choice.value === stored) ? stored : "";

export function setEffort(efforts: Partial<Record<string, string>>, model: string, value: string) {
  const { [model]: _, ...others } = efforts;
  return value ? { ...others, [model]: value } : others;
}

/** The `think` of a run, for a valid effort. */
export function thinkOf(effort: string, reasoning: Reasoning): string | boolean | undefined {
  if (!effort) return undefined;
  return reasoning.efforts.includes(effort) ? effort : effort === "on";
}
