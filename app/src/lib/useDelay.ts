import { useCallback, useEffect, useState } from "react";

/** The value, once it has stayed the same for that long. */
export function useSettled<T>(value: T, delayMs: number): T {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), delayMs);
    return () => clearTimeout(timer);
  }, [value, delayMs]);
  return settled;
}

/** Whether the component has been there for that long. */
export function useElapsed(delayMs: number): boolean {
  const [elapsed, setElapsed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setElapsed(true), delayMs);
    return () => clearTimeout(timer);
  }, [delayMs]);
  return elapsed;
}

/** Whether that has been so since the component came. A query that has failed, for one, is pending again at each poll. */
export function useEver(now: boolean): boolean {
  const [ever, setEver] = useState(now);
  if (now && !ever) setEver(true);
  return ever || now;
}

/** What is shown for that long and then goes. Showing the same again begins the time anew. */
export function useMoment<T>(forMs: number) {
  const [shown, setShown] = useState<{ value: T }>();
  useEffect(() => {
    if (!shown) return;
    const timer = setTimeout(() => setShown(undefined), forMs);
    return () => clearTimeout(timer);
  }, [shown, forMs]);
  return [shown?.value, useCallback((value: T) => setShown({ value }), [])] as const;
}
