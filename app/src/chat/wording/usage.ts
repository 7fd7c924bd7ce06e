// The sentences of the usage meter.
import type { RunUsage, TaskUsage } from "@/api/task/usage";
import { counted, duration, tokenCount } from "@/lib/format";
import type { ContextUsage } from "../run/state";

const NEARLY_FULL = 0.85;

export const percent = (part: number, whole: number) =>
  whole > 0 ? Math.min(100, Math.round((100 * part) / whole)) : 0;

/** Of the way to the point where older work is summarised. */
export const filledShare = ({ used, compactAt, window }: ContextUsage) => Math.min(1, used / (compactAt || window));
export const isNearlyFull = (context: ContextUsage) => filledShare(context) > NEARLY_FULL;

const joined = (...parts: (string | false)[]) => parts.filter(Boolean).join(" · ");

export const contextTitle = ({ used, window }: ContextUsage) =>
  `Context: ${tokenCount(used)} of ${tokenCount(window)} tokens used (${percent(used, window)}%)`;

function outlook(context: ContextUsage): string {
  const { used, compactAt } = context;
  if (!compactAt) return isNearlyFull(context) ? "Older turns will be summarised soon" : "";
  if (used >= compactAt) return `Older work is summarised before the next step (at ${tokenCount(compactAt)})`;
  return `${tokenCount(compactAt - used)} to go before older work is summarised (at ${tokenCount(compactAt)})`;
}

export function contextLines(context: ContextUsage): string[] {
  const { used, window, answerRoom, cached } = context;
  return [
    `${tokenCount(used)} of ${tokenCount(window)} tokens · ${percent(used, window)}% used`,
    outlook(context),
    joined(
      answerRoom > 0 && `${tokenCount(answerRoom)} kept for the answer`,
      cached > 0 && `${tokenCount(cached)} of the prompt from cache (${percent(cached, used)}%)`,
    ),
  ].filter(Boolean);
}

function summaries({ compactions, lastCompactedAt }: TaskUsage): string {
  if (compactions === 0) return "Not summarised yet: the whole conversation is in context";
  const last =
    lastCompactedAt && new Date(lastCompactedAt).toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
  return `Summarised ${compactions === 1 ? "once" : `${compactions} times`}${last ? `, last ${last}` : ""}`;
}

export function taskLines(usage: TaskUsage): string[] {
  const { runs, rounds, toolCalls, durationMs, inputTokens, cachedInputTokens: cached, outputTokens } = usage;
  const fromCache = cached > 0 ? ` (${tokenCount(cached)} from cache, ${percent(cached, inputTokens)}%)` : "";
  return [
    joined(counted(runs, "run"), counted(rounds, "model round"), counted(toolCalls, "tool call"), duration(durationMs)),
    `Read ${tokenCount(inputTokens)} tokens${fromCache} · wrote ${tokenCount(outputTokens)}`,
    summaries(usage),
  ];
}

export function lastTurnLine({
  rounds,
  toolCalls,
  durationMs,
  inputTokens,
  outputTokens,
  cachedTokens,
}: RunUsage): string {
  return joined(
    `Last turn: ${counted(rounds, "model round")}`,
    counted(toolCalls, "tool call"),
    duration(durationMs),
    inputTokens > 0 && `read ${tokenCount(inputTokens)}`,
    `wrote ${tokenCount(outputTokens)} tokens`,
    cachedTokens > 0 && `${tokenCount(cachedTokens)} from cache`,
  );
}
