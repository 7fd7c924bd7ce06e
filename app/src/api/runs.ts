// The routes around a run: its chat, its folder, and what it leaves running in the background.
import { queryOptions } from "@tanstack/react-query";
import { type Todo, todosOf } from "./agent";
import { polling } from "./cache";
import { path, request } from "./request";
import { type TaskUsage, usageOf } from "./usage";
import type * as Wire from "./wire";

export interface StoredChat {
  messages: Wire.StoreMessage[];
  workspace?: string;
  workspaceMissing?: string;
  plan: Todo[];
  usage?: TaskUsage;
}

export interface Shell {
  id: string;
  command: string;
  state: string;
  running: boolean;
  urls?: string[];
}

export interface BackgroundTask {
  id: string;
  kind: string;
  name?: string;
  description?: string;
  agentType?: string;
  status: string;
  runningFor?: string;
  toolCalls?: number;
  recent?: string[];
  report?: string;
  error?: string;
}

interface Named {
  name: string;
  description?: string;
  enabled?: boolean;
}

const CREATE_LIMIT_MS = 15_000;

const post = (route: string, body: unknown) => request(route, { method: "POST", body });

/** For requests whose outcome shows by itself: in the run, or in the list that is read next. */
const tell = (route: string, body: unknown) => post(route, body).catch(() => {});

export async function readChat(id: string, signal?: AbortSignal): Promise<StoredChat> {
  const failure = "Couldn't open this task";
  const { chat, plan, usage, ...folders } = await request<Wire.ChatResponse>(path`/api/v1/chat/${id}`, {
    signal,
    failure,
  });
  return { ...folders, messages: chat.messages ?? [], plan: todosOf(plan), usage: usageOf(usage) };
}

export async function createChat(browserSession: string): Promise<string> {
  const options = { method: "POST", body: { browserSession }, timeoutMs: CREATE_LIMIT_MS } as const;
  return (await request<Wire.CreateChatResponse>("/api/v1/create-chat", options)).id;
}

export const truncateChat = (id: string, userTurn: number) => post(path`/api/v1/chat/${id}/truncate`, { userTurn });

export const stopRun = (chatId: string) => tell("/api/v1/agent/stop-run", { chatId });
export const handBack = (chatId = "", message?: string) => tell("/api/v1/agent/hand-back", { chatId, message });
export const keepControl = (chatId = "") => tell("/api/v1/agent/computer-use/keep", { chatId });
export const stopBackgroundTask = (chatId: string, id: string) => tell("/api/v1/agent/tasks/stop", { chatId, id });
export const messageBackgroundTask = (chatId: string, id: string, message: string) =>
  tell("/api/v1/agent/tasks/message", { chatId, id, message });

export const defaultFolderQuery = queryOptions({
  queryKey: ["defaultFolder"],
  queryFn: async ({ signal }) =>
    (await request<{ workspace: string }>("/api/v1/agent/workspace", { signal })).workspace,
  staleTime: Number.POSITIVE_INFINITY,
});

async function list<Item>(name: string, params: Record<string, string>, signal: AbortSignal): Promise<Item[]> {
  const answer = await request<Record<string, Item[] | null>>(`/api/v1/agent/${name}`, { params, signal });
  return answer[name] ?? [];
}

export const shellsQuery = (chatId: string, running: boolean) =>
  queryOptions({
    queryKey: ["shells", chatId],
    queryFn: ({ signal }) => list<Shell>("shells", { chatId }, signal),
    refetchInterval: polling(running ? 4000 : 10_000),
  });

export const backgroundTasksQuery = (chatId: string) =>
  queryOptions({
    queryKey: ["backgroundTasks", chatId],
    queryFn: ({ signal }) => list<BackgroundTask>("tasks", { chatId }, signal),
    refetchInterval: polling<BackgroundTask[]>((tasks) =>
      tasks?.some((task) => task.status === "running") ? 3000 : 20_000,
    ),
  });

/** What can follow a slash in that folder. Whoever refreshes "skills" refreshes this too. */
export const slashQuery = (kind: "skills" | "commands", workspace: string) =>
  queryOptions({
    queryKey: [kind, "slash", workspace],
    queryFn: async ({ signal }) =>
      (await list<Named>(kind, { workspace }, signal)).filter((item) => item.enabled !== false),
  });
