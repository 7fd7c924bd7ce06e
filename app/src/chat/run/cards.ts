// The cards of a run that works without this window.
import type { ServerMessage } from "@/api/task/agent";
import { runningStepOf } from "./events";
import type { TaskState } from "./state";

/** Those that show already stay the same objects: something may be typed into them. */
export function withCards(state: TaskState, cards: ServerMessage[], now: number): TaskState {
  const next = { ...state, approval: undefined, question: undefined, planReview: undefined, waitingStep: undefined };
  return cards.reduce<TaskState>((next, card) => {
    switch (card.type) {
      case "approval_request":
        return { ...next, approval: same(state.approval, card) };
      case "question":
        return { ...next, question: same(state.question, card) };
      case "plan":
        return { ...next, planReview: same(state.planReview, card) };
      case "event": {
        const step = state.waitingStep;
        const shown = step && step.callId === card.event.toolCallId;
        return { ...next, waitingStep: shown ? step : { ...runningStepOf(card.event, now), id: 0 } };
      }
      default:
        return next;
    }
  }, next);
}

const same = <Card extends { requestId: string }>(old: Card | undefined, card: Card) =>
  old?.requestId === card.requestId ? old : card;
