// Which tasks and groups the sidebar shows, and what it says of them.
import type { ChatGroupItem, ChatListItem } from "@/api/chats";
import type { Automation } from "@/api/schedules";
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

type Named = Pick<Automation, "name" | "prompt">;

/** `automations`: those whose runs land in it, and that go with it. None: they could not be loaded. */
export function deleteQuestion(title: string, automations: Named[] | undefined): string {
  const ask = (what: string) => `Delete “${cut(title, 40)}”? ${what}This cannot be undone.`;
  if (!automations) return ask("Any schedules that it has are removed too. ");
  const names = automations.map(({ name, prompt }) => `“${cut(name || (prompt.trim().split("\n")[0] ?? ""), 40)}”`);
  const list = new Intl.ListFormat("en").format(names);
  const schedules =
    names.length > 1 ? `Its schedules ${list} are removed too. ` : `Its schedule ${list} is removed too. `;
  return ask(names.length > 0 ? schedules : "");
}
