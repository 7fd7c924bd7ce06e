// What is said of a model. Prices come as micro-dollars for a million tokens.
import type { BoardDetail, BoardEntry } from "@/api/models";
import type { Tone } from "@/kit";
import { capitalised } from "@/lib/format";

export const UNKNOWN = "—";

const MICRODOLLARS = 1_000_000;

// The board is passed through as it comes, with null for what was not measured.
type Measured = number | null | undefined;

export function priceText(price: Measured): string {
  if (typeof price !== "number") return UNKNOWN;
  const amount = price / MICRODOLLARS;
  if (amount < 0.01) return `$${Number(amount.toFixed(4))}`;
  return `$${Number.isInteger(amount) ? amount : amount.toFixed(2)}`;
}

export function priceRangeText(lowest: Measured, highest: Measured): string {
  const known = [lowest, highest].filter((price) => typeof price === "number");
  const texts = new Set(known.map((price) => `$${(price / MICRODOLLARS).toFixed(2)}`));
  return texts.size > 0 ? `${[...texts].join("–")} /M` : UNKNOWN;
}

export function contextText(tokens: Measured, unit = ""): string {
  if (!tokens) return UNKNOWN;
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1)}M${unit}`;
  return (tokens >= 1000 ? `${Math.round(tokens / 1000)}K` : tokens) + unit;
}

export const firstTokenText = (ms: Measured) => (ms ? `~${(ms / 1000).toFixed(1)}s` : UNKNOWN);

export const uptimeText = (percent: Measured, decimals: number) =>
  typeof percent === "number" ? `${percent.toFixed(decimals)}%` : UNKNOWN;

export function stateOf(entry?: BoardEntry, unknown = "Status unknown"): { tone: Tone; label: string } {
  if (entry?.state === "up") return { tone: "accent", label: "Operational" };
  return entry?.state === "down" ? { tone: "danger", label: "Down" } : { tone: "neutral", label: unknown };
}

/** The id in a name that an address gave. */
export const slugOf = (name: string) => name.replace(/:cloud$/, "").replace(/:$/, "");

const TAGS = { tools: "Function calling", vision: "Vision", video: "Video", thinking: "Reasoning" };

export function tagsOf(capabilities: string[], modality?: string): string[] {
  const able = Object.entries(TAGS).flatMap(([name, tag]) => (capabilities.includes(name) ? [tag] : []));
  return [...new Set(modality ? [capitalised(modality), ...able] : able)];
}

export function performanceNote({ ttft_p50_ms, tps_avg, perf_window, sample_requests }: BoardDetail): string {
  if (!ttft_p50_ms && !tps_avg) return "No qualifying traffic in the measurement window.";
  const sentences = [
    "Real customer traffic.",
    perf_window && `Last ${perf_window}.`,
    sample_requests && `Based on ${sample_requests.toLocaleString()} requests.`,
  ];
  return sentences.filter(Boolean).join(" ");
}

export type UptimeDay = NonNullable<BoardDetail["days"]>[number];

export function dayTone({ uptime_pct: up }: UptimeDay): Tone {
  if (typeof up !== "number") return "neutral";
  if (up >= 99.9) return "accent";
  return up >= 95 ? "attention" : "danger";
}

export function dayTitle({ day, uptime_pct: up, downtime_s: down, incident_count: incidents }: UptimeDay): string {
  if (typeof up !== "number") return `${day}: no data`;
  const parts = [
    `${day}: ${uptimeText(up, 2)} up`,
    down && (down >= 3600 ? `${(down / 3600).toFixed(1)}h down` : `${Math.max(1, Math.round(down / 60))}m down`),
    incidents && `${incidents} incident(s)`,
  ];
  return parts.filter(Boolean).join(", ");
}
