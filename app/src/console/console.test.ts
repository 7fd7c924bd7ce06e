import { expect, test } from "vitest";
import type { Billing } from "@/api/account";
import type { ModelSpend, SavingsDay } from "@/api/spend";
import { contextText, dayTitle, priceRangeText, priceText, slugOf } from "./models/wording";
import { balanceText, dollars, moneyIn, percentText, periodText } from "./numbers";
import { barsOf, modelSpendRows, recentSpend, scaleTop, standingOf } from "./overview/figures";

const day = (day: string, paid: number, saved = 0): SavingsDay => ({
  day,
  spend_microcents: paid,
  promo_savings_microcents: saved,
  cache_savings_microcents: 0,
  total_savings_microcents: saved,
  saved_pct: 0,
});

test.each([
  [dollars(-0.25), "-$0.0025"],
  [dollars(123_456), "$1,234.56"],
  [balanceText(12_345_600, "eur"), "€123.46K"],
  [balanceText(0, "credits"), "$0.00"],
  [moneyIn("usd")(420_000), "$0.0042"],
  [percentText(9.44), "9.4%"],
  [percentText(0), "0%"],
  [periodText("30d"), "the last 30 days"],
  [priceText(0), "$0"],
  [priceText(7500), "$0.0075"],
  [priceText(1_500_000), "$1.50"],
  [priceText(3_000_000), "$3"],
  [priceRangeText(1_500_000, 3_000_000), "$1.50–$3.00 /M"],
  [priceRangeText(null, 3_000_000), "$3.00 /M"],
  [contextText(0, " tokens"), "—"],
  [slugOf("acme/nimbus-cloud:cloud"), "acme/nimbus-cloud"],
  [
    dayTitle({ day: "d", uptime_pct: 93.75, downtime_s: 5400, incident_count: 2 }),
    "d: 93.75% up, 1.5h down, 2 incident(s)",
  ],
])("%s is %s", (written, wanted) => expect(written).toBe(wanted));

test("a balance at its bar is low, but never on a credit line", () => {
  const wallet = { effective_balance_cents: 500, low_balance_bar_cents: 500 };
  const low = (account: Billing["account"]) => standingOf({ signed_in: true, wallet, account }).low;
  expect([low({ mode: "prepaid" }), low({ mode: "postpaid" })]).toEqual([true, false]);
});

test("a Sunday belongs to the week of the Monday before", () => {
  const days = [day("2026-03-09", 4), day("2026-03-02", 1), day("2026-03-08", 2, 5)];
  expect(barsOf(days, "week")).toMatchObject([
    { label: "Week of Mar 2, 2026", first: "2026-03-02", last: "2026-03-08", paid: 3, offers: 5 },
    { label: "Week of Mar 9, 2026", paid: 4 },
  ]);
  expect(barsOf(days, "month")).toMatchObject([{ label: "March 2026", paid: 7 }]);
});

test("this month begins on its first, the last seven days six days ago", () => {
  const days = [day("2026-02-24", 1), day("2026-02-25", 2), day("2026-03-01", 4, 4)];
  expect(recentSpend(days, Date.parse("2026-03-03T23:00:00Z"))).toMatchObject({
    month: { paid: 4, percent: 50 },
    week: { paid: 6 },
  });
});

test("the scale ends at a round number", () => {
  expect([0, 100, 101, 2400, 8001].map(scaleTop)).toEqual([0, 100, 150, 2500, 10_000]);
});

test("of twelve models, the four cheapest share a row", () => {
  const model = (spend: number) => ({ model_slug: `m${spend}:cloud`, spend_microcents: spend }) as ModelSpend;
  const rows = modelSpendRows(Array.from({ length: 12 }, (_, index) => model(index + 1)));
  expect(rows.slice(7)).toMatchObject([{ name: "m5" }, { name: "Other · 4 models", spend: 10 }]);
});
