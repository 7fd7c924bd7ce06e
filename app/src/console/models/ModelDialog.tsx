import { useMutation, useQuery } from "@tanstack/react-query";
import { Check } from "lucide-react";
import { useIsLocalUser } from "@/account";
import { type BoardDetail, modelCardQuery, modelStatusQuery } from "@/api/models";
import { saveSettings } from "@/api/settings";
import { Badge, Banner, Button, CopyButton, cx, Dialog, Figure, Loaded, Section, Skeleton, toneFill } from "@/kit";
import { duration, errorText } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { Markdown } from "@/markdown";
import type { ModelRow } from "@/models";
import {
  contextText,
  dayTitle,
  dayTone,
  performanceNote,
  priceRangeText,
  stateOf,
  tagsOf,
  UNKNOWN,
  uptimeText,
} from "./wording";

const NO_CARD =
  "A model card for this model is not available yet. The context window and pricing shown here are live from the Orvanta catalog.";

async function makeDefault(model: string) {
  await saveSettings({ SelectedModel: model });
  // A new task begins with this one, whatever the settings say.
  prefs.agentModel.set(model);
}

interface ModelDialogProps {
  id: string;
  /** None for a model that the cloud does not offer now. */
  row?: ModelRow;
  isDefault: boolean;
  onClose(): void;
}

export function ModelDialog({ id, row, isDefault, onClose }: ModelDialogProps) {
  const ownCloud = useIsLocalUser();
  const status = useQuery({ ...modelStatusQuery(id), enabled: !ownCloud });
  const saving = useMutation({ mutationFn: makeDefault });
  const title = status.data?.display_name || row?.status?.display_name || id;
  const capabilities = row?.capabilities ?? [];

  const footer = (
    <>
      <span className="mr-auto flex items-center gap-1 text-xs text-faint">
        Copy id <CopyButton text={id} label="Copy the model id" />
      </span>
      {isDefault ? (
        <Badge tone="accent" icon={Check} className="my-1.5">
          Palvo's default
        </Badge>
      ) : (
        <Button kind="primary" disabled={!row} busy={saving.isPending} onClick={() => row && saving.mutate(row.model)}>
          {saving.isPending ? "Saving…" : "Use by default in Palvo"}
        </Button>
      )}
    </>
  );
  return (
    <Dialog
      size={ownCloud ? "normal" : "wide"}
      title={title}
      subtitle={id.includes("/") ? `${id} · by ${id.split("/")[0]}` : title !== id && id}
      footer={footer}
      onClose={onClose}
    >
      {saving.error && <Banner>{errorText(saving.error)}</Banner>}
      {ownCloud ? (
        <>
          <Tags tags={tagsOf(capabilities)} />
          <Figure label="Context" value={contextText(row?.contextLength, " tokens")} />
        </>
      ) : (
        <Loaded
          query={status}
          loading={<Skeleton className="h-72" />}
          failure="Platform details are not available right now. Check your connection and try again."
        >
          {(detail) => <Details {...{ id, detail, capabilities }} />}
        </Loaded>
      )}
    </Dialog>
  );
}

function Tags({ tags }: { tags: string[] }) {
  return (
    <div className="flex flex-wrap gap-1.5 empty:hidden">
      {tags.map((tag) => (
        <Badge key={tag} kind="fact">
          {tag}
        </Badge>
      ))}
    </div>
  );
}

function Figures({ of, className }: { of: Record<string, string>; className?: string }) {
  return (
    <dl className={cx("grid gap-3 tabular-nums", className)}>
      {Object.entries(of).map(([label, value]) => (
        <div key={label}>
          <dt className="text-xs text-faint">{label}</dt>
          <dd className="text-base font-medium">{value}</dd>
        </div>
      ))}
    </dl>
  );
}

function Details({ id, detail, capabilities }: { id: string; detail: BoardDetail; capabilities: string[] }) {
  const entry = useQuery(modelCardQuery(id)).data;
  const card = entry?.card_md || detail.card_md || entry?.description;
  const input = priceRangeText(detail.price_in_min, detail.price_in_max);
  const output = priceRangeText(detail.price_out_min, detail.price_out_max);
  const firstToken = duration(detail.ttft_p50_ms || undefined);
  const throughput = detail.tps_avg ? `${detail.tps_avg.toFixed(1)} tok/s` : UNKNOWN;
  const context = contextText(detail.context_max, " tokens");
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is long and has no control, yet must scroll by keyboard
    <div tabIndex={0} className="flex flex-col gap-3 rounded-sm">
      <Tags tags={tagsOf(capabilities, detail.modality)} />
      <Figures
        of={{ Context: context, Input: input, Output: output, "First token": firstToken }}
        className="grid-cols-2 @xl:grid-cols-4"
      />
      <p className="text-xs text-faint">
        Context is the longest prompt plus completion this endpoint accepts for this model. Prices are per million
        tokens.
      </p>
      <Section title="Model card" className="border-t pt-3">
        {card ? <Markdown content={card} size="sm" /> : <p className="text-soft">{NO_CARD}</p>}
      </Section>
      <div className="grid gap-3 border-t pt-3 @xl:grid-cols-2">
        <Section title="Pricing">
          <Figures of={{ "Input · per 1M tokens": input, "Output · per 1M tokens": output }} className="grid-cols-2" />
        </Section>
        <Section title="Performance">
          <Figures of={{ "First token · p50": firstToken, "Throughput · avg": throughput }} className="grid-cols-2" />
          <p className="text-xs text-faint">{performanceNote(detail)}</p>
        </Section>
      </div>
      <Uptime {...detail} />
    </div>
  );
}

function Uptime(detail: BoardDetail) {
  const { tone, label } = stateOf(detail, "Unknown");
  const days = detail.days ?? [];
  const spans = {
    "24 hours": uptimeText(detail.uptime_24h, 2),
    "30 days": uptimeText(detail.uptime_30d, 2),
    "90 days": uptimeText(detail.uptime_90d, 2),
  };
  return (
    <Section title="Uptime" actions={<Badge tone={tone}>{label}</Badge>} className="border-t pt-3">
      <Figures of={spans} className="grid-cols-3 @xl:grid-cols-4" />
      {days.length > 0 && (
        <>
          <div className="flex h-7 gap-px @xl:gap-0.5">
            {days.map((day) => (
              <span
                key={day.day}
                role="img"
                aria-label={dayTitle(day)}
                title={dayTitle(day)}
                className={cx("flex-1", toneFill[dayTone(day)])}
              />
            ))}
          </div>
          <p className="text-xs text-faint">
            {days[0]?.day} — {days.at(-1)?.day} · Each bar is one day, colored by that day's downtime. Hover a bar for
            the total time down that day.
          </p>
        </>
      )}
    </Section>
  );
}
