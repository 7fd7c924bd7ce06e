// What can be done to tasks and groups, from the sidebar and from the finder alike.
import { useNavigate } from "@tanstack/react-router";
import { cache, refresh } from "@/api/cache";
import { changeChat, changeChatGroup, chatListQuery, createChatGroup, deleteChat, deleteChatGroup } from "@/api/chats";
import { errorText } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { createStore } from "@/lib/store";
import { TaskSessions } from "./sessions";

export type SectionName = "pinned" | "groups" | "recents";

/** Why the last action failed. */
export const taskProblem = createStore("");

export const foldSection = (section: SectionName, folded: boolean) =>
  prefs.sidebarCollapsed.update((sections) => ({ ...sections, [section]: folded }));

export const expandGroup = (id: string, expanded: boolean) =>
  prefs.sidebarOpenGroups.update((groups) => ({ ...groups, [id]: expanded || undefined }));

export function revealGroup(id: string) {
  foldSection("groups", false);
  expandGroup(id, true);
}

async function attempt(action: () => Promise<unknown>) {
  taskProblem.set("");
  try {
    await action();
  } catch (error) {
    taskProblem.set(errorText(error));
  }
  await refresh("chats");
}

const pinBefore = (id: string, beforeId: string) => changeChat(id, { pinned: true, pinBefore: beforeId });

export const taskActions = {
  pin: (id: string, pinned: boolean) => {
    if (pinned) foldSection("pinned", false);
    return attempt(() => changeChat(id, { pinned }));
  },
  pinAt: (id: string, beforeId: string) => attempt(() => pinBefore(id, beforeId)),
  pinFirst: (id: string) =>
    attempt(async () => {
      // Asked for, since the list is not there while its section is folded.
      const { pages } = await cache.fetchInfiniteQuery(chatListQuery({ section: "pinned", limit: 1 }));
      const first = pages[0]?.chats[0]?.id ?? "";
      if (first !== id) await pinBefore(id, first);
    }),
  move: (id: string, groupId: string) => {
    if (groupId) revealGroup(groupId);
    return attempt(() => changeChat(id, { groupId }));
  },
  release: (id: string) => attempt(() => changeChat(id, { pinned: false, groupId: "" })),
  remove: (id: string) =>
    attempt(async () => {
      await deleteChat(id);
      TaskSessions.forgetChat(id);
    }),

  createGroup: (name: string, chatId?: string) =>
    attempt(async () => {
      const { id } = await createChatGroup(name);
      if (!chatId) return;
      await changeChat(chatId, { groupId: id });
      revealGroup(id);
    }),
  renameGroup: (id: string, name: string) => attempt(() => changeChatGroup(id, { name })),
  /** Before none is to the end. */
  moveGroup: (id: string, before = "") => attempt(() => changeChatGroup(id, { before })),
  deleteGroup: (id: string) =>
    attempt(async () => {
      await deleteChatGroup(id);
      expandGroup(id, false);
    }),
};

/** Shows that chat in the chat view; without an id, a new task. */
export function useOpenTask() {
  const navigate = useNavigate();
  return (chatId?: string) => {
    taskProblem.set("");
    if (chatId) TaskSessions.openChat(chatId);
    else TaskSessions.newTask();
    navigate({ to: "/agent" });
  };
}
