import { expect, test } from "vitest";
import { gate, gone, type Journey, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const CENT = 1_000_000;
const count = (length: number) => Array.from({ length }, (_, index) => index + 1);
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);

function offerUsage({ cloud: { routes } }: Journey) {
  const figures = (paid: number, offers: number, caching: number) => ({
    spend_microcents: paid * CENT,
    promo_savings_microcents: offers * CENT,
    cache_savings_microcents: caching * CENT,
    total_savings_microcents: (offers + caching) * CENT,
  });
  const rows = count(12).map((n) => ({
    model_slug: `acme/model-${n}:cloud`,
    requests: n * 31,
    spend_microcents: n * n * 3 * CENT,
    cache_savings_microcents: n > 10 ? n * 9 * CENT : 0,
  }));
  routes["/api/wenlo/usage/models"] = { window: "all", scope: "kovo-wenlo", from: `${daysAgo(39)}T08:00:00Z`, rows };
  routes["/api/wenlo/usage/total-savings"] = {
    scope: "kovo-wenlo",
    since: daysAgo(39),
    lifetime: figures(1950, 240, 410),
    by_day: count(40).map((n) => ({ day: daysAgo(40 - n), ...figures((n * 37) % 90, n % 13, (n * 7) % 20) })),
  };
  routes["/api/wenlo/billing"] = {
    account: { mode: "prepaid", tier_name: "Standard", monthly_spend_cap_cents: 100 },
    spend: { month_cents: 85 },
    wallet: { effective_balance_cents: 500, low_balance_bar_cents: 500 },
  };
  const workspaces = [
    { id: "personal", name: "Personal", is_default: true, is_personal: true, member_count: 1 },
    { id: "studio", name: "Okafor Studio", is_personal: false, member_count: 4, role: "owner" },
  ];
  routes["/api/wenlo/workspaces"] = ({ method }: { method: string }) =>
    method === "POST" ? 400 : { total: 2, workspaces };
}

test("the overview tells what was spent, and each part fails by itself", async () => {
  const journey = await startJourney();
  const { page, cloud } = journey;
  const { button, open, send, says } = chatOf(page);
  const bars = page.getByRole("img", { name: /^Week of/ });

  const answer = gate();
  cloud.routes["/api/wenlo/usage/models"] = () => answer.opened.then(() => 500);
  await page.goto("/console");
  await shows(page.getByText("No requests have been sent yet."));
  await look(page, "console-loading");
  answer.open();
  await shows(page.getByText("Usage could not load just now."));
  await look(page, "console-failed");
  cloud.routes["/api/wenlo/usage/models"] = { window: "all", rows: [] };
  await page.reload();
  await shows(page.getByText("No usage yet"));
  await look(page, "console-empty");

  offerUsage(journey);
  await open();
  await send("Hello");
  await says("Done.");
  await page.getByRole("link", { name: "Console" }).click();
  await shows(
    page.getByText("Workspace limit: 85% of $1.00 this month, every app and key · cloud requests stop at the limit"),
  );
  await shows(page.getByText("Balance low — $5.00 left"));
  await shows(page.getByRole("img", { name: "Standard price $26.00: paid $19.50, saved $6.50 (25%)" }));
  await shows(page.getByText("Other · 4 models"));
  await look(page, "console");
  await page.getByRole("radio", { name: "Per week" }).click();
  await shows(bars);
  await page.reload();
  await shows(bars);
  await page.getByRole("cell", { name: "orvanta-large", exact: true }).scrollIntoViewIfNeeded();
  await look(page, "console-device");

  await button("Personal").click();
  await button("New workspace…").click();
  await page.getByRole("textbox", { name: "Workspace name" }).fill("Taken");
  await button("Create").click();
  await shows(page.getByRole("alert"));
  await look(page, "console-workspaces");
  const account = { mode: "postpaid", outstanding_cents: 46_000, credit_limit_cents: 50_000 };
  cloud.routes["/api/wenlo/billing"] = { account };
  cloud.routes["/api/wenlo/usage/total-savings"] = 404;
  await button(/^Okafor Studio/).click();
  await shows(page.getByText("owed of $500.00"));
  await shows(page.getByText("Savings are not shared with Kovo Wenlo yet."));
  await gone(page.getByText("Last 7 days"));
  await look(page, "console-credit");

  await button("API tab").click();
  await page.getByRole("radio", { name: "Anthropic" }).click();
  await page.getByRole("radio", { name: "curl" }).click();
  await button("Copy this example").click();
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toMatch(/\/v1\/messages.*"model": "orvanta-large"/s);
  await look(page, "console-api");
});

test("models are paged and searched, and one becomes the default", async () => {
  const { page, cloud } = await startJourney();
  const { button } = chatOf(page);
  const dialog = page.getByRole("dialog");
  const board = count(30).map((n) => ({
    slug: `acme/model-${n}`,
    display_name: `Acme Model ${n}`,
    state: n === 4 ? "down" : "up",
    context_max: n * 64_000,
    price_in_min: n * 500_000,
    price_in_max: n * 1_000_000,
    ttft_p50_ms: n === 2 ? null : 300 + n * 40,
    uptime_30d: 100 - n / 20,
  }));
  const uptime = (n: number) => ({ 20: 93.75, 61: 98.2 })[n] ?? (n < 6 ? null : 100);
  const days = count(90).map((n) => ({ day: daysAgo(90 - n), uptime_pct: uptime(n) }));
  const listed = board.map(({ slug }, index) => ({ id: slug, supports_tools: true, supports_vision: index % 3 === 2 }));
  cloud.routes["/api/wenlo/status/serverless"] = { models: board };
  cloud.routes["/api/wenlo/status/serverless/acme/model-3"] = { ...board[2], modality: "chat", tps_avg: 84.2, days };
  cloud.routes["/api/wenlo/serverless/models/acme/model-3"] = { card_md: "Good at **long** documents." };

  const answer = gate();
  const away = { json: { available: false } };
  await page.route("**/serverless-status", (route) => answer.opened.then(() => route.fulfill(away)));
  await page.goto("/models");
  await shows(page.getByRole("searchbox", { name: "Search models by name or maker" }));
  await look(page, "models-loading");
  answer.open();
  await shows(page.getByText("Can't reach Orvanta right now. Checking again automatically."));
  await look(page, "models-failed");
  cloud.routes["/v1/models"] = { data: listed };
  await button("Retry now").click();
  await page.unroute("**/serverless-status");

  await shows(page.getByText("1–12 of 30"));
  await shows(page.getByText("1 model is down"));
  await look(page, "models");
  await button("Next page").click();
  await shows(page.getByText("13–24 of 30"));
  await page.getByRole("searchbox").fill("acme");
  await shows(page.getByText("1–12 of 30"));
  await page.getByRole("searchbox").fill("zebra");
  await shows(page.getByText("No model matches."));
  await look(page, "models-empty");
  await page.getByRole("searchbox").fill("model-3");

  await button(/acme\/model-30/).click();
  await shows(dialog.getByText("Platform details are not available right now."));
  await page.keyboard.press("Escape");
  await button(/acme\/model-3 /).click();
  await shows(dialog.getByText("$1.50–$3.00 /M"));
  await shows(dialog.getByText("Good at long documents."));
  expect(page.url()).toContain("tab=models&model=acme%2Fmodel-3%3Acloud");
  await look(page, "models-dialog");
  await button("Use by default in Palvo").click();
  await shows(dialog.getByText("Palvo's default"));
  await page.keyboard.press("Escape");
  await shows(button(/Acme Model 3 Default/));
  await page.getByRole("link", { name: "Palvo" }).click();
  await shows(button("Model: acme/model-3"));
});

test("with a cloud of their own, people are offered nothing of the maker's", async () => {
  const { page } = await startJourney({ account: "local" });
  const main = page.getByRole("main");
  await page.goto("/console?tab=api");
  await shows(main.getByText(/has sent to your cloud/));
  expect(await main.getByRole("tab").allTextContents()).toEqual(["Overview", "Models"]);
  expect(await main.innerText()).not.toMatch(/Orvanta|Wallet/);
  await look(page, "console-own-cloud");
  await main.getByRole("tab", { name: "Models" }).click();
  await main.getByRole("button", { name: /orvanta-small/ }).click();
  await shows(page.getByRole("dialog").getByText("131K tokens"));
  await look(page, "models-own-cloud");
});
