// The lists as the sidebar and the finder read them.
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { chatsByIdQuery, overviewQuery } from "@/api/chats";
import { useStore } from "@/lib/store";
import { anyRunning, TaskSessions, useActiveChatId } from "./sessions";

const NEAR_PX = 160;

export const useOverview = () => useQuery(overviewQuery(useStore(TaskSessions, anyRunning)));

/** Tells of a running task whether it asks the person something. */
export function useWaits() {
  const waiting = useOverview().data?.waiting ?? [];
  return ({ id, running }: { id: string; running: boolean }) => running && waiting.includes(id);
}

/** The active task and the running ones, which are shown even where a list is cut short. */
export function useKnownTasks() {
  const activeId = useActiveChatId();
  const ids = [activeId, ...(useOverview().data?.running ?? [])];
  const { data = [] } = useQuery({ ...chatsByIdQuery(ids), placeholderData: keepPreviousData });
  const known = data.filter(({ id }) => ids.includes(id));
  return { known, activeId, active: known.find(({ id }) => id === activeId) };
}

interface Paged {
  hasNextPage: boolean;
  isFetching: boolean;
  isError: boolean;
  fetchNextPage(): unknown;
}

/** The end of a paged list: fetches more when it comes near the visible part of the [data-scrolls] around it. */
export function MoreTasks({ list: { hasNextPage, isFetching, isError, fetchNextPage } }: { list: Paged }) {
  const end = useRef<HTMLParagraphElement>(null);
  const waiting = hasNextPage && !isFetching && !isError;

  useEffect(() => {
    if (!waiting || !end.current) return;
    const near = { root: end.current.closest("[data-scrolls]"), rootMargin: `${NEAR_PX}px` };
    const watcher = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && fetchNextPage(), near);
    watcher.observe(end.current);
    return () => watcher.disconnect();
  }, [waiting, fetchNextPage]);

  if (!hasNextPage || isError) return null;
  return (
    <p ref={end} className="px-2.5 py-1.5 text-xs text-faint">
      Loading more…
    </p>
  );
}
