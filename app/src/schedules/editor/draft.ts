// All that the editor holds, and the request that is made of it.
import type { Automation, ScheduleCreateRequest, ScheduleUpdateRequest } from "@/api/schedules";
import { type Trigger, triggerOf } from "../automation";
import { defaultForm, readForm, type ScheduleForm, type Written } from "./form";
import type { EditorOptions } from "./opening";

export interface Draft {
  name: string;
  prompt: string;
  mode: string;
  model: string;
  folder: string;
  limited: boolean;
  connectors: string[];
  skills: string[];
  trigger: Trigger;
  form: ScheduleForm;
  /** Empty for its own folder. */
  watch: string;
  /** A new task each run, one of its own for all runs, or the chosen one. */
  context: "fresh" | "own" | "task";
  task?: { id: string; title: string };
}

export interface DraftProps {
  draft: Draft;
  change(fields: Partial<Draft>): void;
}

const FULL_PATH = /^(\/|[a-z]:[\\/]|\\\\)/i;

export function newDraft(options: EditorOptions, defaults: Pick<Draft, "model" | "folder">, now: Date): Draft {
  const task = options.chatId ? { id: options.chatId, title: options.chatTitle || "This task" } : undefined;
  return {
    name: "",
    prompt: options.prompt ?? "",
    mode: "acceptEdits",
    ...defaults,
    limited: false,
    connectors: [],
    skills: [],
    trigger: "schedule",
    form: defaultForm(now),
    watch: "",
    context: task ? "task" : "fresh",
    task,
  };
}

export function draftOf(stored: Automation, now: Date): Draft {
  const trigger = triggerOf(stored);
  const fresh = stored.context === "fresh";
  const task = !fresh && stored.chatTitle ? { id: stored.chatId, title: stored.chatTitle } : undefined;
  const watched = stored.folder?.path ?? "";
  return {
    name: stored.name ?? "",
    prompt: stored.prompt,
    mode: stored.mode,
    model: stored.model,
    folder: stored.workspace,
    limited: !!(stored.connectors ?? stored.skills),
    connectors: stored.connectors ?? [],
    skills: stored.skills ?? [],
    trigger,
    form: trigger === "schedule" ? readForm(stored.schedule, stored.nextRun, now) : defaultForm(now),
    watch: watched === stored.workspace ? "" : watched,
    context: fresh ? "fresh" : task ? "task" : "own",
    task,
  };
}

export function problemOf(draft: Draft, schedule: Written): string | undefined {
  if (!draft.prompt.trim()) return "Say what Palvo should do.";
  if (draft.context === "task" && !draft.task) return "Choose the task its runs continue.";
  if (draft.trigger === "schedule" && schedule.problem) return schedule.problem;
  const paths = [draft.folder.trim(), draft.trigger === "folder" ? draft.watch.trim() : ""];
  if (paths.some((path) => path && !FULL_PATH.test(path))) {
    return "Enter the folder’s full path, for example /Users/you/Documents.";
  }
}

/** The chosen model while the cloud offers it; else the cloud's default, or its first. */
export function offeredModel(chosen: string, offered: string[], preferred: string): string {
  if (offered.includes(chosen)) return chosen;
  const name = preferred.trim();
  return offered.find((model) => model === name || model.startsWith(`${name}:`)) ?? offered[0] ?? chosen;
}

export function creation(draft: Draft, schedule: string | undefined): ScheduleCreateRequest {
  const workspace = draft.folder.trim();
  const watch = draft.watch.trim();
  return {
    name: draft.name.trim() || undefined,
    prompt: draft.prompt.trim(),
    trigger: draft.trigger,
    schedule: draft.trigger === "schedule" ? schedule : undefined,
    context: draft.context === "fresh" ? "fresh" : "continue",
    chatId: draft.context === "task" ? draft.task?.id : undefined,
    watch: draft.trigger === "folder" && watch && watch !== workspace ? watch : undefined,
    model: draft.model || undefined,
    mode: draft.mode,
    workspace: workspace || undefined,
    ...(draft.limited && { connectors: draft.connectors, skills: draft.skills }),
  };
}

function contextChange(before: Draft, draft: Draft): ScheduleUpdateRequest {
  if (draft.context === before.context && (draft.context !== "task" || draft.task?.id === before.task?.id)) return {};
  if (draft.context === "fresh") return { context: "fresh" };
  return { chatId: draft.context === "task" ? draft.task?.id : "" };
}

function accessChange(before: Draft, draft: Draft): ScheduleUpdateRequest {
  if (!draft.limited) return before.limited ? { connectors: null, skills: null } : {};
  const changed = (list: "connectors" | "skills") =>
    !before.limited || draft[list].toSorted().join("\n") !== before[list].toSorted().join("\n");
  return {
    ...(changed("connectors") && { connectors: draft.connectors }),
    ...(changed("skills") && { skills: draft.skills }),
  };
}

/** Only what differs from the stored automation. */
export function changes(stored: Automation, draft: Draft, schedule: string | undefined): ScheduleUpdateRequest {
  const before = draftOf(stored, new Date());
  const name = draft.name.trim();
  const prompt = draft.prompt.trim();
  const watch = draft.watch.trim();
  const workspace = draft.folder.trim();
  return {
    ...(name !== before.name && { name }),
    ...(prompt !== before.prompt && { prompt }),
    ...(draft.trigger !== before.trigger && { trigger: draft.trigger }),
    ...(draft.trigger === "schedule" && schedule !== stored.schedule && { schedule }),
    ...contextChange(before, draft),
    ...(draft.trigger === "folder" && watch !== before.watch && { watch }),
    ...(draft.model && draft.model !== before.model && { model: draft.model }),
    ...(draft.mode !== before.mode && { mode: draft.mode }),
    ...(workspace && workspace !== before.folder && { workspace }),
    ...accessChange(before, draft),
  };
}
