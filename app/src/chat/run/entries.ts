// What a transcript is made of. An entry is never changed in place: rows are drawn again by identity.
import type { Args, Todo } from "@/api/task/agent";
import type { Media } from "@/api/task/stepMedia";
import { atMost, listArg, textArg } from "../wording/names";

export interface Attachment {
  /** Of one that the server keeps, its address. */
  dataURL: string;
  filename: string;
  kind: "image" | "audio";
}

/** What the person sends. */
export interface Draft {
  text: string;
  attachments: Attachment[];
}

export interface GivenAnswer {
  question: string;
  selected: string[];
  skipped: boolean;
}

export type NewEntry =
  /** `message` is its number in the store, once it has one. */
  | { kind: "user"; text: string; attachments: Attachment[]; message?: number }
  | { kind: "assistant"; text: string; thinking: string; thinkingStart?: number; thinkingEnd?: number }
  | {
      kind: "tool";
      callId?: string;
      tool: string;
      detail: string;
      args?: Args;
      /** running, done, failed, denied, unanswered, skipped, disabled, or another word of the server. */
      status: string;
      /** The type of the sub-agent that took the step. */
      agent?: string;
      step?: string;
      stepIndex?: number;
      stepTotal?: number;
      startedAt?: number;
      finishedAt?: number;
      result?: string;
      media?: Media[];
      diff?: string;
    }
  | { kind: "notice"; text: string; retry?: boolean }
  | { kind: "error"; text: string; unsent?: Draft }
  | { kind: "answers"; at: number; answers: GivenAnswer[] }
  | { kind: "archived-plan"; todos: Todo[] }
  | { kind: "artifact"; path: string; caption: string };

export type Entry = NewEntry & { id: number };
export type EntryOf<Kind extends Entry["kind"]> = Extract<Entry, { kind: Kind }>;
export type ToolEntry = EntryOf<"tool">;

export interface StepGroup {
  kind: "group";
  /** Of its first step. */
  id: number;
  steps: ToolEntry[];
}

/** A row of the transcript. */
export type Item = Entry | StepGroup;

export const TASK_REPORTED = "A background task reported back; its result was added to the conversation.";

export const STOPPED = "You stopped it here.";

export const SUMMARISED = "Earlier messages summarised.";

const LONGEST_RESULT = 20_000;
const LONGEST_DETAIL = 120;
const STANDING_ALONE = ["skill", "cron_create", "browser_ask_user", "request_permission"];

export const isStep = (entry: Entry): entry is ToolEntry => entry.kind === "tool";

/** The person's and the model's, that are lost when the task goes on from this one. */
export const messagesAfter = (entries: Entry[], id: number) =>
  entries.filter((entry) => entry.id > id && (entry.kind === "user" || (entry.kind === "assistant" && entry.text)))
    .length;

export const isThinking = (entry: EntryOf<"assistant">) =>
  entry.thinkingStart !== undefined && entry.thinkingEnd === undefined;

export const cutResult = (text: string) =>
  text.length > LONGEST_RESULT ? `${text.slice(0, LONGEST_RESULT)}\n… (truncated)` : text;

export function stepDetail(args: Args | undefined): string {
  const text = textArg(args, "command", "path", "pattern", "query", "url", "name");
  return text ? atMost(text, LONGEST_DETAIL) : listArg(args, "paths").join(", ");
}

const joinsGroups = (item: Item): item is ToolEntry => item.kind === "tool" && !STANDING_ALONE.includes(item.tool);

/** Joins neighbouring steps of one agent. A group of `before` that has not changed keeps its identity. */
export function groupSteps(entries: Entry[], before: Item[] = []): Item[] {
  const items: Item[] = [];
  for (const entry of entries) {
    const last = items.at(-1);
    if (!last || !joinsGroups(entry)) items.push(entry);
    else if (last.kind === "group" && last.steps[0]?.agent === entry.agent) last.steps.push(entry);
    else if (joinsGroups(last) && last.agent === entry.agent) {
      items[items.length - 1] = { kind: "group", id: last.id, steps: [last, entry] };
    } else items.push(entry);
  }
  return items.map((item, index) => {
    const old = before[index];
    if (item.kind !== "group" || old?.kind !== "group" || old.steps.length !== item.steps.length) return item;
    return old.steps.every((step, i) => step === item.steps[i]) ? old : item;
  });
}
