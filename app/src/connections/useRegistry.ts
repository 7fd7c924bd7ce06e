import { useInfiniteQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { registryQuery } from "@/api/connections";

const TYPING_MS = 350;

/** Asks once the text has stood still. Until then there are no entries: those of an older text would mislead. */
export function useRegistry(search: string) {
  const [settled, setSettled] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => setSettled(search), TYPING_MS);
    return () => clearTimeout(timer);
  }, [search]);

  const query = useInfiniteQuery({ ...registryQuery(search), enabled: settled === search });
  return {
    entries: query.data ?? [],
    error: query.error,
    searching: query.isPending,
    hasMore: query.hasNextPage,
    loadingMore: query.isFetchingNextPage,
    loadMore: () => query.fetchNextPage(),
  };
}
