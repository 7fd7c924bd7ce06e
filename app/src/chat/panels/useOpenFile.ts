import { useCallback } from "react";
import { withShown } from "../run/files";
import { focusFile, type TaskState } from "../run/state";
import { useTask } from "../run/useTask";

const withFile = (state: TaskState, path: string): TaskState =>
  state.files.shown.includes(path) ? state : { ...state, files: withShown(state.files, [path]) };

/** Shows a file of the task in the Files panel. */
export function useOpenFile() {
  const task = useTask();
  return useCallback((path: string) => task.update((state) => focusFile(withFile(state, path), path)), [task]);
}
