// How a run begins and ends.
import type { ApprovalCall } from "@/api/task/agent";
import { FOLDER_CONSENT } from "../wording/names";
import { type Draft, type Entry, type NewEntry, STOPPED, stepDetail } from "./entries";
import { isFinished, requeued } from "./plan";
import { addEntries, addEntry, addNotice, endThinking, type TaskState, withEntries } from "./state";

export type Request =
  { kind: "prompt"; draft: Draft } | { kind: "resume" } | { kind: "compact"; keepUserTurns?: number };

export type Ending = "closed" | "stopped";

const CONNECTION_LOST =
  "Lost the connection to the Kovo Wenlo agent before this task finished. Press Retry to try again, or Continue to pick up where it stopped.";
const NEVER_REACHED =
  "Couldn't reach the Kovo Wenlo agent, so your message wasn't sent. It's still in the message box — press Retry to send it. If this keeps happening, quit and reopen Kovo Wenlo.";

export function requestOf(draft: Draft): Request {
  const compact = /^\/compact(?: +(\d+))?$/.exec(draft.text.trim());
  if (!compact) return { kind: "prompt", draft };
  return { kind: "compact", keepUserTurns: compact[1] ? Number(compact[1]) : undefined };
}

export const userEntry = (draft: Draft): NewEntry => ({ kind: "user", ...draft });

function archivePlan(state: TaskState): TaskState {
  return addEntry({ ...state, todos: [], planTimes: new Map() }, { kind: "archived-plan", todos: state.todos });
}

export function beginRun(before: TaskState, request: Request, now: number): TaskState {
  const run = { startedAt: now, outcomeShown: false };
  const state = { ...before, run, browsing: false };
  if (request.kind === "compact") return addNotice(state, "Compacting the conversation…");

  const archivedPlanId = isFinished(state.todos) ? state.nextId : undefined;
  const next = archivedPlanId ? archivePlan(state) : state;
  if (request.kind === "resume") return next;

  const sent = { draft: request.draft, entryId: next.nextId, archivedPlanId };
  return addEntry({ ...next, attempted: true, run: { ...run, sent } }, userEntry(request.draft));
}

/** Takes a message that the server has not stored out of the transcript: a rewind counts on the two agreeing. */
function takeBack(state: TaskState): TaskState {
  const sent = state.run?.sent;
  if (!sent) return state;
  const plan = state.entries.find(({ id }) => id === sent.archivedPlanId);
  const entries = state.entries.filter((entry) => entry.id !== sent.entryId && entry !== plan);
  return withEntries({ ...state, todos: plan?.kind === "archived-plan" ? plan.todos : state.todos }, entries);
}

export const failUnsent = (state: TaskState, text: string) =>
  addEntry(takeBack(state), { kind: "error", text, unsent: state.run?.sent?.draft });

const cutShort = (entry: Entry, now: number): Entry =>
  entry.kind === "tool" && entry.status === "running" ? { ...entry, status: "stopped", finishedAt: now } : entry;

/** What the person was asked for when they pressed Stop, as the server stores it. */
const neverRun = ({ toolCallId: callId, toolName: tool, args }: ApprovalCall): NewEntry => ({
  kind: "tool",
  callId,
  tool,
  args,
  detail: stepDetail(args),
  status: "skipped",
});

function tellEnding(state: TaskState, ending: Ending, opened: boolean): TaskState {
  if (ending === "stopped") return opened ? addNotice(state, STOPPED) : takeBack(state);
  if (state.run?.outcomeShown) return state;
  return opened ? addEntry(state, { kind: "error", text: CONNECTION_LOST }) : failUnsent(state, NEVER_REACHED);
}

export function endRun(before: TaskState, ending: Ending, opened: boolean, now: number): TaskState {
  const { todos, notice } = requeued(before.todos);
  const entries = before.entries.map((entry) => cutShort(entry, now));
  const asked = ending === "stopped" ? (before.approval?.calls ?? []) : [];
  const skipped = asked.filter(({ toolName }) => toolName !== FOLDER_CONSENT).map(neverRun);
  const ended = addEntries(withEntries({ ...before, todos }, entries), skipped);
  const state = addNotice(endThinking(ended, now), notice);
  return {
    ...tellEnding(state, ending, opened),
    run: undefined,
    pause: undefined,
    approval: undefined,
    question: undefined,
    planReview: undefined,
    endedAt: now,
    // What this run stored is here already, with the times and failures that a reload would lose.
    loadedAt: undefined,
  };
}
