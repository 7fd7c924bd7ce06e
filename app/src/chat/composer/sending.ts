// What a message does that is sent while the task runs.
import { declinePermission } from "@/api/permissions";
import { handBack } from "@/api/task/runs";
import { userEntry } from "../run/lifecycle";
import { addEntry, runningStep, type TaskState } from "../run/state";
import type { Task } from "../run/task";
import { textArg } from "../wording/names";

export type Listener = "question" | "hand-back" | "permission";

export function listenerOf(state: TaskState): Listener | undefined {
  if (state.question) return "question";
  if (state.pause?.heldBy) return "hand-back";
  return runningStep(state, "request_permission") && "permission";
}

/** When nothing listens, the text stays in the composer. */
export function interject(task: Task, text: string) {
  const state = task.state.get();
  const listener = listenerOf(state);
  if (!listener) return;
  task.type("");
  if (state.question) {
    task.answer(
      state.question.requestId,
      state.question.questions.map((_, index) => ({ selected: index === 0 ? [text] : [], skipped: index > 0 })),
    );
    return;
  }
  task.update((state) => addEntry(state, userEntry({ text, attachments: [] })));
  if (listener === "hand-back") {
    handBack(state.chatId, text);
  } else {
    const permission = textArg(runningStep(state, "request_permission")?.args, "permission");
    declinePermission(state.chatId ?? "", permission, text).catch(() => {}); // its card stays
  }
}
