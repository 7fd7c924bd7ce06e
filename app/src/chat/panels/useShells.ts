import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { type Shell, shellsQuery } from "@/api/task/runs";
import { prefs } from "@/lib/prefs";
import { offerPanel } from "../run/state";
import { useRunning, useTask, useTaskState } from "../run/useTask";

const NONE: Shell[] = [];
/** A page that hangs does so sooner. While it does, no timer of this window runs. */
const HANGS_WITHIN_MS = 10_000;

/** The task's long-running commands. The first that serves an address opens their panel. */
export function useShells(): Shell[] {
  const task = useTask();
  const chatId = useTaskState((state) => state.chatId ?? "");
  const { data: shells = NONE } = useQuery({ ...shellsQuery(chatId, useRunning()), enabled: chatId !== "" });
  const serving = shells.some((shell) => shell.urls?.length);
  const offered = useRef(false);

  useEffect(() => {
    if (!serving || offered.current) return;
    offered.current = true;
    const hasHung = prefs.appJustShown.get();
    prefs.appJustShown.set(!hasHung);
    // Else it would hang the window again before anybody could press Stop.
    if (hasHung) return;
    setTimeout(() => prefs.appJustShown.set(false), HANGS_WITHIN_MS);
    task.update((state) => offerPanel(state, "app"));
  }, [task, serving]);

  return shells;
}
