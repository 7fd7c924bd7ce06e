import { useCallback } from "react";
import { focusFile } from "../run/state";
import { useTask } from "../run/useTask";
import { PANELS } from "./panels";

/** Shows a file of the task, if there is a panel for that. */
export function useOpenFile() {
  const task = useTask();
  const open = useCallback((path: string) => task.update((state) => focusFile(state, path)), [task]);
  return PANELS.files && open;
}
