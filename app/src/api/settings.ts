import { queryOptions } from "@tanstack/react-query";
import { cache, refresh } from "./cache";
import { request } from "./request";
import type { SettingsResponse, StoreSettings } from "./wire";

const route = "/api/v1/settings";

export const settingsQuery = queryOptions({
  queryKey: ["settings"],
  queryFn: async ({ signal }) =>
    (await request<SettingsResponse>(route, { signal, failure: () => "Failed to fetch settings" })).settings,
  retry: 1,
});

/** The record is written whole, so it is read anew first: an old copy would undo what others have changed. */
export async function saveSettings(
  changes: Partial<StoreSettings>,
  failure = (_: Response) => "Failed to update settings",
) {
  const settings = await cache.fetchQuery(settingsQuery);
  await request(route, { method: "POST", body: { ...settings, ...changes }, failure });
  await refresh("settings");
}
