// Protocol servers, their catalogue and the public registry. The folder is a task's, or "" for the person's own view.
import { infiniteQueryOptions, queryOptions } from "@tanstack/react-query";
import { MINUTE_MS } from "@/lib/format";
import { refresh } from "./cache";
import { ApiError, type RequestOptions, request } from "./request";
import type {
  McpImportRequest,
  McpInstallRequest,
  McpInstallResponse,
  McpListResponse,
  McpRegistryResponse,
  McpServerRequest,
  McpStatusResponse,
  McpTestFailed,
  McpTestPassed,
  McpToggleRequest,
} from "./wire";

export type {
  McpCatalogEntry as CatalogEntry,
  McpCategory as Topic,
  McpCredentialField as CredentialField,
  McpInstallRequest as NewServer,
  McpServerStatus as ServerState,
  McpServerView as Server,
  RegistryServerView as RegistryEntry,
} from "./wire";

export interface TestResult {
  ok: boolean;
  unauthorized?: boolean;
  tools: string[];
  error?: string;
  /** The request itself failed. */
  unsent?: boolean;
  ms: number;
}

const route = "/api/v1/mcp/servers";

// Longer than the server's own limits, so that its words arrive.
const CHECK_TIMEOUT_MS = 1.5 * MINUTE_MS;
const SIGN_IN_TIMEOUT_MS = 6 * MINUTE_MS;

export const serversQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["connections", workspace],
    queryFn: ({ signal }) => request<McpListResponse>(route, { params: { workspace }, signal }),
    retry: false,
  });

export const registryQuery = (search: string) =>
  infiniteQueryOptions({
    queryKey: ["registry", search],
    queryFn: ({ pageParam, signal }) =>
      request<McpRegistryResponse>("/api/v1/mcp/registry", {
        params: { search, cursor: pageParam || undefined },
        signal,
      }),
    initialPageParam: "",
    getNextPageParam: (page) => page.nextCursor || undefined,
    // The registry lists an entry once for each of its versions, and these can lie on several pages.
    select: ({ pages }) => [
      ...new Map(pages.flatMap((page) => page.servers).map((entry) => [entry.fullName, entry])).values(),
    ],
    staleTime: 5 * MINUTE_MS,
    retry: false,
  });

export async function checkServers(body: McpServerRequest) {
  const answer = await request<McpStatusResponse>(`${route}/status`, {
    method: "POST",
    body,
    timeoutMs: CHECK_TIMEOUT_MS,
  });
  return answer.servers;
}

/** Never throws: a failure is a result too. */
export async function testServer(body: McpServerRequest): Promise<TestResult> {
  const began = performance.now();
  const took = () => Math.round(performance.now() - began);
  try {
    const passed = await request<McpTestPassed>(`${route}/test`, { method: "POST", body, timeoutMs: CHECK_TIMEOUT_MS });
    return { ...passed, ms: took() };
  } catch (error) {
    const verdict = error instanceof ApiError ? (error.body as McpTestFailed | undefined) : undefined;
    return { ok: false, tools: [], ms: took(), ...(verdict ?? { unsent: true, error: "the check could not be run" }) };
  }
}

async function change<Answer = void>(path: string, options: RequestOptions) {
  const answer = await request<Answer>(route + path, {
    method: "POST",
    failure: () => "That did not work.",
    ...options,
  });
  await refresh("connections");
  return answer;
}

export const addServer = (body: McpInstallRequest) => change<McpInstallResponse>("", { body });
export const removeServer = (workspace: string, name: string) =>
  change("", { method: "DELETE", params: { workspace, name } });
export const toggleServer = (body: McpToggleRequest) => change("/toggle", { body });
export const approveServer = (body: McpServerRequest) => change("/approve", { body });
export const authorizeServer = (body: McpServerRequest) =>
  change("/authorize", { body, timeoutMs: SIGN_IN_TIMEOUT_MS });
export const importServers = (body: McpImportRequest, failure: string) =>
  change("/import", { body, failure: () => failure });
