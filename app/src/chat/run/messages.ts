// What the messages of the agent's socket do to a task.
import type { RunEvent, ServerMessage } from "@/api/task/agent";
import { offeredMode } from "../composer/choices";
import type { EntryOf } from "./entries";
import { applyEvent, isOfMainAgent } from "./events";
import { withShown } from "./files";
import { failUnsent } from "./lifecycle";
import { timed } from "./plan";
import { addEntries, addEntry, endThinking, focusFile, type TaskState, withEntries, withoutCard } from "./state";

type Message<Type> = Extract<ServerMessage, { type: Type }>;

const ACTIVITY_STEP_MS = 1000;

const markActivity = (state: TaskState, now: number): TaskState =>
  now - state.activityAt < ACTIVITY_STEP_MS ? state : { ...state, activityAt: now };

const markOutcome = (state: TaskState): TaskState => ({
  ...state,
  run: state.run && { ...state.run, outcomeShown: true },
});

/** Gives the first of the person's messages that `is` it the number by which the server knows it. */
function numbered(state: TaskState, message: number | undefined, is: (entry: EntryOf<"user">) => boolean): TaskState {
  const index = state.entries.findIndex((entry) => entry.kind === "user" && entry.message === undefined && is(entry));
  const entry = state.entries[index];
  if (!message || entry?.kind !== "user") return state;
  return withEntries(state, state.entries.with(index, { ...entry, message }));
}

function ready(state: TaskState, message: Message<"ready">): TaskState {
  const { error, mode, modes, workspace, servers, diagnostics } = message;
  // A run that could not start has stored nothing: resuming it would go on without the message.
  if (error) return markOutcome(failUnsent(state, error));
  const next = {
    ...numbered(state, message.message, ({ id }) => id === state.run?.sent?.entryId),
    mode: mode || offeredMode(state.mode, modes),
    modes: modes ?? state.modes,
    folder: state.folder || workspace,
    filesRoot: workspace || state.filesRoot,
    servers: servers ?? state.servers,
  };
  return addEntries(
    next,
    diagnostics
      .map((text) => `Settings: ${text}`)
      .filter((text) => !state.entries.some((entry) => entry.kind === "notice" && entry.text === text)) // once a chat
      .map((text) => ({ kind: "notice", text })),
  );
}

function view(state: TaskState, { paths, caption, workspace }: Message<"view">): TaskState {
  const [path] = paths;
  if (!path) return state;
  const next = {
    ...focusFile(state, path),
    filesRoot: workspace || state.filesRoot,
    files: withShown(state.files, paths),
    captions: new Map(state.captions).set(path, caption),
  };
  return addEntry(next, { kind: "artifact", path, caption });
}

function event(state: TaskState, event: RunEvent, now: number): TaskState {
  const ends = isOfMainAgent(event) && (event.type === "run_finished" || event.type === "error");
  return applyEvent(markActivity(ends ? markOutcome(state) : state, now), event, now);
}

export function applyMessage(state: TaskState, message: ServerMessage, now: number): TaskState {
  switch (message.type) {
    case "ready":
      return ready(state, message);
    case "stored":
      return numbered(state, message.message, ({ text }) => text === message.text);
    case "servers":
      return { ...state, servers: message.servers };
    case "view":
      return view(state, message);
    case "approval_request":
      return { ...endThinking(state, now), approval: message };
    case "question":
      return message.questions.length > 0 ? { ...endThinking(state, now), question: message } : state;
    case "plan":
      return { ...endThinking(state, now), planReview: message };
    case "answered":
      return withoutCard(state, message.requestId);
    case "mode":
      return { ...state, mode: message.mode || state.mode };
    case "paused":
      return markActivity({ ...state, pause: message.paused ? message : undefined }, now);
    case "todos":
      return { ...state, todos: message.todos, planTimes: timed(state.planTimes, message.todos, now) };
    case "task_usage":
      return { ...state, usage: message.usage ?? state.usage };
    case "plan_archived": {
      const next = { ...state, planTimes: new Map() };
      return message.todos.length > 0 ? addEntry(next, { kind: "archived-plan", todos: message.todos }) : next;
    }
    case "event":
      return event(state, message.event, now);
    default:
      message satisfies never;
      return state;
  }
}
