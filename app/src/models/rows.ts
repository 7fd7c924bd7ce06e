// The models that can be chosen, and the ways to filter and order them.
import type { BoardEntry, ModelPool } from "@/api/models";
import { capitalised, hasEveryWord } from "@/lib/format";

export interface ModelRow {
  /** As the engine knows it: "maker/name:cloud". */
  model: string;
  id: string;
  capabilities: string[];
  /** "none", "optional" or "always". */
  reasoningMode: string;
  efforts: string[];
  contextLength?: number;
  status?: BoardEntry;
}

export const modelId = (model: string) => model.replace(/:cloud$/, "");

export function modelRows(pool: ModelPool | undefined): ModelRow[] {
  if (!pool?.available) return [];
  const details = new Map(pool.model_details.map((detail) => [modelId(detail.name ?? ""), detail]));
  return [...new Set(pool.models.map(modelId))].filter(Boolean).map((id) => {
    const detail = details.get(id);
    const reasoningMode = detail?.reasoning_mode || "none";
    const capabilities = new Set(detail?.capabilities);
    if (reasoningMode !== "none") capabilities.add("thinking");
    return {
      model: `${id}:cloud`,
      id,
      capabilities: [...capabilities],
      reasoningMode,
      efforts: detail?.available_efforts ?? [],
      contextLength: detail?.context_length,
    };
  });
}

const makers = new Map(
  Object.entries({
    anthropic: "Anthropic",
    openai: "OpenAI",
    deepseek: "DeepSeek",
    moonshotai: "Kimi",
    "z-ai": "GLM",
    qwen: "Qwen",
    minimax: "MiniMax",
    orvanta: "Orvanta",
    google: "Google",
    "meta-llama": "Llama",
    mistralai: "Mistral",
    "x-ai": "Grok",
  }),
);

export function makerLabel(id: string): string {
  const [maker, name] = id.split("/");
  if (!maker || name === undefined) return "Other";
  return makers.get(maker) ?? maker.split(/[-_]/).map(capitalised).join(" ");
}

export const capabilityFilters = [
  { value: "thinking", label: "Thinking" },
  { value: "vision", label: "Vision" },
  { value: "video", label: "Video" },
  { value: "text-only", label: "Text only" },
] as const;

export type CapabilityFilter = (typeof capabilityFilters)[number]["value"];

const passes = ({ capabilities }: ModelRow, filter: CapabilityFilter) =>
  filter === "text-only"
    ? !capabilities.includes("vision") && !capabilities.includes("video")
    : capabilities.includes(filter);

/** What the models page searches. The picker, which shows no makers to choose from, adds the maker's name. */
export const modelWords = (row: ModelRow) => `${row.id} ${row.status?.display_name ?? ""}`;

export function filterModels(
  rows: ModelRow[],
  filters: readonly CapabilityFilter[],
  search: string,
  words = modelWords,
) {
  return rows.filter((row) => filters.every((filter) => passes(row, filter)) && hasEveryWord(words(row), search));
}

export const modelOrders = [
  { value: "recommended", label: "Recommended" },
  { value: "name", label: "Name" },
  { value: "price", label: "Lowest price" },
  { value: "context", label: "Largest context" },
  { value: "speed", label: "Fastest first token" },
] as const;

export type ModelOrder = (typeof modelOrders)[number]["value"];

const LAST = Number.MAX_VALUE;

// The lowest comes first. A price of 0 is a price; a context or a time of 0 was not measured.
const ranks = {
  recommended: () => 0,
  price: ({ status }: ModelRow) => status?.price_in_min ?? LAST,
  context: ({ status }: ModelRow) => (status?.context_max ? -status.context_max : LAST),
  speed: ({ status }: ModelRow) => status?.ttft_p50_ms || LAST,
};

export function orderModels(rows: ModelRow[], order: ModelOrder): ModelRow[] {
  return rows.toSorted((a, b) => (order === "name" ? a.id.localeCompare(b.id) : ranks[order](a) - ranks[order](b)));
}
