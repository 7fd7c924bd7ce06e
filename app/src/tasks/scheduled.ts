// Which results of scheduled runs the person has not looked at yet.
import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { refresh } from "@/api/cache";
import { schedulesQuery } from "@/api/schedules";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";

export const markScheduledSeen = (time = Date.now()) =>
  prefs.scheduledSeenAt.update((seen) => Math.max(seen ?? 0, time));

/** At the very first look, nothing counts as new. */
export function useScheduledSeenAt(): number {
  const seenAt = useStore(prefs.scheduledSeenAt);
  useEffect(() => {
    if (!seenAt) markScheduledSeen();
  }, [seenAt]);
  return seenAt ?? Date.now();
}

/** For the sidebar's link. Also keeps the lists of tasks in step with the runs. */
export function useScheduledNews() {
  const schedules = useQuery(schedulesQuery).data?.schedules;
  const seenAt = useScheduledSeenAt();
  const ends =
    schedules?.flatMap(({ runs }) => runs ?? []).map(({ finishedAt }) => Date.parse(finishedAt ?? "") || 0) ?? [];
  const running = schedules?.filter(({ running }) => running).map(({ id }) => id) ?? [];

  const stamp = schedules && [Math.max(0, ...ends), ...running].join();
  const lastStamp = useRef(stamp);
  useEffect(() => {
    if (lastStamp.current && lastStamp.current !== stamp) refresh("chats");
    lastStamp.current = stamp;
  }, [stamp]);

  return { working: running.length > 0, unseen: ends.filter((end) => end > seenAt).length };
}
