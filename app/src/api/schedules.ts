import { queryOptions } from "@tanstack/react-query";
import { SECOND_MS } from "@/lib/format";
import { polling } from "./cache";
import { request } from "./request";
import type { ScheduleList, ScheduleView } from "./wire";

const isBusy = ({ running, queued, paused, nextRun }: ScheduleView) =>
  running || queued || (!paused && !!nextRun && Date.parse(nextRun) <= Date.now());

export const schedulesQuery = queryOptions({
  queryKey: ["schedules"],
  async queryFn({ signal }) {
    const answer = await request<ScheduleList>("/api/v1/schedules", {
      signal,
      failure: "Could not load the schedules",
    });
    return answer.schedules;
  },
  staleTime: 2 * SECOND_MS,
  refetchInterval: polling<ScheduleView[]>((schedules) => (schedules?.some(isBusy) ? 3 : 15) * SECOND_MS),
});
