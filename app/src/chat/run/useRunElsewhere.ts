import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { polling } from "@/api/cache";
import { chatsByIdQuery } from "@/api/chats";
import { followDecision } from "./stored";
import { useRunning, useTask, useTaskState } from "./useTask";

const POLL_MS = 4000;
// For a moment after a run of this window, the list may still be telling of that one.
const OWN_RUN_FADES_MS = 2000;
// The list tells whole seconds: a step of the same second as the last one read does not move its time.
const LISTED_TIME_SETTLES_MS = 2000;

/** Keeps the transcript up with a run that works without this window, and says whether there is one. */
export function useRunElsewhere(active: boolean): boolean {
  const task = useTask();
  const chatId = useTaskState((state) => state.chatId);
  const endedAt = useTaskState((state) => state.endedAt);
  const loading = useTaskState((state) => state.loading);
  const running = useRunning();
  const enabled = active && !running && chatId !== undefined;
  const { data, dataUpdatedAt } = useQuery({ ...chatsByIdQuery([chatId]), enabled, refetchInterval: polling(POLL_MS) });
  const item = enabled && dataUpdatedAt > endedAt + OWN_RUN_FADES_MS ? data?.[0] : undefined;
  const sawRun = useRef(false);
  const reloadedAt = useRef(0);

  // At each answer, also an equal one, as a reload may fail.
  useEffect(() => {
    if (!item || loading) return;
    const listed = { running: item.running, updatedAt: Date.parse(item.updatedAt) };
    sawRun.current ||= listed.running;
    const decision = followDecision(task.state.get(), listed, sawRun.current);
    if (decision === "adopt") task.set({ loadedAt: listed.updatedAt });
    const mayLackSteps = listed.running && reloadedAt.current < listed.updatedAt + LISTED_TIME_SETTLES_MS;
    if (decision !== "reload" && !mayLackSteps) return;
    const now = Date.now();
    task.reload(listed.updatedAt).then((reloaded) => {
      if (reloaded) reloadedAt.current = now;
      if (reloaded && !listed.running) sawRun.current = false;
    });
  }, [task, item, loading, dataUpdatedAt]);

  return item?.running ?? false;
}
