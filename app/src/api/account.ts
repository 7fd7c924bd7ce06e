// Who is signed in, their workspaces and their money.
import { queryOptions } from "@tanstack/react-query";
import { addresses } from "@/lib/addresses";
import { HOUR_MS, MINUTE_MS } from "@/lib/format";
import { cache, polling, refresh } from "./cache";
import { hasStatus, request } from "./request";
import { saveSettings } from "./settings";
import type {
  CreatedWorkspace,
  SdkUserResponse,
  TelemetryComplianceState,
  WalletResponse,
  WorkspacesResponse,
} from "./wire";

export type User = SdkUserResponse;

const failed = (step: string) => (response: Response) => `Failed to ${step}: ${response.statusText}`;

const askWhoAmI = (signal?: AbortSignal) =>
  request<User>("/api/me", { method: "POST", signal, failure: ({ status }) => `Failed to fetch user: ${status}` });

/** Null while nobody is signed in. */
export const userQuery = queryOptions({
  queryKey: ["user"],
  async queryFn(): Promise<User | null> {
    try {
      const user = await askWhoAmI();
      if (![user.id, user.email, user.name].some((text) => text?.trim())) return null;
      const relative = user.avatarurl && !user.avatarurl.startsWith("http");
      return relative ? { ...user, avatarurl: addresses.website + user.avatarurl } : user;
    } catch (error) {
      if (hasStatus(error, 401, 403)) return null;
      throw error;
    }
  },
  staleTime: 5 * MINUTE_MS,
  gcTime: 10 * MINUTE_MS,
  retry: 2,
  retryDelay: (attempt) => Math.min(300 * (attempt + 1), 1000),
});

/** Where the person's browser links this device to an account. Throws the server's refusal, if it was another. */
export async function fetchSignInAddress(): Promise<URL> {
  try {
    await askWhoAmI();
  } catch (error) {
    if (!hasStatus(error, 401)) throw error;
    const address = (error.body as { signin_url?: string } | undefined)?.signin_url;
    if (address) return new URL(address);
  }
  throw new Error("No sign-in URL was returned");
}

export async function signOut() {
  await request("/api/signout", {
    method: "POST",
    failure: ({ status }) => `Couldn't log out (${status}). Try again.`,
  });
  await cache.cancelQueries();
  cache.setQueryData(userQuery.queryKey, null);
  // Reset, not removed: what stays on the screen, the update gate for one, would go on watching a dead query.
  cache.resetQueries({ predicate: ({ queryKey }) => queryKey[0] !== "user" });
}

/** The organisation's policy on usage reports. */
export const complianceQuery = queryOptions({
  queryKey: ["compliance"],
  queryFn: ({ signal }) =>
    request<TelemetryComplianceState>("/api/compliance", {
      signal,
      failure: ({ status }) => `compliance check failed: ${status}`,
    }),
  staleTime: MINUTE_MS,
  refetchInterval: polling(MINUTE_MS),
  retry: 2,
});

export const walletQuery = queryOptions({
  queryKey: ["wallet"],
  queryFn: ({ signal }) => request<WalletResponse>("/api/v1/wallet", { signal, failure: failed("fetch wallet") }),
  staleTime: MINUTE_MS,
  retry: 1,
});

/** As the account service describes it; our server passes it through. */
export interface Workspace {
  id: string;
  name: string;
  is_default?: boolean;
  is_personal?: boolean;
  member_count?: number;
  role?: string;
}

export type Workspaces = Omit<WorkspacesResponse, "workspaces"> & { workspaces: Workspace[] };

export const workspacesQuery = queryOptions({
  queryKey: ["workspaces"],
  async queryFn({ signal }): Promise<Workspaces> {
    const params = { page: 1, per_page: 100 };
    const answer = await request<Partial<Workspaces>>("/api/v1/workspaces", {
      params,
      signal,
      failure: failed("fetch workspaces"),
    });
    const none = { signed_in: false, workspaces: [], total: 0, selected_workspace_id: "", selected_workspace_name: "" };
    return { ...none, ...params, ...answer };
  },
  staleTime: MINUTE_MS,
  refetchInterval: polling(HOUR_MS),
  retry: 1,
});

async function refreshAfterWorkspaceChange() {
  // Reset, so that the plan of the last workspace is never shown beside the name of the new one.
  cache.resetQueries({ queryKey: billingQuery.queryKey });
  await refresh("workspaces", "wallet", "cloudUsageModels", "user", "models");
}

/** An empty id selects the default workspace. */
export async function selectWorkspace({ id, name }: Pick<Workspace, "id" | "name">) {
  await saveSettings({ CloudWorkspaceID: id, CloudWorkspaceName: name }, failed("select workspace"));
  await refreshAfterWorkspaceChange();
}

/** The server also selects it. */
export async function createWorkspace(name: string) {
  const created = await request<CreatedWorkspace>("/api/v1/workspaces", {
    method: "POST",
    body: { name },
    failure: () => "Could not create the workspace.",
  });
  await refreshAfterWorkspaceChange();
  return created;
}

/** As the account service describes it. */
export interface Billing {
  signed_in: boolean;
  currency?: string;
  account?: {
    mode?: "prepaid" | "postpaid";
    tier_name?: string;
    monthly_spend_cap_cents?: number;
    outstanding_cents?: number;
    credit_limit_cents?: number;
    suspended?: boolean;
  };
  spend?: { month_cents?: number };
  wallet?: {
    balance_cents?: number;
    accrued_usage_cents?: number;
    active_holds_cents?: number;
    effective_balance_cents?: number;
    balance_dollars?: string;
    auto_topup_enabled?: boolean;
    auto_topup_threshold_cents?: number;
    auto_topup_amount_cents?: number;
    low_balance_bar_cents?: number;
    has_payment_method?: boolean;
  };
}

export const billingQuery = queryOptions({
  queryKey: ["cloudBilling"],
  queryFn: async ({ signal }): Promise<Billing> => ({
    signed_in: false,
    ...(await request<Partial<Billing>>("/api/v1/billing", { signal, failure: failed("fetch billing") })),
  }),
  staleTime: MINUTE_MS,
  refetchInterval: polling(5 * MINUTE_MS),
  retry: 1,
});
