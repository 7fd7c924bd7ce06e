// What the engine on this computer has counted.
import { useQuery } from "@tanstack/react-query";
import { Code } from "lucide-react";
import { useState } from "react";
import { useIsLocalUser } from "@/account";
import { type DeviceStats, deviceStatsQuery } from "@/api/spend";
import { Button, Card, type Column, Figure, Loading, Progress, Row, SearchField, Section, Table, Tile } from "@/kit";
import { duration } from "@/lib/format";
import { modelId } from "@/models";
import { API_HOST } from "../calling/examples";
import { countText, percentText, shareOf } from "../numbers";
import { usePaged } from "../paging";

const ROWS = 7;
const SHORTEST_BAR_PERCENT = 2;

type ModelUse = Omit<DeviceStats["models"][number], "failures" | "last_used"> & { usage_share_pct?: number };

function countsOf({ all_time: ever, ...run }: DeviceStats) {
  const allTime = ever.total_requests > 0;
  const { prompt_tokens: sent, eval_tokens: received, models } = allTime ? ever : run;
  const tokens = allTime ? ever.total_tokens : sent + received;
  return { allTime, sent, received, tokens, models, requests: allTime ? ever.total_requests : run.requests };
}

export function Device({ onShowApi }: { onShowApi?(): void }) {
  const query = useQuery(deviceStatsQuery);
  const ownCloud = useIsLocalUser();
  if (!query.data) return <Loading>{query.isFetched ? "Waiting for the Kovo Wenlo server…" : "Loading…"}</Loading>;

  const { allTime, sent, received, tokens, models, requests } = countsOf(query.data);
  const cloud = ownCloud ? "your cloud" : "Orvanta";
  return (
    <Section
      title="This device"
      hint={`What Kovo Wenlo on this computer has sent to ${cloud}${allTime ? ", counted here" : " since it started"}.`}
    >
      <Card>
        <div className="grid gap-4 px-5 py-4 @lg:grid-cols-3">
          <Figure
            label="Tokens processed"
            value={countText(tokens)}
            note={`${countText(sent)} in · ${countText(received)} out`}
          />
          <Figure
            label="Requests"
            value={countText(requests)}
            note={requests > 0 ? `about ${countText(Math.round(tokens / requests))} tokens each` : `sent to ${cloud}`}
          />
          <Figure
            label="Models used"
            value={models.length}
            note={ownCloud ? "from your cloud" : "from the Orvanta pool"}
          />
        </div>
        <Models {...{ models, requests }} />
      </Card>
      {onShowApi && (
        <Card className="mt-2">
          <Row
            leading={<Tile icon={Code} />}
            title="Use these models from your own code"
            hint={`Call them at ${API_HOST} with an API key, in the OpenAI or Anthropic format.`}
            actions={<Button onClick={onShowApi}>API tab</Button>}
          />
        </Card>
      )}
    </Section>
  );
}

function columnsOf(models: ModelUse[], requests: number): Column<ModelUse>[] {
  const busiest = Math.max(...models.map((use) => use.requests));
  const numeric = (title: string, cell: Column<ModelUse>["cell"]) => ({ title, cell, numeric: true });
  const share = (use: ModelUse) => (
    <span className="flex items-center justify-end gap-2">
      <Progress
        label={`Requests of ${modelId(use.model)}`}
        tone="neutral"
        percent={Math.max(SHORTEST_BAR_PERCENT, shareOf(use.requests, busiest))}
        className="w-16 @max-2xl:w-6"
      />
      <span className="w-9">{percentText(use.usage_share_pct ?? shareOf(use.requests, requests))}</span>
    </span>
  );
  const columns: (Column<ModelUse> | false)[] = [
    { title: "Model", cell: (use) => modelId(use.model) },
    numeric("Requests", (use) => countText(use.requests)),
    numeric("Tokens in", (use) => countText(use.prompt_tokens)),
    numeric("Out", (use) => countText(use.eval_tokens)),
    models.some((use) => use.tokens_per_second > 0) &&
      numeric("Tok/s", (use) => (use.tokens_per_second > 0 ? use.tokens_per_second.toFixed(1) : "—")),
    models.some((use) => use.mean_ttft_ms > 0) && numeric("TTFT", (use) => duration(use.mean_ttft_ms || undefined)),
    numeric("Share", share),
  ];
  return columns.filter((column) => column !== false);
}

function Models({ models, requests }: { models: ModelUse[]; requests: number }) {
  const [filter, setFilter] = useState("");
  const found = models.filter(({ model }) => modelId(model).toLowerCase().includes(filter.trim().toLowerCase()));
  const { shown, pager } = usePaged(found, ROWS, filter);
  return (
    <div>
      <div className="flex flex-wrap items-center justify-between gap-2 px-5 pt-4 pb-1">
        <h3 className="font-medium">
          Models <span className="ml-1 text-xs font-normal text-faint tabular-nums">{models.length} used</span>
        </h3>
        {models.length > 0 && (
          <SearchField label="Filter models…" value={filter} onChange={setFilter} className="w-56" />
        )}
      </div>
      {found.length > 0 ? (
        <Table label="Requests, tokens and share by model" columns={columnsOf(models, requests)} items={shown} />
      ) : (
        <p className="px-5 pt-6 pb-8 text-center text-faint">
          {models.length > 0
            ? "No model matches this filter."
            : "No requests have been sent yet. Give Palvo a task to see its usage here."}
        </p>
      )}
      {pager && <div className="border-t py-1.5 pr-3 pl-5">{pager}</div>}
    </div>
  );
}
