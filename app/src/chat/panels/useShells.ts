import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { type Shell, shellsQuery } from "@/api/task/runs";
import { offerPanel } from "../run/state";
import { useRunning, useTask, useTaskState } from "../run/useTask";

const NONE: Shell[] = [];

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
    task.update((state) => offerPanel(state, "app"));
  }, [task, serving]);

  return shells;
}
