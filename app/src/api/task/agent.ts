// The agent's socket. One connection carries one run.
import { socketAddress } from "../request";
import type * as Wire from "../wire";
import { type TaskUsage, usageOf } from "./usage";

export type Args = Record<string, unknown>;
export type RunEvent = Wire.AssistantEvent;
export type ApprovalCall = Wire.ApprovalCallView;
export type Question = Wire.ToolsQuestion;
export type Answer = Required<Wire.ToolsAnswer>;
export type RunServer = Wire.ServerView;
export type Todo = Omit<Wire.StoreChatPlanItem, "status"> & { status: "pending" | "in_progress" | "completed" };
export type Decision = "once" | "session" | "always" | "reject";

export type ClientMessage = Wire.AgentChatClientMsg & {
  type: "start" | "approval" | "answer" | "plan" | "mode" | "cancel";
};

export type ServerMessage =
  | {
      type: "ready";
      /** The number of the person's message in the store. */
      message?: number;
      error?: string;
      mode?: string;
      modes?: string[];
      servers?: RunServer[];
      workspace: string;
      diagnostics: string[];
    }
  | { type: "stored"; message?: number; text: string }
  | { type: "servers"; servers: RunServer[] }
  | { type: "view"; paths: string[]; caption: string; workspace: string }
  | { type: "approval_request"; requestId: string; calls: ApprovalCall[] }
  | { type: "question"; requestId: string; questions: Question[] }
  | { type: "plan"; requestId: string; plan: string }
  | { type: "answered"; requestId: string }
  | { type: "mode"; mode: string }
  | { type: "paused"; paused: boolean; heldBy: string; resumeAfterIdle: number }
  | { type: "todos"; todos: Todo[] }
  | { type: "plan_archived"; todos: Todo[] }
  | { type: "task_usage"; usage?: TaskUsage }
  | { type: "event"; event: RunEvent };

const OPEN_LIMIT_MS = 15_000;

/** Without blank items, and with "pending" for a status that is not known. */
export function todosOf(list: unknown): Todo[] {
  if (!Array.isArray(list)) return [];
  return list
    .filter((item) => typeof item?.content === "string" && item.content.trim())
    .map((item) => ({ ...item, status: ["in_progress", "completed"].includes(item.status) ? item.status : "pending" }));
}

export function narrowed(message: Wire.AgentChatServerMsg): ServerMessage | undefined {
  const { type, requestId = "", workspace = "" } = message;
  switch (type) {
    case "ready":
      return { ...message, type, workspace, diagnostics: message.diagnostics ?? [] };
    case "stored":
      return { type, message: message.message, text: message.text ?? "" };
    case "servers":
      return { type, servers: message.servers ?? [] };
    case "view":
      return { type, paths: message.paths ?? [], caption: message.caption ?? "", workspace };
    case "approval_request":
      return { type, requestId, calls: message.calls ?? [] };
    case "question":
      return { type, requestId, questions: message.questions ?? (message.question ? [message.question] : []) };
    case "plan":
      return { type, requestId, plan: message.plan ?? "" };
    case "answered":
      return { type, requestId };
    case "mode":
      return { type, mode: message.mode ?? "" };
    case "paused": {
      const { paused = false, heldBy = "", resumeAfterIdle = 0 } = message;
      return { type, paused, heldBy, resumeAfterIdle };
    }
    case "todos":
    case "plan_archived":
      return { type, todos: todosOf(message.todos) };
    case "task_usage":
      return { type, usage: usageOf(message.usage) };
    case "event":
      return message.event && { type, event: message.event };
  }
}

export interface AgentListener {
  onOpen(): void;
  onMessage(message: ServerMessage): void;
  /** Also when it never opened; not after close(). */
  onClose(): void;
}

export interface AgentSocket {
  /** Dropped unless the socket is open. */
  send(message: ClientMessage): void;
  close(): void;
}

export function openAgentSocket(listener: AgentListener): AgentSocket {
  const socket = new WebSocket(socketAddress("/api/v1/agent"));
  const timer = setTimeout(lose, OPEN_LIMIT_MS);

  function close() {
    clearTimeout(timer);
    socket.onopen = socket.onmessage = socket.onclose = null;
    socket.close();
  }

  function lose() {
    close();
    listener.onClose();
  }

  socket.onclose = lose;
  socket.onopen = () => {
    clearTimeout(timer);
    listener.onOpen();
  };
  socket.onmessage = ({ data }) => {
    const message = narrowed(JSON.parse(data));
    if (message) listener.onMessage(message);
  };
  return {
    close,
    send(message) {
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
    },
  };
}
