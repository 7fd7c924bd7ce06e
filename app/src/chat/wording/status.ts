// The line under the transcript that says what a run is doing.
import { elapsed } from "@/lib/format";
import { actionLabel } from "@/screen";
import type { ToolEntry } from "../run/entries";
import { runningStep, type TaskState } from "../run/state";
import { connectionTool } from "./names";

const STALLED_AFTER_ACTION_MS = 45_000;
const STALLED_MS = 180_000;
const MODEL_SLOW_MS = 15_000;
const RECENT_STEPS = 30;

/** Why the run waits for the person; empty when it doesn't. */
export function waitingText(state: TaskState): string {
  const { pause } = state;
  if (pause?.heldBy && pause.resumeAfterIdle > 0) {
    return `You're using ${pause.heldBy} — Palvo carries on after ${pause.resumeAfterIdle}s without you`;
  }
  if (pause) return pause.heldBy ? `Waiting for you — you have ${pause.heldBy}` : "Paused — you have control";
  if (state.approval?.calls.length) return "Waiting for your approval";
  if (state.planReview) return "Waiting for you to review the plan";
  if (state.question) return "Waiting for your answer";
  return runningStep(state, "request_permission") ? "Waiting for you to allow a permission" : "";
}

export interface RunStatus {
  kind: "working" | "waiting" | "stalled";
  text: string;
  details: string[];
}

export function runStatus(state: TaskState, now: number): RunStatus {
  const waiting = waitingText(state);
  if (waiting) return { kind: "waiting", text: waiting, details: [] };

  const startedAt = state.run?.startedAt ?? now;
  const details = [elapsed(now - startedAt)];
  const step = state.todos.findIndex((todo) => todo.status === "in_progress");
  if (step >= 0) details.push(`step ${step + 1} of ${state.todos.length}`);

  const action = state.actions.findLast(({ at }) => at >= startedAt);
  const latestMark = Math.max(action?.at ?? 0, state.activityAt, startedAt);
  const afterAction = action?.at === latestMark;
  const idle = now - latestMark;
  if (idle > (afterAction ? STALLED_AFTER_ACTION_MS : STALLED_MS)) {
    const after = afterAction ? ` after ${actionLabel(action)}` : "";
    return { kind: "stalled", text: `Nothing new for ${elapsed(idle)}${after} — it may be stuck`, details };
  }
  if (idle > MODEL_SLOW_MS && !afterAction && !runningStep(state)) {
    return { kind: "working", text: "Waiting for the model…", details };
  }
  const doing = state.entries.at(-1)?.kind === "tool" ? "Running" : "Working";
  return { kind: "working", text: action ? `${doing} — ${actionLabel(action)}` : `${doing}…`, details };
}

export function toolLabel(tool: string): string {
  const connection = connectionTool(tool);
  return connection ? `${connection.server} · ${connection.tool}` : tool;
}

/** Newest first. */
export function recentActivity(steps: ToolEntry[]) {
  return steps
    .slice(-RECENT_STEPS)
    .reverse()
    .map((step) => ({
      key: step.id,
      status: step.status === "running" || step.status === "done" ? step.status : "failed",
      label: toolLabel(step.tool),
      detail: step.detail,
      at: step.finishedAt ?? step.startedAt,
    }));
}
