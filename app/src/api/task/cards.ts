// What a run asks, for a page that doesn't hold its socket: it was reloaded, or is on another device.
import { queryOptions } from "@tanstack/react-query";
import { polling } from "../cache";
import { request } from "../request";
import type * as Wire from "../wire";
import { type ClientMessage, narrowed } from "./agent";

const POLL_MS = 2000;

export const openCardsQuery = (chatId: string) =>
  queryOptions({
    queryKey: ["openCards", chatId],
    queryFn: async ({ signal }) => {
      const params = { chatId };
      const { cards } = await request<Wire.OpenCardsResponse>("/api/v1/agent/cards", { params, signal });
      return cards.flatMap((card) => narrowed(card) ?? []);
    },
    refetchInterval: polling(POLL_MS),
  });

/** When it was answered elsewhere first, the next look at the cards says so. */
export const answerCard = (answer: ClientMessage) =>
  request("/api/v1/agent/cards", { method: "POST", body: answer }).catch(() => {});
