import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { openCardsQuery } from "@/api/task/cards";
import { useTask, useTaskState } from "./useTask";

/** Shows what a run without this window asks the person. */
export function useOpenCards(elsewhere: boolean) {
  const task = useTask();
  const chatId = useTaskState((state) => state.chatId) ?? "";
  const { data } = useQuery({ ...openCardsQuery(chatId), enabled: elsewhere });
  const cards = elsewhere ? data : undefined;
  useEffect(() => task.showCards(cards ?? []), [task, cards]);
}
