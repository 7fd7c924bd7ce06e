// What the cloud has billed, and what offers and caching took off.
import { useQuery } from "@tanstack/react-query";
import { ChartColumn } from "lucide-react";
import { workspaceName } from "@/account";
import { workspacesQuery } from "@/api/account";
import { type UsageSummary, usageSummaryQuery } from "@/api/spend";
import { Banner, Button, Card, Empty, ExternalLink, Figure, Loaded, Progress, Section, Skeleton } from "@/kit";
import { addresses } from "@/lib/addresses";
import { counted } from "@/lib/format";
import { dayText, type Money, percentText, periodText, shareOf } from "../numbers";
import { Chart } from "./Chart";
import { modelSpendRows, totalSpend } from "./figures";
import { useStanding } from "./useStanding";

const isOurs = (summary?: UsageSummary) => summary?.scope === "kovo-wenlo";

export function Usage() {
  const query = useQuery(usageSummaryQuery);
  const workspaces = useQuery(workspacesQuery).data;
  const { money } = useStanding();
  if (query.data?.signed_in === false) return null;

  const workspace = (workspaces && workspaceName(workspaces)) || "this workspace";
  const billed = isOurs(query.data) ? `for your Kovo Wenlo use in ${workspace}` : `to ${workspace}`;
  const retry = (
    <Button kind="quiet" size="small" busy={query.isFetching} onClick={() => query.refetch()}>
      Try again
    </Button>
  );
  return (
    <Section
      title="Usage and savings"
      hint={`Billed by Orvanta ${billed}, with caching and offers already taken off.`}
      actions={
        <ExternalLink kind="quiet" size="small" href={addresses.analytics}>
          Open analytics
        </ExternalLink>
      }
    >
      <Loaded query={query} loading={<Skeleton className="h-40" />} failure="Usage could not load just now.">
        {(summary) =>
          totalSpend(summary).standard === 0 ? (
            <Card>
              <Empty icon={ChartColumn} title="No usage yet">
                Spend shows here after {isOurs(summary) ? "Kovo Wenlo's" : "the"} first request to an Orvanta model in{" "}
                {workspace}.
              </Empty>
            </Card>
          ) : (
            <>
              <Card>
                <div className="flex flex-col gap-3 px-5 py-4">
                  <Totals {...{ summary, money }} />
                  {!summary.savings && summary.savings_status === "unavailable" && (
                    <Banner action={retry}>Savings could not load just now.</Banner>
                  )}
                  {!summary.savings && summary.savings_status !== "unavailable" && (
                    <Banner tone="neutral">
                      Savings are not shared with Kovo Wenlo yet. Orvanta records what model offers and prompt caching
                      save on every request; the dashboard shows them.
                    </Banner>
                  )}
                </div>
                {!!summary.savings?.by_day.length && <Chart savings={summary.savings} money={money} />}
                {summary.models.length > 0 && <ByModel {...{ summary, money }} />}
              </Card>
              <p className="text-xs text-faint">{scopeNote(summary, workspace)}</p>
            </>
          )
        }
      </Loaded>
    </Section>
  );
}

function scopeNote(summary: UsageSummary, workspace: string): string {
  const device = "what Kovo Wenlo on this computer sent is under This device.";
  if (!isOurs(summary)) {
    return `These are ${workspace}'s figures: Kovo Wenlo together with every other app, API key and console session billed there. Orvanta can't split usage by app yet; ${device}`;
  }
  const from = summary.from ? `, counted from ${dayText(summary.from)}` : "";
  return `These are your Kovo Wenlo figures in ${workspace}, from all your devices${from}. Other apps, API keys, the console and other members' usage aren't included; ${device}`;
}

interface SummaryProps {
  summary: UsageSummary;
  money: Money;
}

function savedNote({ summary, money }: SummaryProps): string {
  const { saved, percent } = totalSpend(summary);
  if (saved === 0) return "Nothing yet: model offers and prompt caching lower the bill by themselves";
  const { promo_savings_microcents: offers = 0, cache_savings_microcents: caching = 0 } =
    summary.savings?.lifetime ?? {};
  const parts = [
    `${percentText(percent)} off the standard price`,
    offers > 0 && `${money(offers)} from model offers`,
    caching > 0 && `${money(caching)} from prompt caching`,
  ];
  return parts.filter(Boolean).join(" · ");
}

function Totals({ summary, money }: SummaryProps) {
  const { paid, saved, standard, percent } = totalSpend(summary);
  return (
    <>
      <div className="flex flex-wrap items-baseline justify-between gap-x-3">
        <h3 className="font-medium">
          What {isOurs(summary) ? "Kovo Wenlo" : "the workspace"} cost · {periodText(summary.period)}
        </h3>
        <span className="text-xs text-faint tabular-nums">
          {summary.requests.toLocaleString()} {summary.requests === 1 ? "request" : "requests"} ·{" "}
          {counted(summary.models.length, "model")}
        </span>
      </div>
      <div className="grid gap-4 @lg:grid-cols-3">
        {summary.savings && <Figure label="Standard price" value={money(standard)} note="before offers and caching" />}
        <Figure label="You paid" value={money(paid)} note="charged to your wallet" />
        {summary.savings && <Figure label="You saved" value={money(saved)} note={savedNote({ summary, money })} />}
      </div>
      {summary.savings && (
        <div
          role="img"
          aria-label={`Standard price ${money(standard)}: paid ${money(paid)}, saved ${money(saved)} (${percentText(percent)})`}
          className="flex h-2 overflow-hidden rounded-full bg-edge"
        >
          <span className="ml-auto bg-accent" style={{ width: `${percent}%` }} />
        </div>
      )}
    </>
  );
}

function ByModel({ summary, money }: SummaryProps) {
  const rows = modelSpendRows(summary.models);
  const top = rows[0]?.spend ?? 0;
  return (
    <div className="flex flex-col gap-2 px-5 py-4">
      <h3 className="font-medium">By model · {periodText(summary.period)}</h3>
      <ul className="grid grid-cols-[minmax(0,1fr)_auto_auto] gap-x-4 gap-y-1.5 tabular-nums @lg:grid-cols-[minmax(0,1fr)_minmax(0,1fr)_auto_auto]">
        {rows.map(({ name, id, spend, caching }) => (
          <li key={id ?? ""} className="col-span-full grid grid-cols-subgrid items-center">
            <span className="flex min-w-0 flex-wrap items-baseline gap-x-2">
              <span title={id} className="truncate">
                {name}
              </span>
              {caching > 0 && <span className="text-xs text-faint">{money(caching)} saved by caching</span>}
            </span>
            <Progress label={name} tone="neutral" percent={shareOf(spend, top)} className="@max-lg:hidden" />
            <span className="text-right">{money(spend)}</span>
            <span className="text-right text-xs text-faint">
              {Math.round(shareOf(spend, summary.spend_microcents))}%
            </span>
          </li>
        ))}
      </ul>
      <p className="text-right font-medium tabular-nums">Total {money(summary.spend_microcents)}</p>
    </div>
  );
}
