// Automations: their page, their editor, and what a task shows of them.
import { lazy } from "react";
import { openEditor } from "./editor/opening";

export { ScheduleEditor } from "./editor/ScheduleEditor";
export { automationIdIn, splitRunHeading } from "./origin";

export const scheduleTask = (task: { id: string; title: string }) =>
  openEditor({ chatId: task.id, chatTitle: task.title });

const inTask = () => import("./InTask");

export const ScheduledPage = lazy(() => import("./ScheduledPage"));
export const OriginLine = lazy(async () => ({ default: (await inTask()).OriginLine }));
export const ScheduleChip = lazy(async () => ({ default: (await inTask()).ScheduleChip }));
export const ScheduleCard = lazy(async () => ({ default: (await inTask()).ScheduleCard }));
