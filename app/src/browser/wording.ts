import type { Tab } from "@/api/task/browser";

const BLANK = "about:blank";
const KB = 1024;

export const KIND_LABELS: Record<string, string> = {
  web: "Website",
  local: "This computer or network",
  file: "File",
  folder: "Folder",
  search: "Search",
  page: "Page",
};

export const PICKER_LABELS: Record<string, string> = {
  date: "Choose a date",
  time: "Choose a time",
  "datetime-local": "Choose a date and time",
  month: "Choose a month",
  week: "Choose a week",
  color: "Choose a colour",
};

export const addressOf = (tab?: Pick<Tab, "url">) => (!tab || tab.url === BLANK ? "" : tab.url);
export const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : "");
export const isWebAddress = (address: string) => /^https?:/i.test(address);

export function titleOf({ title, url }: Pick<Tab, "title" | "url">): string {
  if (title && title !== url && title !== BLANK) return title;
  return addressOf({ url }) ? hostOf(url) || url : "New tab";
}

/** Without decimals that would flicker while a download goes on. */
export function downloadSize(bytes: number): string {
  if (bytes < KB) return `${Math.max(0, bytes)} B`;
  if (bytes < KB ** 2) return `${Math.round(bytes / KB)} KB`;
  return bytes < KB ** 3 ? `${Math.round(bytes / KB ** 2)} MB` : `${(bytes / KB ** 3).toFixed(1)} GB`;
}
