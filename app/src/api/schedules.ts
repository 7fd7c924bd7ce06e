// Automations: tasks that run at set times, by a webhook, or when files change.
import { queryOptions } from "@tanstack/react-query";
import { SECOND_MS } from "@/lib/format";
import { polling, refresh } from "./cache";
import { path, remove, request } from "./request";
import type { ScheduleCreateRequest, ScheduleList, ScheduleUpdateRequest, ScheduleView } from "./wire";

export type { HooksStatus, ScheduleRun, WebhookView } from "./wire";
export type { ScheduleCreateRequest, ScheduleList, ScheduleUpdateRequest, ScheduleView as Automation };

export const scheduleDefaults = { maxActive: 50, maxRunning: 3 };

export const isDue = ({ paused, nextRun }: ScheduleView, now: number) =>
  !paused && !!nextRun && Date.parse(nextRun) <= now;

const isBusy = (automation: ScheduleView) => automation.running || automation.queued || isDue(automation, Date.now());

export const schedulesQuery = queryOptions({
  queryKey: ["schedules"],
  async queryFn({ signal }): Promise<ScheduleList> {
    const list = await request<ScheduleList>("/api/v1/schedules", { signal, failure: "Could not load the schedules" });
    const schedules = list.schedules.map((automation) => ({ ...automation, runs: automation.runs ?? [] }));
    return { ...scheduleDefaults, ...list, schedules };
  },
  staleTime: 2 * SECOND_MS,
  refetchInterval: polling<ScheduleList>((list) => (list?.schedules.some(isBusy) ? 3 : 15) * SECOND_MS),
  retry: 1,
});

const refreshViews = () => refresh("schedules", "chats");

async function changing<Answer>(change: Promise<Answer>): Promise<Answer> {
  const answer = await change;
  await refreshViews();
  return answer;
}

export const createSchedule = (body: ScheduleCreateRequest) =>
  changing(
    request<ScheduleView>("/api/v1/schedules", { method: "POST", body, failure: "Could not create the schedule" }),
  );

export const updateSchedule = (id: string, body: ScheduleUpdateRequest) =>
  changing(
    request<ScheduleView>(path`/api/v1/schedules/${id}`, {
      method: "PATCH",
      body,
      failure: "Could not update the schedule",
    }),
  );

export const deleteSchedule = (id: string) =>
  changing(remove(path`/api/v1/schedules/${id}`, { failure: "Could not delete the schedule" }));

export const renewWebhookSecret = (id: string) =>
  changing(
    request<ScheduleView>(path`/api/v1/schedules/${id}/webhook-secret`, {
      method: "POST",
      failure: "Could not make a new secret",
    }),
  );

export const runSchedule = (id: string) =>
  request(path`/api/v1/schedules/${id}/run`, { method: "POST", failure: "Could not start the run" }).finally(
    refreshViews,
  );

export const stopSchedule = (id: string) =>
  request(path`/api/v1/schedules/${id}/stop`, { method: "POST", failure: "Could not stop the run" }).finally(
    refreshViews,
  );
