// What the views say of an automation and its runs.
import { CalendarClock, FolderSync, Play, Webhook } from "lucide-react";
import { type Automation, type HooksStatus, isDue, type ScheduleRun } from "@/api/schedules";
import { baseName, cut, failureText } from "@/lib/format";
import { describeSchedule } from "./grammar";
import { runLength, sinceText } from "./times";

export const triggers = [
  { value: "schedule", label: "Schedule" },
  { value: "webhook", label: "Webhook" },
  { value: "folder", label: "Folder changes" },
  { value: "manual", label: "Manual" },
] as const;

export type Trigger = (typeof triggers)[number]["value"];

export const triggerIcons = { schedule: CalendarClock, webhook: Webhook, folder: FolderSync, manual: Play };

export function triggerOf({ trigger, schedule }: { trigger?: string; schedule?: string }): Trigger {
  return triggers.find(({ value }) => (trigger ? value === trigger : `@${value}` === schedule))?.value ?? "schedule";
}

export const modes = [
  {
    value: "acceptEdits",
    label: "Edit files in its folder",
    tag: "Edits files",
    hint: "Edits files here without asking; skips anything riskier",
    note: "Runs without pausing for approval: it reads and edits files in its folder. A step that would need your approval is skipped, and the run says so.",
    risky: false,
  },
  {
    value: "plan",
    label: "Read only",
    tag: "Read only",
    hint: "Looks and searches; changes nothing",
    note: "Runs without pausing for approval, read only: it can look and search but changes nothing.",
    risky: false,
  },
  {
    value: "bypassPermissions",
    label: "Full access",
    tag: "Full access",
    hint: "Runs anything without asking",
    note: "Runs any command and changes any file without asking. Use it only for instructions you trust.",
    risky: true,
  },
] as const;

export const modeOf = (mode: string) => modes.find(({ value }) => value === mode) ?? modes[0];

type Named = { name?: string; prompt: string };

export const titleOf = ({ name, prompt }: Named) => name?.trim() || prompt.trim().split("\n")[0]?.trim() || prompt;

export function suggestedName(named: Named): string {
  const name = titleOf(named).replace(/\s+/g, " ").trim();
  return [...name].length > 60 ? cut(name, 59) : name;
}

export function describe({ schedule, folder, workspace }: Automation): string {
  const watched = schedule === "@folder" && baseName(folder?.path || workspace);
  return watched ? `When files change in ${watched}` : describeSchedule(schedule);
}

export function hooksProblem(hooks: HooksStatus | undefined): string | undefined {
  if (!hooks || hooks.running) return undefined;
  if (!hooks.problem) return "Webhooks are off.";
  const again = hooks.problem.includes("in use") ? " Kovo Wenlo tries again every minute." : "";
  return `Webhooks are off: ${hooks.problem}.${again}`;
}

export function stateOf(automation: Automation, slotsFull: boolean, now: number): string {
  if (automation.running) return "Running now";
  if (automation.done) return "Done";
  if (automation.paused) return "Paused";
  const due = isDue(automation, now);
  if (automation.taskBusy && (automation.queued || due)) return "Waiting for its task to be free";
  return automation.queued || (due && slotsFull) ? "Waiting for a free slot" : "Active";
}

function plainText(markdown: string): string {
  return markdown
    .replace(/```[\s\S]*?(```|$)/g, " ")
    .replace(/`([^`]*)`/g, "$1")
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^[ \t]*(#{1,6}\s|>|[-*+]\s|\d+[.)]\s)/gm, "")
    .replace(/(\*{1,3})(\S(?:.*?\S)?)\1/g, "$2")
    .replace(/\b(_{1,3})(\S(?:.*?\S)?)\1\b/g, "$2")
    .replace(/\s+/g, " ")
    .trim();
}

function causeOf({ manual, trigger, detail }: ScheduleRun) {
  if (manual || trigger === "manual") return "Run now";
  if (trigger === "webhook") return "Webhook";
  return trigger === "folder" ? detail : undefined;
}

const ends = { stopped: "Stopped", done: "Completed", partly: "Completed in part", failed: "Failed" };

/** "partly": it has done its work but for steps that nobody was there to approve. */
export function endOf({ ok, stopped, skipped }: ScheduleRun): keyof typeof ends {
  if (stopped) return "stopped";
  if (ok) return "done";
  return skipped ? "partly" : "failed";
}

export function runText(run: ScheduleRun, now: Date): string {
  const how = endOf(run);
  const note = plainText(how === "failed" ? failureText(run.note ?? "") : (run.note ?? ""));
  const end = how === "stopped" ? note || ends.stopped : `${ends[how]}${note && ` — ${note}`}`;
  const parts = [sinceText(new Date(run.finishedAt), now), runLength(run.startedAt, run.finishedAt), causeOf(run), end];
  return parts.filter(Boolean).join(" · ");
}

const GAPS_TOLD = 3;

export function gapsText(messages: string[]): string {
  const more = messages.length > GAPS_TOLD ? ` And ${messages.length - GAPS_TOLD} more.` : "";
  const them = messages.length > 1 ? "them" : "it";
  return `${messages.slice(0, GAPS_TOLD).join(". ")}.${more} Runs go ahead without ${them}.`;
}
