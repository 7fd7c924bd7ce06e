import { useMutation, useQuery } from "@tanstack/react-query";
import { SearchX } from "lucide-react";
import { useState } from "react";
import { useIsLocalUser } from "@/account";
import { probeModelPool, statusBoardQuery } from "@/api/models";
import { settingsQuery } from "@/api/settings";
import { Badge, Banner, Button, Card, Empty, FilterField, Select, Skeleton, StatusDot, Toggles } from "@/kit";
import { counted } from "@/lib/format";
import {
  Capabilities,
  type CapabilityFilter,
  capabilityFilters,
  filterModels,
  type ModelOrder,
  type ModelRow,
  modelId,
  modelOrders,
  orderModels,
  useModelStatus,
} from "@/models";
import { usePaged } from "../paging";
import { ModelDialog } from "./ModelDialog";
import { contextText, firstTokenText, priceText, slugOf, stateOf, uptimeText } from "./wording";

const CARDS = 12;
const grid = "grid grid-cols-1 gap-3 @xl:grid-cols-2";

interface ModelsPageProps {
  /** The name of the model whose dialog shows. */
  open?: string;
  onOpen(model?: string): void;
}

export default function ModelsPage({ open, onOpen }: ModelsPageProps) {
  const ownCloud = useIsLocalUser();
  const pool = useModelStatus();
  const board = useQuery({ ...statusBoardQuery, enabled: !ownCloud }).data ?? [];
  const defaultId = modelId(useQuery(settingsQuery).data?.SelectedModel || pool.defaultModel);
  const retry = useMutation({ mutationFn: probeModelPool });

  // The board is the maker's; of another cloud, only its own list tells anything.
  const statusOf = ({ id, contextLength }: ModelRow) =>
    ownCloud ? { slug: id, context_max: contextLength } : board.find(({ slug }) => slug === id);
  const rows = pool.rows.map((row) => ({ ...row, status: statusOf(row) }));
  const down = board.filter(({ state }) => state === "down").length;
  const cloud = ownCloud ? "your cloud" : "Orvanta";
  const openId = open && slugOf(open);

  const retryButton = (
    <Button kind="quiet" size="small" busy={retry.isPending} onClick={() => retry.mutate()}>
      Retry now
    </Button>
  );
  return (
    <>
      <div className="flex items-start justify-between gap-4">
        <p className="text-soft">
          {rows.length > 0 ? counted(rows.length, "model") : "Models"} on {cloud}. Every model can use tools and read
          text; pick by what else it needs to do.
        </p>
        {board.length > 0 && (
          <Badge tone={down > 0 ? "danger" : "accent"}>
            {down > 0 ? `${counted(down, "model is", "models are")} down` : "All systems up"}
          </Badge>
        )}
      </div>
      {!pool.isLoading && !pool.available ? (
        <Banner action={retryButton}>Can't reach {cloud} right now. Checking again automatically.</Banner>
      ) : (
        <Models {...{ rows, defaultId, ownCloud, onOpen }} loading={pool.isLoading} />
      )}
      {openId && (
        <ModelDialog
          key={openId}
          id={openId}
          row={rows.find(({ id }) => id === openId)}
          isDefault={openId === defaultId}
          onClose={() => onOpen()}
        />
      )}
    </>
  );
}

interface ModelsProps extends Pick<ModelsPageProps, "onOpen"> {
  rows: ModelRow[];
  loading: boolean;
  defaultId: string;
  ownCloud: boolean;
}

function Models({ rows, loading, defaultId, ownCloud, onOpen }: ModelsProps) {
  const [search, setSearch] = useState("");
  const [filters, setFilters] = useState<CapabilityFilter[]>([]);
  const [order, setOrder] = useState<ModelOrder>("recommended");
  const found = orderModels(filterModels(rows, filters, search), order);
  const { shown, pager } = usePaged(found, CARDS, [search, filters, order].join());

  const press = (filter: CapabilityFilter) =>
    setFilters(filters.includes(filter) ? filters.filter((other) => other !== filter) : [...filters, filter]);
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        <FilterField
          label="Search models by name or maker"
          value={search}
          onChange={setSearch}
          className="flex-1 @max-3xl:basis-full"
        />
        <Toggles<CapabilityFilter> label="Capabilities" options={capabilityFilters} pressed={filters} onPress={press} />
        {filters.length > 0 && (
          <Button kind="quiet" size="small" onClick={() => setFilters([])}>
            Clear
          </Button>
        )}
        <Select<ModelOrder>
          label="Sort models"
          align="end"
          width={200}
          options={modelOrders}
          value={order}
          onChange={setOrder}
          className="ml-auto"
        />
      </div>
      {loading && (
        <div className={grid}>
          {[1, 2, 3, 4, 5, 6].map((card) => (
            <Skeleton key={card} className="h-36" />
          ))}
        </div>
      )}
      {!loading && found.length === 0 && (
        <Card>
          <Empty icon={SearchX} title="No model matches. Try fewer filters or another search." />
        </Card>
      )}
      {found.length > 0 && (
        <div className="flex flex-col gap-2">
          <p className="text-xs text-faint tabular-nums">
            {found.length === rows.length ? `Showing all ${rows.length}` : `${found.length} of ${rows.length} match`}
          </p>
          <div className={grid}>
            {shown.map((row) => (
              <ModelCard
                key={row.id}
                {...{ row, ownCloud }}
                isDefault={row.id === defaultId}
                onOpen={() => onOpen(row.model)}
              />
            ))}
          </div>
          {pager}
        </div>
      )}
    </>
  );
}

function ModelCard({
  row,
  isDefault,
  ownCloud,
  onOpen,
}: {
  row: ModelRow;
  isDefault: boolean;
  ownCloud: boolean;
  onOpen(): void;
}) {
  const { id, status, capabilities } = row;
  const name = status?.display_name || id.slice(id.indexOf("/") + 1);
  const figures = [
    ["Context", contextText(status?.context_max)],
    ["In / MTok", priceText(status?.price_in_min)],
    ["1st token", firstTokenText(status?.ttft_p50_ms)],
    ["Uptime", uptimeText(status?.uptime_30d, 1)],
  ];
  return (
    <button
      type="button"
      onClick={onOpen}
      className="card flex min-w-0 flex-col p-4 text-left transition hover:border-edge"
    >
      <span className="flex w-full items-center gap-2">
        {!ownCloud && <StatusDot {...stateOf(status)} />}
        <span title={name} className="truncate font-semibold">
          {name}
        </span>
        {isDefault && <Badge tone="accent">Default</Badge>}
      </span>
      <span title={id} className="w-full truncate font-mono text-xs text-faint">
        {id}
      </span>
      <span className="mt-2 mb-3 flex flex-wrap gap-1.5">
        <Capabilities of={row} />
        {!capabilities.includes("vision") && !capabilities.includes("video") && <Badge kind="fact">Text only</Badge>}
      </span>
      <span className="mt-auto grid w-full grid-cols-4 gap-1">
        {figures.slice(0, ownCloud ? 1 : undefined).map(([label, value]) => (
          <span key={label} className="font-medium whitespace-nowrap tabular-nums">
            <span className="block text-xs font-normal text-faint">{label}</span> {value}
          </span>
        ))}
      </span>
    </button>
  );
}
