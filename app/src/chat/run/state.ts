// All that is known of one task. The other files of this folder are the pure functions that change it;
// `Task` calls them.
import type { ApprovalCall, Question, RunServer, Todo } from "@/api/task/agent";
import type { RunUsage, TaskUsage } from "@/api/task/usage";
import type { ScreenAction } from "@/screen";
import { type Draft, type Entry, groupSteps, type Item, isThinking, type NewEntry, type ToolEntry } from "./entries";
import { NO_FILES, type TaskFiles } from "./files";
import type { PlanTimes } from "./plan";

export type PanelId = "files" | "browser" | "screen" | "app" | "connections" | "skills";

/** In tokens. */
export interface ContextUsage {
  used: number;
  window: number;
  cached: number;
  compactAt: number;
  answerRoom: number;
}

export interface Run {
  startedAt: number;
  /** The transcript already tells how it ended, so a closing socket is no news. */
  outcomeShown: boolean;
  /** What to take back when the server never gets the message. */
  sent?: { draft: Draft; entryId: number; archivedPlanId?: number };
}

export interface TaskState {
  chatId?: string;
  folder: string;
  mode: string;
  /** Those that the server offers, once it has said so. */
  modes?: string[];

  entries: Entry[];
  items: Item[];
  nextId: number;
  /** Rises with every change of the entries that is more than a streamed word. */
  stepChanges: number;
  /** Time of the newest stored message that the transcript is known to hold. */
  loadedAt?: number;
  loading: boolean;

  run?: Run;
  endedAt: number;
  activityAt: number;
  attempted: boolean;
  rewinding: boolean;
  pause?: { heldBy: string; resumeAfterIdle: number };
  approval?: { requestId: string; calls: ApprovalCall[] };
  question?: { requestId: string; questions: Question[] };
  planReview?: { requestId: string; plan: string };
  /** A step of a run without this window that waits for the person. */
  waitingStep?: ToolEntry;

  todos: Todo[];
  planTimes: PlanTimes;
  context?: ContextUsage;
  usage?: TaskUsage;
  lastTurn?: RunUsage;
  servers: RunServer[];
  actions: ScreenAction[];
  browsing: boolean;
  backgroundEvents: number;

  files: TaskFiles;
  /** The folder that the server said the files are in. */
  filesRoot?: string;
  /** A new object each time a file is asked for. */
  focus?: { path: string };
  captions: ReadonlyMap<string, string>;
  /** A new object each time a link is to open in the task's browser. */
  link?: { url: string };
  panel?: PanelId;
  closedPanels: PanelId[];
}

export function newTaskState(start: Pick<TaskState, "chatId" | "folder" | "mode">): TaskState {
  return {
    ...start,
    entries: [],
    items: [],
    nextId: 1,
    stepChanges: 0,
    loading: start.chatId !== undefined,
    endedAt: 0,
    activityAt: 0,
    attempted: false,
    rewinding: false,
    todos: [],
    planTimes: new Map(),
    servers: [],
    actions: [],
    browsing: false,
    backgroundEvents: 0,
    files: NO_FILES,
    captions: new Map(),
    closedPanels: [],
  };
}

export const withEntries = (state: TaskState, entries: Entry[]): TaskState => ({
  ...state,
  entries,
  items: groupSteps(entries, state.items),
  stepChanges: state.stepChanges + 1,
});

export function addEntries(state: TaskState, added: NewEntry[]): TaskState {
  const numbered = added.map((entry, index) => ({ ...entry, id: state.nextId + index }));
  return withEntries({ ...state, nextId: state.nextId + added.length }, [...state.entries, ...numbered]);
}

export const addEntry = (state: TaskState, entry: NewEntry) => addEntries(state, [entry]);

export const addNotice = (state: TaskState, text: string | undefined) =>
  text ? addEntry(state, { kind: "notice", text }) : state;

/** The way of every streamed word: nothing is grouped again, so the last entry must be no step. */
export const replaceLast = (state: TaskState, entry: Exclude<Entry, ToolEntry>): TaskState => ({
  ...state,
  entries: state.entries.with(-1, entry),
  items: state.items.with(-1, entry),
});

export function endThinking(state: TaskState, now: number): TaskState {
  // Not always the last entry: a notice may have come in between.
  const index = state.entries.findLastIndex((entry) => entry.kind === "assistant");
  const entry = state.entries[index];
  if (entry?.kind !== "assistant" || !isThinking(entry)) return state;
  return withEntries(state, state.entries.with(index, { ...entry, thinkingEnd: now }));
}

/** The newest step that runs; of that tool, if one is named. */
export function runningStep(state: TaskState, tool?: string): ToolEntry | undefined {
  if (!state.run) return undefined;
  return state.entries.findLast(
    (entry): entry is ToolEntry =>
      entry.kind === "tool" && entry.status === "running" && (!tool || entry.tool === tool),
  );
}

export function withoutCard(state: TaskState, requestId: string): TaskState {
  const left = <Card extends { requestId: string }>(card?: Card) => (card?.requestId === requestId ? undefined : card);
  return {
    ...state,
    approval: left(state.approval),
    question: left(state.question),
    planReview: left(state.planReview),
  };
}

export const waitsForPerson = (state: TaskState) => Boolean(state.approval || state.question || state.planReview);

/** Opens a panel by itself, unless the person has closed it before. */
export const offerPanel = (state: TaskState, panel: PanelId): TaskState =>
  state.closedPanels.includes(panel) ? state : { ...state, panel };

export const closePanel = (state: TaskState): TaskState =>
  state.panel
    ? { ...state, panel: undefined, closedPanels: [...new Set([...state.closedPanels, state.panel])] }
    : state;

export const togglePanel = (state: TaskState, panel: PanelId): TaskState =>
  state.panel === panel ? closePanel(state) : { ...state, panel };

export const focusFile = (state: TaskState, path: string): TaskState => ({ ...state, panel: "files", focus: { path } });
