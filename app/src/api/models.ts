// The cloud's models: those that the engine offers, and the maker's board of how they fare.
import { queryOptions } from "@tanstack/react-query";
import { MINUTE_MS, SECOND_MS } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { cache, polling } from "./cache";
import { hasStatus, path, request } from "./request";
import type { SdkServerlessStatusResponse } from "./wire";

export type ModelPool = Required<
  Pick<
    SdkServerlessStatusResponse,
    "available" | "reason" | "unlisted" | "cloud" | "stale" | "default_model" | "models" | "model_details"
  >
>;

const failed = (what: string) => (response: Response) => `Failed to fetch ${what}: ${response.statusText}`;

async function fetchPool(fresh?: 1): Promise<ModelPool> {
  const pool = await request<Partial<ModelPool>>("/api/experimental/serverless-status", {
    params: {
      fresh,
      model: prefs.namedModel.get() || undefined,
      cloud: prefs.cloudOfNamedModel.get() || undefined,
    },
    failure: failed("serverless status"),
  });
  return {
    available: pool.available ?? false,
    reason: pool.reason ?? "",
    unlisted: pool.unlisted ?? false,
    cloud: pool.cloud ?? "",
    stale: pool.stale ?? false,
    default_model: pool.default_model ?? "",
    models: pool.models ?? [],
    model_details: pool.model_details ?? [],
  };
}

const isGood = ({ error, data }: { error: unknown; data?: ModelPool }) => !error && data?.available && !data.stale;

export const modelPoolQuery = queryOptions({
  queryKey: ["serverlessStatus"],
  queryFn: () => fetchPool(),
  staleTime: ({ state }) => (isGood(state) ? 30 * SECOND_MS : 0),
  refetchInterval: ({ state }) => (isGood(state) ? MINUTE_MS : 5 * SECOND_MS),
  refetchOnWindowFocus: "always",
  retry: false,
});

/** Has the engine ask the cloud now, whatever it remembers. */
export async function probeModelPool() {
  cache.setQueryData(modelPoolQuery.queryKey, await fetchPool(1));
}

/** For a cloud that runs what is named, listed or not. */
export async function nameModel(name: string) {
  prefs.namedModel.set(name);
  prefs.cloudOfNamedModel.set(cache.getQueryData(modelPoolQuery.queryKey)?.cloud ?? "");
  await probeModelPool();
}

export interface BoardEntry {
  slug: string;
  display_name?: string;
  state?: string;
  context_max?: number;
  price_in_min?: number;
  price_in_max?: number;
  price_out_min?: number;
  price_out_max?: number;
  ttft_p50_ms?: number;
  tps_avg?: number;
  uptime_24h?: number;
  uptime_30d?: number;
  uptime_90d?: number;
}

export interface BoardDetail extends BoardEntry {
  modality?: string;
  card_md?: string;
  perf_window?: string;
  sample_requests?: number;
  days?: { day: string; uptime_pct?: number; downtime_s?: number; incident_count?: number }[];
}

const boardRoute = "/api/v1/status/serverless";

export const statusBoardQuery = queryOptions({
  queryKey: ["serverlessStatusBoard"],
  queryFn: async ({ signal }) =>
    (await request<{ models?: BoardEntry[] }>(boardRoute, { signal, failure: failed("status board") })).models ?? [],
  staleTime: MINUTE_MS,
  refetchInterval: polling(5 * MINUTE_MS),
});

export const modelStatusQuery = (slug: string) =>
  queryOptions({
    queryKey: ["serverlessModelStatus", slug],
    queryFn: ({ signal }) =>
      request<BoardDetail>(boardRoute + path`/${slug}`, { signal, failure: failed("model status") }),
    staleTime: MINUTE_MS,
    retry: 1,
  });

interface ModelCard {
  card_md?: string;
  description?: string;
}

/** Null where the catalogue gives no entry. */
export const modelCardQuery = (slug: string) =>
  queryOptions({
    queryKey: ["serverlessCatalogDetail", slug],
    async queryFn({ signal }) {
      try {
        return (await request<ModelCard | undefined>(path`/api/v1/serverless/models/${slug}`, { signal })) ?? null;
      } catch (error) {
        if (signal.aborted || hasStatus(error, 0)) throw error;
        return null;
      }
    },
    staleTime: 5 * MINUTE_MS,
    retry: false,
  });
