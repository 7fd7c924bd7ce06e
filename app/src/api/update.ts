// The application's version and its updates.
import { queryOptions } from "@tanstack/react-query";
import { MINUTE_MS, SECOND_MS } from "@/lib/format";
import { cache, polling, refresh } from "./cache";
import { request } from "./request";

export interface UpdateStatus {
  state:
    | "development"
    | "checking"
    | "idle"
    | "up-to-date"
    | "available"
    | "downloading"
    | "ready"
    | "installing"
    | "failed";
  currentVersion?: string;
  latest?: { version: string; notes?: string };
  progress?: { percent: number };
  checkedAt?: string;
  canInstall?: boolean;
  autoInstall?: boolean;
  channel?: string;
  runningTasks?: number;
  restartAt?: string;
  installRequested?: boolean;
  laterUntil?: string;
  error?: string;
  releaseUrl?: string;
  required?: { message?: string; minimumVersion?: string };
}

const ACTION_TIMEOUT_MS = 8 * SECOND_MS;

const isMoving = (status?: UpdateStatus) =>
  status &&
  (["checking", "downloading", "installing"].includes(status.state) || status.restartAt || status.installRequested);

export const updateQuery = (idleMs = MINUTE_MS) =>
  queryOptions({
    queryKey: ["update"],
    queryFn: ({ signal }) =>
      request<UpdateStatus>("/api/v1/update", { signal, failure: ({ status }) => `update: ${status}` }),
    refetchInterval: polling<UpdateStatus>((status) => (isMoving(status) ? SECOND_MS : idleMs)),
    retry: false,
  });

async function act(action: string, body?: unknown) {
  const status = await request<UpdateStatus>(`/api/v1/update/${action}`, {
    method: "POST",
    body,
    timeoutMs: ACTION_TIMEOUT_MS,
  });
  cache.setQueryData(updateQuery().queryKey, status);
}

export const checkForUpdate = () => act("check");
export const installUpdate = (options: { force: boolean }) => act("install", options);
export const postponeUpdate = () => act("later");

export async function setAutoInstall(enabled: boolean) {
  await act("auto", { enabled });
  await refresh("settings");
}

export const versionQuery = queryOptions({
  queryKey: ["version"],
  queryFn: async ({ signal }) => (await request<{ version: string }>("/api/version", { signal })).version,
  staleTime: Infinity,
  gcTime: Infinity,
});
