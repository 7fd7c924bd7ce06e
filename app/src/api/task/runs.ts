// The routes around a run: its chat, its folder, and what it leaves running in the background.
import { queryOptions } from "@tanstack/react-query";
import { polling } from "../cache";
import { path, request } from "../request";
import type * as Wire from "../wire";
import { type Todo, todosOf } from "./agent";
import { type TaskUsage, usageOf } from "./usage";

export interface StoredChat {
  messages: Wire.StoreMessage[];
  workspace?: string;
  workspaceMissing?: string;
  plan: Todo[];
  usage?: TaskUsage;
}

export type Shell = Wire.ToolsShellInfo;
export type BackgroundTask = Wire.AgentTaskView;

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

/** Forgets that message of the person's, and all that followed it. */
export const truncateChat = (id: string, message: number) => post(path`/api/v1/chat/${id}/truncate`, { message });

export const stopRun = (chatId: string) => tell("/api/v1/agent/stop-run", { chatId });
export const handBack = (chatId = "", message?: string) => tell("/api/v1/agent/hand-back", { chatId, message });
export const keepControl = (chatId = "") => tell("/api/v1/agent/computer-use/keep", { chatId });
export const stopBackgroundTask = (chatId: string, id: string) => tell("/api/v1/agent/tasks/stop", { chatId, id });
export const messageBackgroundTask = (chatId: string, id: string, message: string) =>
  tell("/api/v1/agent/tasks/message", { chatId, id, message });

export const defaultFolderQuery = queryOptions({
  queryKey: ["defaultFolder"],
  queryFn: async ({ signal }) =>
    (await request<Wire.WorkspaceFolderResponse>("/api/v1/agent/workspace", { signal })).workspace,
  staleTime: Number.POSITIVE_INFINITY,
});

export const shellsQuery = (chatId: string, running: boolean) =>
  queryOptions({
    queryKey: ["shells", chatId],
    queryFn: async ({ signal }) =>
      (await request<Wire.ShellsResponse>("/api/v1/agent/shells", { params: { chatId }, signal })).shells,
    refetchInterval: polling(running ? 4000 : 10_000),
  });

export const backgroundTasksQuery = (chatId: string) =>
  queryOptions({
    queryKey: ["backgroundTasks", chatId],
    queryFn: async ({ signal }) =>
      (await request<Wire.AgentTasksResponse>("/api/v1/agent/tasks", { params: { chatId }, signal })).tasks,
    refetchInterval: polling<BackgroundTask[]>((tasks) =>
      tasks?.some((task) => task.status === "running") ? 3000 : 20_000,
    ),
  });

export const slashCommandsQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["commands", workspace],
    queryFn: async ({ signal }) =>
      (await request<Wire.CommandsResponse>("/api/v1/agent/commands", { params: { workspace }, signal })).commands,
  });

/** Those that are switched on. Whoever refreshes "skills" refreshes this too. */
export const slashSkillsQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["skills", "slash", workspace],
    queryFn: async ({ signal }) => {
      const { skills } = await request<Wire.SkillsResponse>("/api/v1/agent/skills", { params: { workspace }, signal });
      return skills.filter((skill) => skill.enabled);
    },
  });
