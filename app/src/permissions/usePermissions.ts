import { useQuery } from "@tanstack/react-query";
import { type Permission, permissionsQuery } from "@/api/permissions";
import { inWords } from "@/lib/format";

/** `state` is the last that was read, also while reading fails. */
export function usePermissions({ poll = true } = {}) {
  const { data: state, errorUpdatedAt, dataUpdatedAt, refetch } = useQuery(permissionsQuery(poll));
  const missing = state?.permissions.filter(({ status }) => status !== "granted") ?? [];
  return { state, missing, failed: errorUpdatedAt > dataUpdatedAt, refresh: refetch };
}

export const permissionNames = (permissions: Permission[]) => inWords(permissions.map(({ name }) => name));
