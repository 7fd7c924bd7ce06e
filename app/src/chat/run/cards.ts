// The cards of a run that works without this window.
import type { ServerMessage } from "@/api/task/agent";
import { runningStepOf } from "./events";
import type { TaskState } from "./state";

/** Those that show already stay the same objects: something may be typed into them. */
export function withCards(before: TaskState, cards: ServerMessage[], now: number): TaskState {
  const state = { ...before, approval: undefined, question: undefined, planReview: undefined, waitingStep: undefined };
  const open: Pick<TaskState, "approval" | "question" | "planReview" | "waitingStep"> = {};
  for (const card of cards) {
    if (card.type === "approval_request") open.approval = same(before.approval, card);
    if (card.type === "question") open.question = same(before.question, card);
    if (card.type === "plan") open.planReview = same(before.planReview, card);
    if (card.type === "event") {
      const step = before.waitingStep;
      const shown = step && step.callId === card.event.toolCallId;
      open.waitingStep = shown ? step : { ...runningStepOf(card.event, now), id: 0 };
    }
  }
  return { ...state, ...open };
}

const same = <Card extends { requestId: string }>(old: Card | undefined, card: Card) =>
  old?.requestId === card.requestId ? old : card;
