import { createContext, use, useRef } from "react";
import { useStore } from "@/lib/store";
import type { TaskState } from "./state";
import type { Task } from "./task";

export const TaskContext = createContext<Task | undefined>(undefined);

export function useTask(): Task {
  const task = use(TaskContext);
  if (!task) throw new Error("This belongs inside a TaskView.");
  return task;
}

/** Select as little as will do: the state changes with every streamed word. */
export const useTaskState = <Part>(select: (state: TaskState) => Part) => useStore(useTask().state, select);

export const useRunning = () => useTaskState((state) => state.run !== undefined);

/** The whole state, drawn again only when one of these fields changes. */
export function useTaskFields(...names: (keyof TaskState)[]): TaskState {
  const last = useRef<TaskState>(undefined);
  return useTaskState((state) => {
    if (!last.current || names.some((name) => last.current?.[name] !== state[name])) last.current = state;
    return last.current;
  });
}
