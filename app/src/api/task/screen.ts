// This computer's screen, while a task uses it.
import { SECOND_MS } from "@/lib/format";
import { request } from "../request";
import type * as Wire from "../wire";

export const takeScreen = (chatId = "") =>
  request("/api/v1/agent/computer-use/take", { method: "POST", body: { chatId }, timeoutMs: 8 * SECOND_MS });

export const readScreen = (chatId: string | undefined, signal: AbortSignal) =>
  request<Wire.ViewFrameResponse>("/api/v1/agent/browser-view/frame", {
    params: { chatId: chatId || "new-task", source: "screen" },
    timeoutMs: 5 * SECOND_MS,
    signal,
  });
