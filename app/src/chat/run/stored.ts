// A stored chat as a transcript, and when to read it again.
import { type Args, todosOf } from "@/api/task/agent";
import type { StoredChat } from "@/api/task/runs";
import { storedMedia } from "@/api/task/stepMedia";
import type { TaskUsage } from "@/api/task/usage";
import type { StoreMessage as Message } from "@/api/wire";
import { listArg, textArg } from "../wording/names";
import { type Attachment, cutResult, type NewEntry, STOPPED, SUMMARISED, stepDetail, TASK_REPORTED } from "./entries";
import { allFiles, mergedFiles, NO_FILES, type TaskFiles, withShown, withWritten, writtenFile } from "./files";
import { requeued } from "./plan";
import { addEntries, addNotice, type ContextUsage, type TaskState, waitsForPerson, withEntries } from "./state";

type NewStep = Extract<NewEntry, { kind: "tool" }>;

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

// For results without a status, as those that a compaction has stored again: a command that was declined must not
// read as one that ran.
const OUTCOMES: [start: RegExp, status: string][] = [
  [/^(The user declined|This action (needs the person's approval|is not permitted))/, "denied"],
  [/^Nobody answered the approval/, "unanswered"],
  [/^(Tool execution (skipped|disabled)|Not run: )/, "skipped"],
  [/^Error: /, "failed"],
];

function statusOf({ content, tool_result }: Message): string {
  const outcome = tool_result as Args | undefined;
  // The step must read as it did when it was stopped, also where the server has it as done or failed. Chats of earlier
  // versions tell it by the words alone.
  if (outcome?.stopped ?? /Error: (command was canceled|(.*: )?cancelled)$/.test(content)) return "stopped";
  const stored = textArg(outcome, "status");
  return stored || (OUTCOMES.find(([start]) => start.test(content))?.[1] ?? "done");
}

const isTurn = ({ role, tool_name }: Message) => role === "user" && tool_name !== "task_notification";

/** Words that stand for attachments alone, where there were none. */
const ATTACHED = /^\(\d+ attachments?\)$/;

function turnOf({ id, content, attachments }: Message): NewEntry {
  const kept = storedMedia(attachments).map(({ type, url }): Attachment => {
    const kind = type.startsWith("audio/") ? "audio" : "image";
    return { dataURL: url, filename: kind === "audio" ? "Audio" : "Picture", kind };
  });
  const text = kept.length > 0 && ATTACHED.test(content) ? "" : content;
  return { kind: "user", text, attachments: kept, message: id };
}

function callsOf(message: Message): NewStep[] {
  return (message.tool_calls ?? []).map((call) => {
    const value = parsed(call.function.arguments);
    const args = value && typeof value === "object" && !Array.isArray(value) ? (value as Args) : undefined;
    const { id: callId, function: called } = call;
    return { kind: "tool", callId, tool: called.name, status: "unfinished", args, detail: stepDetail(args) };
  });
}

function storedEntries(messages: Message[], now: number): NewEntry[] {
  const entries: NewEntry[] = [];
  let unanswered: NewStep[] = [];
  for (const message of messages) {
    const { role, content: text, thinking, tool_name: tool = "" } = message;
    if (role === "user" && !isTurn(message)) {
      entries.push({ kind: "notice", text: TASK_REPORTED });
    } else if (role === "user" && text) {
      entries.push(turnOf(message));
    } else if (role === "plan") {
      const todos = todosOf(parsed(text));
      if (todos.length > 0) entries.push({ kind: "archived-plan", todos });
    } else if (role === "summary") {
      entries.push({ kind: "notice", text: thinking || SUMMARISED });
    } else if (role === "stop") {
      entries.push({ kind: "notice", text: text || STOPPED });
    } else if (role === "assistant") {
      // The words came before the steps that they announce, and were first seen so.
      if (text || thinking) entries.push({ kind: "assistant", text, thinking, thinkingStart: now, thinkingEnd: now });
      unanswered = callsOf(message);
      entries.push(...unanswered);
    } else if (role === "tool") {
      const outcome = { status: statusOf(message), result: cutResult(text), media: storedMedia(message.attachments) };
      // Chats of earlier versions have no ids: there the order tells.
      const { tool_call_id: callId } = message;
      const index = callId ? unanswered.findIndex((step) => step.callId === callId) : 0;
      const call = index < 0 ? undefined : unanswered.splice(index, 1)[0];
      if (call) Object.assign(call, outcome);
      else entries.push({ kind: "tool", tool, detail: "", ...outcome });
      const [path] = call?.tool === "view" && outcome.status === "done" ? listArg(call.args, "paths") : [];
      if (path) entries.push({ kind: "artifact", path, caption: textArg(call?.args, "caption") });
    }
  }
  return entries;
}

function filesOf(entries: NewEntry[]): TaskFiles {
  let files = NO_FILES;
  for (const entry of entries) {
    if (entry.kind !== "tool" || entry.status !== "done") continue;
    const path = writtenFile(entry.tool, entry.args);
    if (path) files = withWritten(files, [path]);
    if (entry.tool === "view") files = withShown(files, listArg(entry.args, "paths"));
  }
  return withShown(files, files.shown);
}

function newestTime(messages: Message[]): number | undefined {
  const time = (text: string) => Date.parse(text) || 0;
  const newest = messages.reduce(
    (most, { created_at, updated_at }) => Math.max(most, time(created_at), time(updated_at)),
    0,
  );
  return newest || undefined;
}

function contextOf(usage: TaskUsage | undefined): ContextUsage | undefined {
  if (!usage?.contextWindow) return undefined;
  const { contextUsed: used, contextWindow: window, contextCached: cached, compactAt, answerRoom } = usage;
  return { used, window, cached, compactAt, answerRoom };
}

/** Apart from the folder, what the task holds already stays. */
export function loadChat(before: TaskState, chat: StoredChat, now: number): TaskState {
  const entries = storedEntries(chat.messages, now);
  const plan = requeued(chat.plan);
  const state = {
    ...before,
    loading: false,
    loadedAt: newestTime(chat.messages),
    folder: chat.workspace || before.folder,
    todos: before.todos.length > 0 ? before.todos : plan.todos,
    usage: before.usage ?? chat.usage,
    context: before.context ?? contextOf(chat.usage),
    files: allFiles(before.files).length > 0 ? before.files : filesOf(entries),
  };
  if (state.entries.length > 0) return state;
  const moved =
    chat.workspaceMissing &&
    `This task’s folder ${chat.workspaceMissing} no longer exists, so it now works in ${state.folder}.`;
  return addNotice(addNotice(addEntries(state, entries), moved), plan.notice);
}

export function reloadChat(state: TaskState, chat: StoredChat, updatedAt: number, now: number): TaskState {
  const entries = storedEntries(chat.messages, now);
  // Rows that keep their id stay open or folded as the person left them.
  const differs = entries.findIndex((entry, index) => entry.kind !== state.entries[index]?.kind);
  const kept = entries.slice(0, differs < 0 ? undefined : differs);
  const leading = kept.map((entry, index) => ({ ...entry, id: state.entries[index]?.id ?? 0 }));
  return {
    ...addEntries(withEntries(state, leading), entries.slice(kept.length)),
    todos: chat.plan,
    files: mergedFiles(state.files, filesOf(entries)),
    lastTurn: undefined,
    usage: chat.usage,
    context: contextOf(chat.usage),
    loadedAt: Math.max(newestTime(chat.messages) ?? 0, updatedAt || 0) || undefined,
  };
}

export const isBusy = (state: TaskState) =>
  Boolean(state.run) || waitsForPerson(state) || state.rewinding || state.loading;

/** What the chat list says of a task that may be running without this window. `updatedAt` may be NaN. */
export interface Listed {
  running: boolean;
  updatedAt: number;
}

export function followDecision(state: TaskState, listed: Listed, sawRun: boolean): "keep" | "reload" | "adopt" {
  if (isBusy(state)) return "keep";
  if (sawRun && !listed.running) return "reload";
  if (!(listed.updatedAt > 0)) return "keep";
  if (state.loadedAt === undefined) return listed.running ? "reload" : "adopt";
  return listed.updatedAt > state.loadedAt ? "reload" : "keep";
}
