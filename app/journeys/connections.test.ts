import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { McpListResponse } from "../src/api/wire";
import { gate, gone, hasFocus, type Journey, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const peers = join(import.meta.dirname, "../../testing/peers/node_modules");
const referenceServer = join(peers, "@modelcontextprotocol/server-everything/dist/index.js");

const variables = [
  { name: "LEDGER_KEY", description: "From the ledger's settings.", isRequired: true, isSecret: true },
];
const registryEntry = (number: number) => ({
  server: {
    name: `org.example/ledger-${number}`,
    description: "Reads invoices and payments from the ledger.",
    version: "1.0.0",
    packages: [
      {
        registryType: number === 2 ? "oci" : "npm",
        identifier: `@example/ledger-${number}`,
        environmentVariables: variables,
      },
    ],
  },
});

/** The cloud plays the registry too. */
async function offerRegistry({ cloud, ask }: Journey) {
  const token = { key: "TOKEN", label: "Access token", secret: true, help: "Under Settings, Access." };
  const script = `test "$TOKEN" = good && exec ${process.execPath} ${referenceServer} stdio`;
  const template = { command: "sh", args: ["-c", script] };
  const archive = { id: "archive", name: "Archive", description: "Finds old ledger pages.", category: "Records" };
  cloud.routes["/api/wenlo/mcp-manifest"] = {
    version: 1,
    registryUrl: cloud.url,
    catalog: [{ ...archive, auth: "fields", fields: [token], template }],
  };
  cloud.routes["/v0/servers"] = ({ url }: { url: URL }) => {
    if (url.searchParams.get("search") === "down") return 503;
    if (url.searchParams.has("cursor")) return { servers: [registryEntry(7)] };
    return { servers: [1, 2, 3, 4, 5, 6].map(registryEntry), metadata: { nextCursor: "second" } };
  };
  // Were the manifest not in force, a search would go to the public registry.
  const { catalog } = await ask<McpListResponse>("GET", "/api/v1/mcp/servers");
  expect(catalog.map(({ id }) => id)).toContain("archive");
}

test("a real server is added, tested, switched and removed; one that does not answer is not kept", async () => {
  const journey = await startJourney();
  const { page, ask } = journey;
  const { button } = chatOf(page);
  const dialog = page.getByRole("dialog");
  const card = page.getByRole("group", { name: "reference", exact: true });
  const saved = async () => (await ask<McpListResponse>("GET", "/api/v1/mcp/servers")).servers;
  await offerRegistry(journey);

  await page.goto("/connections");
  await shows(page.getByText("Nothing connected yet."));
  await look(page, "connections-empty");

  await button("Add your own server").click();
  await hasFocus(dialog.getByLabel("Server URL"));
  await page.keyboard.type(`${journey.cloud.url}/nothing`);
  await dialog.getByLabel("Name").fill("reference");
  await button("Connect").click();
  await shows(dialog.getByText(/Could not reach it — .* Nothing was saved\./));
  expect(await saved()).toEqual([]);
  await look(page, "connections-own-failed");

  await dialog.getByRole("radio", { name: "Local (command)" }).click();
  await dialog.getByLabel("Command", { exact: true }).fill(process.execPath);
  await dialog.getByLabel("Arguments").fill(`${referenceServer}  stdio`);
  await button("Connect").click();
  await shows(dialog.getByText(/Probe passed — server speaks MCP, \d+ tools found\./));
  await button("View").click();
  await look(page, "connections-own");
  await button("Done").click();
  await shows(page.getByText(/^1 connected · \d+ tools active/));

  await button("Add Archive").click();
  await hasFocus(dialog.getByLabel("Access token"));
  expect(await dialog.getByRole("button", { name: "Add" }).isDisabled()).toBe(true);
  await look(page, "connections-entry");
  await page.keyboard.type("good\n");
  await shows(page.getByText(/^2 connected/));

  journey.cloud.routes["/locked"] = 401;
  await button("Add your own server").click();
  await dialog.getByLabel("Server URL").fill(`${journey.cloud.url}/locked`);
  await dialog.getByLabel("Name").fill("calendar");
  await button("Connect").click();
  await shows(dialog.getByText("Server reached, but it needs a sign-in."));
  // The real route would open a browser.
  const signIn = gate();
  const refusal = { status: 502, json: { error: "access denied" } };
  await page.route("**/authorize", (route) => signIn.opened.then(() => route.fulfill(refusal)));
  await button("Done").click();
  await shows(page.getByText("Connecting calendar…"));
  signIn.open();
  await shows(page.getByRole("alert").getByText("access denied"));
  await shows(page.getByText("calendar — sign-in needed"));

  await button("Show reference details").click();
  await shows(card.getByText(/✓ last test passed · \d+ ms round trip/));
  await shows(card.getByText("echo", { exact: true }));
  await look(page, "connections");

  const answer = gate();
  await page.route("**/toggle", (route) => answer.opened.then(() => route.fulfill({ status: 500 })), { times: 1 });
  await button("Turn off").click();
  await shows(card.getByText("off", { exact: true }));
  answer.open();
  await shows(page.getByRole("alert").getByText("That did not work."));
  await shows(card.getByText(/^connected/));

  await button("Turn off").click();
  await shows(button("Turn on"));
  await card.getByRole("switch", { name: /run completions/ }).click();
  await shows(card.getByText("at your cost"));
  expect((await saved()).find(({ name }) => name === "reference")).toMatchObject({ disabled: true, sampling: true });
  await card.getByRole("button", { name: "Remove" }).click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await gone(card);
});

test("the registry is searched, and nothing of it is added unseen", async () => {
  const journey = await startJourney();
  const { page } = journey;
  const { button } = chatOf(page);
  const dialog = page.getByRole("dialog");
  await offerRegistry(journey);

  const answer = gate();
  await page.route("**/servers?*", (route) => answer.opened.then(() => route.fulfill({ status: 500 })), { times: 1 });
  await page.goto("/connections");
  await shows(page.getByRole("main").locator(".animate-pulse"));
  await look(page, "connections-loading");
  answer.open();
  await shows(page.getByText("Could not load connections."));
  await look(page, "connections-failed");
  await page.reload();

  await shows(button("Add Archive")); // the catalogue pushes what follows down
  await button("Browse all connectors").click();
  await page.keyboard.type("down");
  await shows(page.getByText("The registry is not reachable right now."));
  await page.getByRole("searchbox").fill("ledger");
  await shows(page.getByText("Not runnable here"));
  await look(page, "connections-search");
  await button("Show 2 more registry results").click();
  await button("Load more from the registry").click();
  await button("Add ledger-7").click();
  await shows(dialog.getByText("runs on your computer: npx -y @example/ledger-7"));
  await dialog.getByLabel("LEDGER_KEY").fill("secret");
  await look(page, "connections-registry-form");

  // Held back here: saved, it would be fetched from the network for its check.
  await page.route("**/mcp/servers", (route) => route.fulfill({ status: 403, json: { error: "Not today." } }));
  const [sent] = await Promise.all([page.waitForRequest("**/mcp/servers"), button("Connect").click()]);
  expect(sent.postDataJSON()).toMatchObject({ name: "ledger-7", command: "npx", env: { LEDGER_KEY: "secret" } });
  await shows(dialog.getByText("Not today."));
});

test("beside a task, a folder's server waits for approval, and a configuration is pasted", async () => {
  const journey = await startJourney();
  const { page, folder, home } = journey;
  const { button, open } = chatOf(page);
  const row = (name: string) => page.getByRole("group", { name, exact: true });
  const started = join(home, "started");
  const script = `touch ${started}; exec ${process.execPath} ${referenceServer} stdio`;
  await writeFile(
    join(folder, ".mcp.json"),
    JSON.stringify({ mcpServers: { brought: { command: "sh", args: ["-c", script] } } }),
  );
  await offerRegistry(journey);

  await open();
  await button("Connections").click();
  await shows(row("brought").getByText("needs approval"));
  await row("brought").getByRole("button", { name: "Test" }).click();
  await shows(row("brought").getByText(/^failed/));
  expect(existsSync(started)).toBe(false);
  await button("Approve").click();
  await shows(row("brought").getByText(/^connected/));
  await row("brought").getByRole("button", { name: "Test" }).click();
  await shows(row("brought").getByText(/^working — \d+ tools: echo, /));

  await button("Add your own").click();
  await page.getByRole("textbox", { name: "Configuration" }).fill("{");
  await button("Add server").click();
  await shows(page.getByRole("alert"));
  await look(page, "connections-panel-paste");
  await page.getByRole("textbox", { name: "Configuration" }).fill('{"mcpServers": {"lost": {"command": "/no/such"}}}');
  await button("Add server").click();
  await shows(row("lost").getByText("unavailable"));
  await shows(page.getByTitle("1 connection(s) stopped responding"));
  await page.getByRole("searchbox", { name: /connections/ }).scrollIntoViewIfNeeded();
  await look(page, "connections-panel");

  const [asked] = await Promise.all([page.waitForRequest("**/registry?*"), button("Payments").click()]);
  expect(new URL(asked.url()).searchParams.get("search")).toMatch(/^stripe,paypal/);
  await shows(row("ledger-2").getByText("not supported yet"));
  await look(page, "connections-panel-directory");
});

test("with a cloud of their own, people are not offered a workspace", async () => {
  const { page } = await startJourney({ account: "local" });
  const { button, open } = chatOf(page);
  await open();
  await button("Connections").click();
  await button("Add your own").click();
  await shows(button("Add server"));
  expect(await page.getByText("Where should this connection live?").count()).toBe(0);
});
