// The person's tasks: the sidebar's lists, the finder, and the chat views that are open.
export { useOpenTask } from "./actions";
export { openFinder, TaskFinder } from "./Finder";
export { markScheduledSeen, useScheduledNews, useScheduledSeenAt } from "./scheduled";
export { type Session, TaskSessions, useSessions } from "./sessions";
export { TaskLists } from "./TaskLists";
