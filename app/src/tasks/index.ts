// The person's tasks: the sidebar's lists, the finder, and the chat views that are open.
export { useOpenTask } from "./actions";
export { openFinder, TaskFinder } from "./Finder";
export { useOverview } from "./lists";
export { markScheduledSeen, useScheduledNews, useScheduledSeenAt } from "./scheduled";
export { type Session, TaskSessions, useActiveChatId, useSessions } from "./sessions";
export { nextRunLabel } from "./shown";
export { TaskLists } from "./TaskLists";
