// The cache of what the server knows.
import { type Query, QueryClient, type QueryKey } from "@tanstack/react-query";

const FAILING_INTERVAL_MS = 15_000;

/** A query's refetchInterval: its own, or 15 s while it fails. */
export function polling<Data = unknown>(interval: number | false | ((data: Data | undefined) => number | false)) {
  return ({ state }: { state: { status: string; data: unknown } }) => {
    if (state.status === "error") return FAILING_INTERVAL_MS;
    return typeof interval === "function" ? interval(state.data as Data | undefined) : interval;
  };
}

// The server is on this machine: it answers also when the browser believes that it is offline.
export const cache = new QueryClient({
  defaultOptions: {
    queries: { networkMode: "always", refetchOnReconnect: true, refetchInterval: polling(false) },
    mutations: { networkMode: "always" },
  },
});

/** Has every query whose key begins with one of these names fetched again. */
export async function refresh(...names: string[]) {
  await Promise.all(names.map((name) => refetch([name])));
}

export async function refetch(queryKey: QueryKey) {
  // The cache lets a query's first fetch run on and count, though its answer may be from before the change.
  const early = cache.getQueryCache().findAll({ queryKey, fetchStatus: "fetching", predicate: hasNoData });
  await cache.invalidateQueries({ queryKey });
  await cache.invalidateQueries({ predicate: (query) => early.includes(query) && !hasNoData(query) });
}

const hasNoData = ({ state }: Query) => state.data === undefined;
