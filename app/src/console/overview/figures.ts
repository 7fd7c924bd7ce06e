// What follows from the account service's numbers. Amounts are micro-cents unless they are named cents.
import type { Billing } from "@/api/account";
import type { ModelSpend, Savings, SavingsDay, UsageSummary } from "@/api/spend";
import type { WalletResponse } from "@/api/wire";
import { counted, DAY_MS } from "@/lib/format";
import { modelId } from "@/models";
import { dayText, type Money, shareOf } from "../numbers";

const LISTED_MODELS = 8;
const SCALE_STEPS = [1, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10];

export type Standing = ReturnType<typeof standingOf>;

export function standingOf(billing?: Billing, bare?: WalletResponse) {
  const { account = {}, spend } = billing ?? {};
  const onlyBalance: Billing["wallet"] = bare?.signedIn
    ? {
        balance_cents: bare.balanceCents,
        effective_balance_cents: bare.balanceCents,
        balance_dollars: bare.balanceDollars,
      }
    : undefined;
  const wallet = billing?.wallet ?? onlyBalance;
  const postpaid = account.mode === "postpaid";
  const balanceCents = wallet?.effective_balance_cents ?? wallet?.balance_cents ?? 0;
  const barCents = wallet?.low_balance_bar_cents ?? 0;
  const capCents = account.monthly_spend_cap_cents ?? 0;
  const monthCents = spend?.month_cents;
  return {
    signedIn: !!(billing?.signed_in || bare?.signedIn),
    currency: billing?.currency || "usd",
    account,
    wallet,
    postpaid,
    balanceCents,
    low: !postpaid && barCents > 0 && balanceCents <= barCents,
    capCents,
    capUsed: capCents > 0 && typeof monthCents === "number" ? Math.min(100, shareOf(monthCents, capCents)) : undefined,
  };
}

export type Spend = ReturnType<typeof spendOf>;

export function spendOf(paidAmount: number, savedAmount: number) {
  const paid = Math.max(0, paidAmount);
  const saved = Math.max(0, savedAmount);
  return { paid, saved, standard: paid + saved, percent: shareOf(saved, paid + saved) };
}

const sum = <Item>(items: Item[], amount: (item: Item) => number) => items.reduce((all, item) => all + amount(item), 0);
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

export const totalSpend = ({ spend_microcents, savings }: UsageSummary) =>
  spendOf(spend_microcents, savings?.lifetime.total_savings_microcents ?? 0);

/** Unknown without days. */
export function recentSpend(days: SavingsDay[], now: number) {
  function since(first: string) {
    const within = days.filter(({ day }) => day >= first);
    return spendOf(
      sum(within, (day) => day.spend_microcents),
      sum(within, (day) => day.total_savings_microcents),
    );
  }
  return days.length > 0
    ? { month: since(`${dayOf(now).slice(0, 8)}01`), week: since(dayOf(now - 6 * DAY_MS)) }
    : undefined;
}

export type Granularity = "day" | "week" | "month";

function mondayOf(day: string): string {
  const date = new Date(day);
  return Number.isNaN(date.getTime()) ? day : dayOf(date.getTime() - ((date.getUTCDay() + 6) % 7) * DAY_MS);
}

const LABELS: Record<Granularity, (day: string) => string> = {
  day: dayText,
  week: (day) => `Week of ${dayText(mondayOf(day))}`,
  month: (day) => dayText(day, { day: undefined, month: "long" }),
};

export interface Bar {
  label: string;
  first: string;
  last: string;
  paid: number;
  offers: number;
  caching: number;
}

export function barsOf(days: SavingsDay[], granularity: Granularity): Bar[] {
  const bars = new Map<string, Bar>();
  for (const one of days.toSorted((a, b) => a.day.localeCompare(b.day))) {
    const label = LABELS[granularity](one.day);
    const { first = one.day, paid = 0, offers = 0, caching = 0 } = bars.get(label) ?? {};
    bars.set(label, {
      label,
      first,
      last: one.day,
      paid: paid + one.spend_microcents,
      offers: offers + one.promo_savings_microcents,
      caching: caching + one.cache_savings_microcents,
    });
  }
  return [...bars.values()];
}

/** A round number that the highest bar does not pass. */
export function scaleTop(highest: number): number {
  if (highest <= 0) return 0;
  const power = 10 ** Math.floor(Math.log10(highest));
  return (SCALE_STEPS.find((step) => step * power >= highest) ?? 10) * power;
}

/** Empty unless some day saved. */
export function savedPerDayText({ by_day: days, lifetime, since }: Savings, money: Money): string {
  const saving = days.filter((day) => day.total_savings_microcents > 0);
  const [best] = saving.toSorted((a, b) => b.total_savings_microcents - a.total_savings_microcents);
  if (!best) return "";
  const parts = [
    `Saved per day: ${money(lifetime.total_savings_microcents / days.length)} on average`,
    `best day ${dayText(best.day)}: ${money(best.total_savings_microcents)}`,
    since && `saving since ${dayText(since)}`,
    `${counted(saving.length, "day")} with a saving`,
  ];
  return parts.filter(Boolean).join(" · ");
}

/** The dearest models, and one row for the rest. */
export function modelSpendRows(models: ModelSpend[]) {
  const row = (name: string, of: ModelSpend[], id?: string) => ({
    name,
    id,
    spend: sum(of, (model) => model.spend_microcents),
    caching: sum(of, (model) => model.cache_savings_microcents),
  });
  const sorted = models.toSorted((a, b) => b.spend_microcents - a.spend_microcents || b.requests - a.requests);
  const listed = sorted.filter((model) => model.spend_microcents > 0).slice(0, LISTED_MODELS);
  const others = sorted.slice(listed.length);
  return [
    ...listed.map((model) => row(model.display_name || modelId(model.model_slug), [model], model.model_slug)),
    ...(others.length > 0 ? [row(`Other · ${counted(others.length, "model")}`, others)] : []),
  ];
}
