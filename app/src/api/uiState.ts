// The server's copy of the preferences.
import { request } from "./request";
import type { UIStateResponse } from "./wire";

// Long, since the page without them would work in another folder, and in a freer mode, than the person has chosen.
const LOAD_TIMEOUT_MS = 30_000;
// Browsers refuse to keep a request of more than 64 KiB alive.
const KEEPALIVE_LIMIT = 60_000;

export async function loadUiState() {
  const answer = await request<UIStateResponse>("/api/v1/ui-state", {
    timeoutMs: LOAD_TIMEOUT_MS,
  });
  return answer.values;
}

/** Null removes a key. */
export function saveUiState(set: Record<string, string | null>) {
  const keepalive = JSON.stringify({ set }).length < KEEPALIVE_LIMIT;
  return request("/api/v1/ui-state", { method: "PUT", body: { set }, keepalive });
}
