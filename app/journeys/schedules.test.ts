import { expect, test } from "vitest";
import { flashes, gate, gone, hasFocus, look, never, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

test("a schedule made in the editor runs at its time, and its task says so", async () => {
  const { page, cloud } = await startJourney();
  const editor = page.getByRole("dialog");
  await page.goto("/scheduled");
  await shows(page.getByText("Nothing is scheduled yet"));
  await look(page, "scheduled-empty");

  await page.getByRole("button", { name: "New schedule" }).click();
  await hasFocus(editor.getByRole("textbox", { name: "Instructions" }));
  await page.keyboard.type("Check the ledger for overdue invoices.");
  await editor.getByRole("radio", { name: "On days" }).click();
  await editor.getByRole("button", { name: "Sat–Sun" }).click();
  await editor.getByLabel("Time", { exact: true }).fill("09:00");
  await shows(editor.getByText("Weekends at 9:00 AM"));
  await look(page, "schedule-editor");

  await editor.getByRole("textbox", { name: "Folder" }).fill("Documents");
  await page.keyboard.press("Control+Enter");
  await shows(editor.getByRole("alert").getByText("Enter the folder’s full path"));
  await editor.getByRole("textbox", { name: "Folder" }).fill("");

  cloud.willAnswer("**Two** are overdue.");
  await editor.getByRole("radio", { name: "Once" }).click();
  // The whole minute that is 20 to 80 seconds away: time enough to create it on a busy machine.
  const nextMinute = await page.evaluate(() => new Date(Date.now() + 80_000).toTimeString().slice(0, 5));
  await editor.getByLabel("Time", { exact: true }).fill(nextMinute);
  await editor.getByRole("button", { name: "Create" }).click();
  await page.getByText("Completed — Two are overdue.").waitFor({ timeout: 180_000 });
  await shows(page.getByText("Ran once"));

  await page.getByRole("button", { name: "Open task" }).click();
  await shows(page.getByText(/^Scheduled run · Once/));
  await page.getByRole("button", { name: "Schedule options" }).click();
  await page.getByRole("menuitem", { name: "Open in Scheduled" }).click();
  await shows(page.getByRole("button", { name: "Run again" }));
  await expect.poll(() => page.url()).toMatch(/\/scheduled$/);
});

test("automations are called, stopped, changed and deleted", async () => {
  const { page, cloud, ask, folder } = await startJourney();
  const editor = page.getByRole("dialog");
  const row = (name: string) => page.getByRole("group", { name, exact: true });
  const common = { prompt: "Do it.", model: "orvanta-large:cloud", context: "fresh" };
  // Half a day away, or it could run in the middle of the journey.
  const schedule = `@weekdays ${(new Date().getHours() + 12) % 24}:30`;
  for (const more of [
    { name: "Morning tech news", schedule, mode: "plan" },
    { name: "File new receipts", trigger: "folder", workspace: folder, mode: "bypassPermissions" },
  ]) {
    await ask("POST", "/api/v1/schedules", { ...common, ...more });
  }
  for (const number of [1, 2, 3, 4, 5, 6, 7]) {
    await ask("POST", "/api/v1/agent/skills/create", { name: `sums-${number}`, description: "Adds up." });
  }

  await page.goto("/scheduled");
  await shows(row("Morning tech news").getByText("No runs yet."));
  await page.getByRole("button", { name: "New schedule" }).click();
  await editor.getByRole("textbox", { name: "Name" }).fill("Deploy notes");
  await editor.getByRole("textbox", { name: "Instructions" }).fill("Write the notes.");
  await editor.getByRole("radio", { name: "Only these" }).click();
  await editor.getByRole("searchbox", { name: /skills/ }).fill("sums");
  await editor.getByRole("button", { name: "Tick all 7" }).click();
  await page.keyboard.press("Escape");
  await shows(editor.getByRole("button", { name: "0 connections · 7 skills" }));
  await look(page, "schedule-editor-access");
  await editor.getByRole("radio", { name: "Webhook" }).click();
  await editor.getByRole("button", { name: "Create" }).click();
  await shows(editor.getByText("Created. Call this address to run it."));
  await shows(editor.getByText("••••••••"));
  await look(page, "schedule-editor-webhook");
  await editor.getByRole("button", { name: "Show secret" }).click();
  const first = await editor.getByText(/^POSThttp/).textContent();
  await editor.getByRole("button", { name: "Regenerate secret" }).click();
  await expect.poll(() => editor.getByText(/^POSThttp/).textContent()).not.toBe(first);
  await flashes(page, "Copied the URL.", () => editor.getByRole("button", { name: "Copy URL" }).click());
  await page.keyboard.press("Escape");

  cloud.willAnswer({ refusal: { status: 404, message: "the model is tired" } }, { text: "Reading", until: never });
  await fetch(await page.evaluate(() => navigator.clipboard.readText()), { method: "POST" });
  await shows(row("Deploy notes").getByText(/Webhook · Failed/));
  await ask("POST", "/api/v1/agent/skills/delete", { name: "sums-7" });
  await row("Morning tech news").getByRole("button", { name: "Run now" }).click();
  await shows(row("Morning tech news").getByText("Running now"));
  await row("File new receipts").getByRole("button", { name: "Pause" }).click();
  await shows(row("File new receipts").getByText("Paused"));
  await shows(row("Deploy notes").getByText("Runs go ahead without it."));
  await look(page, "scheduled");

  await row("Morning tech news").getByRole("button", { name: "Stop" }).click();
  await shows(row("Morning tech news").getByText(/Run now · Stopped/));
  await row("Morning tech news").getByRole("button", { name: "Edit" }).click();
  await editor.getByRole("radio", { name: "Interval" }).click();
  await editor.getByRole("radio", { name: "Continue a task you choose" }).click();
  await editor.getByRole("searchbox", { name: "Search your tasks" }).fill("notes");
  await editor.getByRole("button", { name: /^Write the notes/ }).click();
  await editor.getByRole("button", { name: "Save" }).click();
  await shows(row("Morning tech news").getByText("Every hour · Next:"));
  await shows(row("Morning tech news").getByText("Every run continues “Write the notes.”"));
  await row("Morning tech news").getByRole("button", { name: "History (1)" }).click();
  await shows(row("History").getByText(/Run now · Stopped/));
  await row("Morning tech news").getByRole("button", { name: "Delete" }).click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await gone(row("Morning tech news"));

  const answer = gate();
  await page.route("**/api/v1/schedules", (route) => answer.opened.then(() => route.fulfill({ status: 500 })));
  await page.reload();
  await shows(page.getByRole("main").getByText("Loading…"));
  await look(page, "scheduled-loading");
  answer.open();
  await shows(page.getByText("Could not load the schedules (500)"));
  await look(page, "scheduled-failed");
});

test("what the agent sets up shows as a card in its task", async () => {
  const { page, cloud, ask } = await startJourney();
  const setUp = { name: "Inbox", prompt: "Summarise my inbox.", schedule: "@weekdays 09:00" };
  cloud.willAnswer({ calls: [["cron_create", setUp]] }, "It is set up.");
  await ask("PUT", "/api/v1/ui-state", {
    set: { "kovowenlo.agentMode": "bypassPermissions", "kovowenlo.agent-onboarding.v1": "done" },
  });
  const chat = chatOf(page);
  await chat.open();
  await chat.send("Every weekday at 9, summarise my inbox");
  const card = page.getByRole("group", { name: "Scheduled: Inbox" });
  await shows(card.getByText("Weekdays at 9:00 AM"));
  await page.getByRole("button", { name: "Scheduled · Weekdays at 9:00 AM" }).click();
  await page.getByRole("menuitem", { name: "Pause schedule" }).click();
  await shows(card.getByText("Paused"));
  await look(page, "schedule-card");
});
