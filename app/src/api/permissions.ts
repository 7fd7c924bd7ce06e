// What the system must allow before Palvo can see and use this computer.
import { queryOptions } from "@tanstack/react-query";
import { SECOND_MS } from "@/lib/format";
import { refresh } from "./cache";
import { request } from "./request";
import type * as Wire from "./wire";

export type Permission = Wire.PermissionView;
export type Permissions = Wire.PermissionsResponse;

const route = "/api/v1/permissions";
const timeoutMs = 8 * SECOND_MS;

export const permissionsQuery = (poll: boolean) =>
  queryOptions({
    queryKey: ["permissions"],
    queryFn: async ({ signal }): Promise<Permissions> => ({
      platform: "",
      permissions: [],
      allGranted: true,
      canRelaunch: false,
      ...(await request<Partial<Permissions>>(route, { signal, timeoutMs })),
    }),
    refetchInterval: poll && 2 * SECOND_MS,
    retry: false,
  });

const post = (action: string, body?: unknown) => request(`${route}/${action}`, { method: "POST", body, timeoutMs });

export async function openPermission(id: string) {
  await post("open", { id }).catch(() => {}); // the row goes on saying what is missing
  await refresh("permissions");
}

export const declinePermission = (chatId: string, id: string, message = "") => post("decline", { chatId, id, message });

/** Whether the server accepted. */
export const relaunch = () =>
  post("relaunch").then(
    () => true,
    () => false,
  );
