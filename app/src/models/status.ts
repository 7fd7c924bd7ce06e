import { useQuery } from "@tanstack/react-query";
import { useEffect, useMemo, useRef } from "react";
import { useUser } from "@/account";
import { modelPoolQuery, probeModelPool } from "@/api/models";
import { modelRows } from "./rows";

/** The models that the cloud offers now. What was known stays while the engine does not answer. */
export function useModelStatus() {
  const { data: pool, isError, isPending, isFetched, refetch } = useQuery(modelPoolQuery);
  const rows = useMemo(() => modelRows(pool), [pool]);
  return {
    available: pool?.available ?? false,
    reason: pool?.reason ?? "",
    unlisted: pool?.unlisted ?? false,
    stale: pool?.stale ?? false,
    defaultModel: pool?.default_model ?? "",
    rows,
    // A query that has failed is pending again at each poll.
    isLoading: isPending && !isFetched,
    isError,
    refetch,
  };
}

export type Readiness = "signed-out" | "checking" | "ready" | "unreachable";

/** Whether Palvo can work. */
export function useReadiness() {
  const account = useUser();
  const { available, isLoading, refetch } = useModelStatus();
  const { user } = account;

  const userBefore = useRef(user);
  useEffect(() => {
    if (user && userBefore.current === null) refetch();
    userBefore.current = user;
  }, [user, refetch]);

  function state(): Readiness {
    if (user === null) return "signed-out";
    if (available) return "ready";
    if (!user && account.isError) return "unreachable";
    return !user || isLoading ? "checking" : "unreachable";
  }

  async function retry() {
    await Promise.allSettled([probeModelPool(), account.isError && account.refetch()]);
  }

  return { state: state(), retry };
}
