// The list of chats, their pins and their groups.
import { infiniteQueryOptions, queryOptions } from "@tanstack/react-query";
import { SECOND_MS } from "@/lib/format";
import { cache, polling, refetch } from "./cache";
import { type Params, path, remove, request } from "./request";
import type {
  ChatGroupItem,
  ChatGroupRequest,
  ChatListItem,
  ChatListResponse,
  ChatMetaRequest,
  ChatOverviewResponse,
} from "./wire";

export type { ChatGroupItem, ChatListItem, ChatOverviewResponse };

export type ChatFilter = "all" | "working" | "pinned" | "scheduled" | "grouped";

export interface ChatList {
  section: "all" | "pinned" | "group" | "recents";
  group?: string;
  search?: string;
  filter?: ChatFilter;
  limit?: number;
}

const PAGE_SIZE = 30;
const MOST_IDS = 100;
const LIST_FRESH_MS = 5 * SECOND_MS;
const failure = "Could not load the task history";

/** `runningHere` is known a moment before the server's list says so. */
export const overviewQuery = (runningHere: boolean) =>
  queryOptions({
    queryKey: ["chats", "overview"],
    async queryFn({ signal, queryKey }) {
      const overview = await request<ChatOverviewResponse>("/api/v1/chats/overview", { signal, failure });
      const before = cache.getQueryData<ChatOverviewResponse>(queryKey);
      if (before && before.stamp !== overview.stamp) refetch(["chats", "list"]);
      return overview;
    },
    staleTime: SECOND_MS,
    refetchInterval: polling<ChatOverviewResponse>(
      (overview) => (runningHere || overview?.running.length ? 4 : 15) * SECOND_MS,
    ),
    retry: 1,
  });

const fetchChats = (params: Params, signal: AbortSignal) =>
  request<ChatListResponse>("/api/v1/chats", { params, signal, failure });

/** A chat can move from one page to the next while they are fetched. */
function joinPages({ pages }: { pages: ChatListResponse[] }): ChatListItem[] {
  const seen = new Set<string>();
  return pages.flatMap((page) => page.chats).filter(({ id }) => !seen.has(id) && seen.add(id));
}

export const chatListQuery = ({ section, group = "", search = "", filter = "all", limit = PAGE_SIZE }: ChatList) =>
  infiniteQueryOptions({
    queryKey: ["chats", "list", section, group, search.trim(), filter, limit],
    queryFn({ pageParam, signal }) {
      const narrowing = {
        group: group || undefined,
        q: search.trim() || undefined,
        filter: filter === "all" ? undefined : filter,
      };
      return fetchChats({ section, limit, ...narrowing, cursor: pageParam || undefined }, signal);
    },
    initialPageParam: "",
    getNextPageParam: (page) => page.next,
    select: joinPages,
    staleTime: LIST_FRESH_MS,
    retry: 1,
  });

export function chatsByIdQuery(wanted: (string | undefined)[]) {
  const ids = [...new Set(wanted)].filter(Boolean).sort().slice(0, MOST_IDS);
  return queryOptions({
    queryKey: ["chats", "list", "items", ids.join()],
    queryFn: async ({ signal }) =>
      (await fetchChats({ section: "all", ids: ids.join(), limit: ids.length }, signal)).chats,
    enabled: ids.length > 0,
    staleTime: LIST_FRESH_MS,
  });
}

export const deleteChat = (id: string) => remove(path`/api/v1/chat/${id}`, { failure: "Could not delete this task" });

export const changeChat = (id: string, body: ChatMetaRequest) =>
  request(path`/api/v1/chat/${id}/meta`, { method: "PATCH", body, failure: "Could not update this task" });

export const createChatGroup = (name: string) =>
  request<ChatGroupItem>("/api/v1/chat-groups", {
    method: "POST",
    body: { name },
    failure: "Could not create the group",
  });

export const changeChatGroup = (id: string, body: ChatGroupRequest) =>
  request(path`/api/v1/chat-groups/${id}`, { method: "PATCH", body, failure: "Could not change the group" });

export const deleteChatGroup = (id: string) =>
  remove(path`/api/v1/chat-groups/${id}`, { failure: "Could not delete the group" });
