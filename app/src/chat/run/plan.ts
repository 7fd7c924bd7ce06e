import type { Todo } from "@/api/task/agent";

/** By the text of an item: when it was first seen running, and first seen done after that. */
export type PlanTimes = ReadonlyMap<string, { start: number; end?: number }>;

export const isFinished = (todos: Todo[]) => todos.length > 0 && todos.every((todo) => todo.status === "completed");

export function timed(before: PlanTimes, todos: Todo[], now: number): PlanTimes {
  const times = new Map(todos.length > 0 ? before : []);
  for (const { content, status } of todos) {
    const time = times.get(content);
    if (status === "in_progress" && !time) times.set(content, { start: now });
    if (status === "completed" && time) times.set(content, { end: now, ...time });
  }
  return times;
}

/** The plan once nothing works on it, and what to tell of the items that were cut short. */
export function requeued(plan: Todo[]): { todos: Todo[]; notice?: string } {
  const cutShort = plan.filter((todo) => todo.status === "in_progress" || todo.interrupted);
  const todos = plan.map(
    ({ content, activeForm, status }): Todo => ({
      content,
      activeForm,
      status: status === "completed" ? status : "pending",
    }),
  );
  if (cutShort.length > 1) {
    return { todos, notice: `Plan: ${cutShort.length} steps didn’t finish, so they’re queued again.` };
  }
  const [item] = cutShort;
  return { todos, notice: item && `Plan: “${item.content}” didn’t finish, so it’s queued again.` };
}
