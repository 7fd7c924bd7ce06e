// One long-running command of a task: its output, its input and its end.
import { queryOptions } from "@tanstack/react-query";
import { request } from "../request";
import type { ShellRequest, ShellTailResponse } from "../wire";

export const shellTailQuery = (chatId: string, id: string) =>
  queryOptions({
    queryKey: ["shellTail", chatId, id],
    queryFn: ({ signal }) =>
      request<ShellTailResponse>("/api/v1/agent/shells/tail", { params: { chatId, id }, signal }),
    refetchInterval: 1500,
    retry: false,
  });

export const typeIntoShell = (body: ShellRequest) => request("/api/v1/agent/shells/input", { method: "POST", body });
export const stopShell = (body: ShellRequest) => request("/api/v1/agent/shells/kill", { method: "POST", body });
