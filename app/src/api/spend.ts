// What was used: as the account service bills it, and as the engine on this computer counts it.
import { queryOptions } from "@tanstack/react-query";
import { MINUTE_MS, SECOND_MS } from "@/lib/format";
import { polling } from "./cache";
import { request } from "./request";
import type { CloudUsageSummary, OrchestratorStatsResponse } from "./wire";

export type {
  CloudSavingsDay as SavingsDay,
  CloudSavingsReport as Savings,
  CloudUsageModel as ModelSpend,
  CloudUsageSummary as UsageSummary,
  OrchestratorStatsResponse as DeviceStats,
} from "./wire";

export const usageSummaryQuery = queryOptions({
  queryKey: ["cloudUsageModels", "summary"],
  queryFn: ({ signal }) => request<CloudUsageSummary>("/api/v1/usage/summary", { signal }),
  staleTime: MINUTE_MS,
  refetchInterval: polling(5 * MINUTE_MS),
  retry: 1,
});

export const deviceStatsQuery = queryOptions({
  queryKey: ["deviceStats"],
  queryFn: ({ signal }) => request<OrchestratorStatsResponse>("/api/stats", { signal }),
  refetchInterval: 3 * SECOND_MS,
  retry: false,
});
