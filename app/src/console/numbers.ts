// How the console writes money, shares, counts and dates.

const MICROCENTS = 100_000_000;
const COMPACT_FROM = 100_000;

const decimals = (count: number) => ({ minimumFractionDigits: count, maximumFractionDigits: count });
const isTiny = (amount: number) => amount !== 0 && Math.abs(amount) < 0.01;

export function dollars(cents: number): string {
  const amount = Math.abs(cents) / 100;
  return `${cents < 0 ? "-" : ""}$${amount.toLocaleString([], decimals(isTiny(amount) ? 4 : 2))}`;
}

function inCurrency(amount: number, currency: string, options: Intl.NumberFormatOptions): string {
  const known = /^[a-z]{3}$/i.test(currency) ? currency.toUpperCase() : "USD";
  return amount.toLocaleString([], { style: "currency", currency: known, ...options });
}

export function balanceText(cents: number, currency: string): string {
  const amount = cents / 100;
  const compact = { notation: "compact", minimumFractionDigits: 0, maximumFractionDigits: 2 } as const;
  return inCurrency(amount, currency, Math.abs(amount) >= COMPACT_FROM ? compact : decimals(2));
}

/** Writes micro-cents. */
export type Money = (microcents: number) => string;

export const moneyIn =
  (currency: string): Money =>
  (microcents) =>
    inCurrency(microcents / MICROCENTS, currency, decimals(isTiny(microcents / MICROCENTS) ? 4 : 2));

export const shareOf = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : 0);

export const percentText = (percent: number) => `${percent.toFixed(percent > 0 && percent < 10 ? 1 : 0)}%`;

export function countText(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count);
}

/** Of "2026-03-02", or of a time that begins so. */
export function dayText(day: string, options: Intl.DateTimeFormatOptions = {}): string {
  const date = new Date(day.slice(0, 10));
  if (Number.isNaN(date.getTime())) return day;
  return date.toLocaleDateString([], { timeZone: "UTC", day: "numeric", month: "short", year: "numeric", ...options });
}

export function periodText(period = ""): string {
  if (period === "all") return "all time";
  if (period === "24h") return "the last 24 hours";
  return /^\d+d$/.test(period) ? `the last ${period.slice(0, -1)} days` : "the period the platform reported";
}
