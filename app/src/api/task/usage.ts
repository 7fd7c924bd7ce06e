// What a task has used, with 0 for each counter that is missing or makes no sense.
import type { StoreChatRunUsage, StoreChatUsage } from "../wire";

const RUN_COUNTERS = ["rounds", "toolCalls", "inputTokens", "cachedTokens", "outputTokens", "durationMs"] as const;
const TASK_COUNTERS = [
  ...(["contextUsed", "contextWindow", "compactAt", "answerRoom", "contextCached", "runs", "rounds"] as const),
  ...(["toolCalls", "inputTokens", "cachedInputTokens", "outputTokens", "durationMs", "compactions"] as const),
];

export type RunUsage = Record<(typeof RUN_COUNTERS)[number], number>;
export type TaskUsage = Record<(typeof TASK_COUNTERS)[number], number> & {
  lastCompactedAt?: string;
  lastRun?: RunUsage;
};

function counters<Name extends string>(names: readonly Name[], record: Partial<Record<NoInfer<Name>, number>>) {
  const count = (value = 0) => (Number.isFinite(value) && value > 0 ? value : 0);
  return Object.fromEntries(names.map((name) => [name, count(record[name])])) as Record<Name, number>;
}

const runUsageOf = (record?: StoreChatRunUsage) => record && counters(RUN_COUNTERS, record);

/** Undefined for a task that has used nothing. */
export function usageOf(record: StoreChatUsage = {}): TaskUsage | undefined {
  const usage = counters(TASK_COUNTERS, record);
  if (!usage.contextWindow && !usage.runs && !usage.rounds && !usage.compactions) return undefined;
  const lastCompactedAt = record.lastCompactedAt?.startsWith("0001-") ? undefined : record.lastCompactedAt || undefined;
  return { ...usage, lastCompactedAt, lastRun: runUsageOf(record.lastRun) };
}
