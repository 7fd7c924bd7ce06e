import type { Savings } from "@/api/spend";
import { cx, Segmented, StatusDot } from "@/kit";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { dayText, type Money, percentText, shareOf } from "../numbers";
import { type Bar, barsOf, type Granularity, savedPerDayText, scaleTop, spendOf } from "./figures";

const LOWEST_BAR_PERCENT = 1.5;
const CLOSE_ABOVE = 45;
const TOUCHING_ABOVE = 120;
const GRANULARITIES = [
  { value: "day", label: "Per day" },
  { value: "week", label: "Per week" },
  { value: "month", label: "Per month" },
] as const;

const spendOfBar = ({ paid, offers, caching }: Bar) => spendOf(paid, offers + caching);

export function Chart({ savings, money }: { savings: Savings; money: Money }) {
  const granularity = useStore(prefs.usageGranularity);
  const bars = barsOf(savings.by_day, granularity);
  const top = scaleTop(Math.max(...bars.map((bar) => spendOfBar(bar).standard)));
  const gap = bars.length > CLOSE_ABOVE ? "gap-px" : "gap-1";
  const ends = new Set([bars[0]?.first ?? "", bars.at(-1)?.last ?? ""]);
  return (
    <div className="flex flex-col gap-3 px-5 py-4">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <h3 className="font-medium">Paid and saved, per {granularity}</h3>
        <Segmented<Granularity>
          label="Bars"
          options={GRANULARITIES}
          value={granularity}
          onChange={prefs.usageGranularity.set}
        />
      </div>
      <div className="mt-1 grid grid-cols-[auto_minmax(0,1fr)] gap-x-3 gap-y-1 text-xs text-faint tabular-nums">
        <div className="-my-2 flex flex-col justify-between text-right">
          <span>{money(top)}</span>
          <span>{money(top / 2)}</span>
          <span>{money(0)}</span>
        </div>
        <div className={cx("relative flex h-36 border-y", bars.length <= TOUCHING_ABOVE && gap)}>
          <span className="absolute inset-x-0 top-1/2 border-t" />
          {bars.map((bar) => (
            <Column key={bar.label} {...{ bar, top, money }} />
          ))}
        </div>
        <div className="col-2 flex justify-between">
          {[...ends].map((day) => (
            <span key={day}>{dayText(day, { year: undefined })}</span>
          ))}
        </div>
      </div>
      <div className="text-xs text-faint">
        <p className="flex flex-wrap items-center gap-x-1.5">
          <StatusDot tone="neutral" />
          <span className="mr-2 text-soft">Paid</span>
          <StatusDot />
          <span className="mr-2 text-soft">Saved</span>
          Each bar is the standard price: what you paid plus what you saved.
        </p>
        <p className="tabular-nums">{savedPerDayText(savings, money)}</p>
      </div>
    </div>
  );
}

function Column({ bar, top, money }: { bar: Bar; top: number; money: Money }) {
  const { paid, saved, standard, percent } = spendOfBar(bar);
  const height = standard > 0 ? Math.max(LOWEST_BAR_PERCENT, shareOf(standard, top)) : 0;
  const text = [
    bar.label,
    `Standard price ${money(standard)}`,
    `Paid ${money(paid)}`,
    `Saved ${money(saved)} (${percentText(percent)}): ${money(bar.offers)} offers, ${money(bar.caching)} caching`,
  ].join("\n");
  return (
    <div
      role="img"
      aria-label={text}
      title={text}
      className="relative flex min-w-0 flex-1 items-end justify-center hover:bg-hover"
    >
      <div className="w-full max-w-16 bg-edge" style={{ height: `${height}%` }}>
        <div className="bg-accent" style={{ height: `${percent}%` }} />
      </div>
    </div>
  );
}
