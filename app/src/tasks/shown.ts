// Which tasks and groups the sidebar shows, and what it says of them.
import type { ChatGroupItem, ChatListItem } from "@/api/chats";
import { clockTime, cut, MINUTE_MS } from "@/lib/format";

export const FIRST_TASKS = 3;
export const FIRST_GROUPS = 5;

export function firstAndKnown(list: ChatListItem[], known: ChatListItem[]): ChatListItem[] {
  const first = list.slice(0, FIRST_TASKS);
  return [...first, ...known.filter((task) => !first.some(({ id }) => id === task.id))];
}

export const groupsInView = (groups: ChatGroupItem[], known: ChatListItem[]) =>
  groups.filter((group, index) => index < FIRST_GROUPS || known.some(({ groupId }) => groupId === group.id));

export function nextRunLabel(nextRun: string | undefined, now: number): string {
  const time = Date.parse(nextRun ?? "");
  if (Number.isNaN(time)) return "Scheduled";
  if (time - now <= MINUTE_MS) return "Next run in under a minute";
  const minutes = Math.round((time - now) / MINUTE_MS);
  if (minutes < 60) return `Next run in ${minutes} min`;
  const hours = Math.round(minutes / 60);
  if (hours < 12) return `Next run in ${hours} h, at ${clockTime(time)}`;
  const day = new Date(time).toLocaleDateString([], { weekday: "short", month: "short", day: "numeric" });
  return `Next run ${day} at ${clockTime(time)}`;
}

export function deleteQuestion({ title, scheduled }: Pick<ChatListItem, "title" | "scheduled">): string {
  return `Delete “${cut(title, 40)}”? ${scheduled ? "Its schedule is removed too. " : ""}This cannot be undone.`;
}
