// What the events of a run do to a task.
import type { RunEvent } from "@/api/task/agent";
import { eventMedia } from "@/api/task/stepMedia";
import { knownKind } from "@/lib/paths";
import {
  cutResult,
  isThinking,
  type NewEntry,
  STOPPED,
  SUMMARISED,
  stepDetail,
  TASK_REPORTED,
  type ToolEntry,
} from "./entries";
import { withWritten, writtenFile } from "./files";
import { addEntry, addNotice, endThinking, offerPanel, replaceLast, type TaskState, withEntries } from "./state";

const MOST_ACTIONS = 200;
// Both lines: many programs print one like the first, and a diff is shown in place of the output.
const DIFF_START = /\n--- .*\n\+\+\+ /;

export const isOfMainAgent = (event: RunEvent) => !event.agentType && !event.taskId;

function addText(state: TaskState, text: string, now: number): TaskState {
  const last = state.entries.at(-1);
  if (last?.kind !== "assistant") return addEntry(endThinking(state, now), { kind: "assistant", text, thinking: "" });
  return replaceLast(state, {
    ...last,
    text: last.text + text,
    thinkingEnd: isThinking(last) ? now : last.thinkingEnd,
  });
}

function addThinking(state: TaskState, thinking: string, now: number): TaskState {
  const last = state.entries.at(-1);
  if (last?.kind === "assistant" && !last.text && isThinking(last)) {
    return replaceLast(state, { ...last, thinking: last.thinking + thinking });
  }
  return addEntry(endThinking(state, now), { kind: "assistant", text: "", thinking, thinkingStart: now });
}

function stepOf(event: RunEvent): Extract<NewEntry, { kind: "tool" }> {
  return {
    kind: "tool",
    callId: event.toolCallId,
    tool: event.toolName ?? "",
    detail: stepDetail(event.args),
    args: event.args,
    status: "running",
    agent: event.agentType,
    step: event.step,
    stepIndex: event.stepIndex,
    stepTotal: event.stepTotal,
  };
}

export const runningStepOf = (event: RunEvent, now: number) => ({ ...stepOf(event), startedAt: now });

function startStep(state: TaskState, event: RunEvent, now: number): TaskState {
  const next = addEntry(endThinking(state, now), runningStepOf(event, now));
  return event.toolName?.startsWith("browser_") ? offerPanel({ ...next, browsing: true }, "browser") : next;
}

function outcomeOf({ content = "", error, toolStatus, media }: RunEvent, now: number) {
  const diffAt = error ? -1 : content.search(DIFF_START);
  return {
    status: toolStatus || "done",
    result: cutResult(error || content),
    diff: diffAt > 0 ? content.slice(diffAt + 1) : undefined,
    media: eventMedia(media),
    finishedAt: now,
  };
}

function noteWritten(state: TaskState, path: string): TaskState {
  if (!path) return state;
  const files = withWritten(state.files, [path]);
  const shown = knownKind(path) === "image" ? [...files.shown.filter((other) => other !== path), path] : files.shown;
  return { ...state, files: { ...files, shown } };
}

// The server stops waiting for an answer after some minutes, and says so only by ending the step.
function dropRequestOf(state: TaskState, { toolCallId, toolName }: RunEvent): TaskState {
  if (toolName === "ask_user_question") return { ...state, question: undefined };
  if (toolName === "exit_plan_mode") return { ...state, planReview: undefined };
  const asked = toolCallId && state.approval?.calls.some((call) => call.toolCallId === toolCallId);
  return asked ? { ...state, approval: undefined } : state;
}

function finishStep(before: TaskState, event: RunEvent, now: number): TaskState {
  const state = dropRequestOf(before, event);
  const outcome = outcomeOf(event, now);
  const index = state.entries.findLastIndex(
    (entry) =>
      entry.kind === "tool" &&
      entry.status === "running" &&
      (event.toolCallId ? entry.callId === event.toolCallId : entry.tool === event.toolName),
  );
  if (index < 0) return addEntry(state, { ...stepOf(event), ...outcome });

  // What it was given may hold a password that only showed to be one when it was typed.
  const told = event.args && { args: event.args, detail: stepDetail(event.args) };
  const step = { ...(state.entries[index] as ToolEntry), ...told };
  const next = withEntries(state, state.entries.with(index, { ...step, ...outcome }));
  return outcome.status === "done" && !event.error ? noteWritten(next, writtenFile(step.tool, step.args)) : next;
}

function noteRetry(state: TaskState, { error, content, attempt }: RunEvent): TaskState {
  const cause = error ? `${error} —` : "The request failed for an unreported reason;";
  const text = `${cause} retrying in ${content || "a moment"} (attempt ${attempt || 1}).`;
  const last = state.entries.at(-1);
  if (last?.kind === "notice" && last.retry) return replaceLast(state, { ...last, text });
  return addEntry(state, { kind: "notice", text, retry: true });
}

function noteAction(state: TaskState, { action, content = "", screenshot }: RunEvent, at: number): TaskState {
  const older = screenshot ? state.actions.map((old) => ({ ...old, screenshot: undefined })) : state.actions;
  const actions = [...older, { action: action || "action", detail: content, screenshot, at }].slice(-MOST_ACTIONS);
  return offerPanel({ ...state, actions }, action === "browse" ? "browser" : "screen");
}

function noteBackground(state: TaskState, event: RunEvent): TaskState {
  const { taskId = "", agentType, agentDescription = "", content, error } = event;
  const ending = [content || "finished", error && `: ${error}`, agentDescription && ` — ${agentDescription}`];
  const text =
    event.type === "task_started"
      ? `Background ${agentType || "agent"} task ${taskId} started: ${agentDescription}`.trim()
      : `Background task ${taskId} ${ending.join("")}`;
  return addNotice({ ...state, backgroundEvents: state.backgroundEvents + 1 }, text);
}

function measureContext(state: TaskState, event: RunEvent): TaskState {
  const { tokens: used, contextWindow: window, cachedTokens: cached = 0, compactAt = 0, answerRoom = 0 } = event;
  return used && window ? { ...state, context: { used, window, cached, compactAt, answerRoom } } : state;
}

function measureTurn(state: TaskState, event: RunEvent): TaskState {
  const { tokens = 0, rounds = 0, toolCallCount = 0, cachedTokens = 0, durationMs = 0, inputTokens = 0 } = event;
  const lastTurn = { outputTokens: tokens, toolCalls: toolCallCount, rounds, cachedTokens, durationMs, inputTokens };
  return { ...state, lastTurn };
}

export function applyEvent(state: TaskState, event: RunEvent, now: number): TaskState {
  const main = isOfMainAgent(event);
  switch (event.type) {
    case "message_delta":
      return main && event.content ? addText(state, event.content, now) : state;
    case "thinking_delta":
      return main && event.thinking ? addThinking(state, event.thinking, now) : state;
    case "run_finished":
      if (!main) return endThinking(state, now);
      // By another window: a stop in this one has ended the connection.
      return addNotice(endThinking(state, now), event.status === "canceled" ? STOPPED : event.content);
    case "tool_started":
      return startStep(state, event, now);
    case "tool_finished":
      return finishStep(state, event, now);
    case "micro_compacted":
      return addNotice(
        state,
        `Cleared ${event.cleared ?? 0} old tool result(s) to free about ${event.tokens ?? 0} tokens.`,
      );
    case "compaction_started":
      return addNotice(state, "Summarising earlier messages to free up context…");
    case "compacted":
      return addNotice(state, event.error || SUMMARISED);
    case "error":
      return addEntry(endThinking(state, now), { kind: "error", text: event.error || "The run failed." });
    case "task_started":
    case "task_finished":
      return noteBackground(state, event);
    case "task_notification":
      return addNotice(state, TASK_REPORTED);
    case "continuing":
      return addNotice(state, event.content || "Continuing: work is still outstanding.");
    case "retry":
      return noteRetry(state, event);
    case "context_usage":
      return measureContext(state, event);
    case "computer_use":
      return noteAction(state, event, now);
    case "run_usage":
      return main ? measureTurn(state, event) : state;
    default:
      return state;
  }
}
