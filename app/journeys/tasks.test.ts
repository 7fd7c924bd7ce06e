import { once } from "node:events";
import { expect, test } from "vitest";
import { gate, gone, hasFocus, type Journey, look, never, shows, startJourney } from "./harness";

/** Has Palvo begin a task without the page; the promise is kept when it has ended. */
async function runTask({ ask, connect }: Journey, prompt: string) {
  const { id } = await ask<{ id: string }>("POST", "/api/v1/create-chat", {});
  const socket = await connect("/api/v1/agent");
  socket.send(JSON.stringify({ type: "start", chatId: id, prompt, model: "orvanta-large:cloud" }));
  return { id, ended: once(socket, "close") };
}

async function finishTasks(journey: Journey, prompts: string[]) {
  for (const prompt of prompts) await (await runTask(journey, prompt)).ended;
}

function sidebar({ page }: Journey) {
  const section = (name: string) => page.getByRole("region", { name, exact: true });
  const task = (title: string) => page.getByRole("complementary").getByTitle(title, { exact: true }).first();
  async function choose(options: string, ...items: string[]) {
    await page
      .getByRole("button", { name: `Options for ${options}`, exact: true })
      .last()
      .click();
    for (const name of items) await page.getByRole("menuitem", { name, exact: true }).click();
  }
  const titlesIn = (name: string) => section(name).locator("li button > .flex-1").allTextContents();
  /** All three lists: each comes by itself, and until the last has, rows move under the pointer. */
  const holds = (pinned: string[], groups: string[], recents: string[]) =>
    expect.poll(() => Promise.all(["Pinned", "Groups", "Recents"].map(titlesIn))).toEqual([pinned, groups, recents]);
  async function drag(title: string, onto: ReturnType<typeof task>) {
    await task(title).hover();
    await page.mouse.down();
    await page.mouse.move(120, 600, { steps: 3 });
    await onto.hover();
    await onto.hover(); // a drop needs a move over its zone
    await page.mouse.up();
  }
  return { section, task, choose, holds, drag };
}

test("tasks are pinned, grouped, moved and deleted, by menu and by dragging", async () => {
  const journey = await startJourney();
  const { page } = journey;
  const { section, task, choose, holds, drag } = sidebar(journey);
  const long = "Compare three standing desks and say which of them fits under the attic window";
  const [budget, reply] = ["Household budget", "Reply to the landlord"];
  await finishTasks(journey, [budget, "Flights", "Hotels", long, reply]);
  await page.goto("/console");
  await shows(page.getByText("Group related tasks to keep them together."));

  await drag(budget, page.getByText("Drop here to pin"));
  await holds([budget], [], [reply, long, "Hotels", "Flights"]);
  await drag(reply, section("Pinned").getByRole("heading"));
  await holds([reply, budget], [], [long, "Hotels", "Flights"]);
  await drag(budget, task(reply));
  await holds([budget, reply], [], [long, "Hotels", "Flights"]);
  await drag(reply, section("Recents").getByRole("heading"));
  await holds([budget], [], [reply, long, "Hotels", "Flights"]);

  await choose("Flights", "Add to group", "New group…");
  await hasFocus(page.getByRole("textbox", { name: "New group name" }));
  await page.keyboard.type("Lisbon\n");
  await holds([budget], ["Lisbon", "Flights"], [reply, long, "Hotels"]);
  await drag("Hotels", task("Lisbon"));
  await holds([budget], ["Lisbon", "Hotels", "Flights"], [reply, long]);

  // What the menu pins or groups is shown, also where that was folded away.
  const fold = (name: string) => section(name).getByRole("heading").getByRole("button").first().click();
  await fold("Pinned");
  await choose(long, "Pin to top");
  await shows(section("Pinned").getByTitle(long));
  await choose(long, "Unpin");
  await fold("Groups");
  await choose(long, "Add to group", "Lisbon");
  await shows(section("Groups").getByTitle(long));
  await choose(long, "Remove from group");
  await holds([budget], ["Lisbon", "Hotels", "Flights"], [reply, long]);

  await choose("group Lisbon", "Rename");
  await hasFocus(page.getByRole("textbox", { name: "Group name" }));
  await page.keyboard.type("Lisbon in May\n");
  await page.getByRole("button", { name: "New group" }).click();
  await hasFocus(page.getByRole("textbox", { name: "New group name" }));
  await page.keyboard.type("Tax return\n");
  await holds([budget], ["Lisbon in May", "Hotels", "Flights", "Tax return"], [reply, long]);
  await choose("group Tax return", "Move up");
  await holds([budget], ["Tax return", "Lisbon in May", "Hotels", "Flights"], [reply, long]);
  await drag("Tax return", page.getByText("Move to the end"));
  await holds([budget], ["Lisbon in May", "Hotels", "Flights", "Tax return"], [reply, long]);

  journey.cloud.willAnswer({ until: never });
  const fix = "Fix the invoice totals";
  await runTask(journey, fix);
  await expect.poll(() => JSON.stringify(journey.cloud.chats.at(-1))).toContain(fix);
  await page.reload();
  const groups = ["Lisbon in May", "Hotels", "Flights", "Tax return"];
  await holds([budget], groups, [fix, reply, long]);
  await shows(page.getByRole("img", { name: "Working" }));
  await choose(fix);
  expect(await page.getByRole("menuitem", { name: "Delete (stop it first)" }).isDisabled()).toBe(true);
  await look(page, "tasks-menu");
  await page.keyboard.press("Escape");
  await hasFocus(page.getByRole("button", { name: "Options for Fix the invoice totals" }));

  // By keyboard alone.
  await page.getByRole("button", { name: "Options for Compare three" }).focus();
  await page.keyboard.press("Enter");
  await hasFocus(page.getByRole("menuitem", { name: "Pin to top" }));
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await hasFocus(page.getByRole("menuitem", { name: "Keep" }));
  await shows(page.getByText("Delete “Compare three standing desks and say whi…”? This cannot be undone."));
  await look(page, "tasks-delete");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await holds([budget], groups, [fix, reply]);

  await choose("group Lisbon in May", "Delete group", "Delete group");
  await holds([budget], ["Tax return"], [fix, reply, "Hotels", "Flights"]);
  await task("Hotels").click();
  await shows(section("Recents").locator("[aria-current=page]", { hasText: "Hotels" }));
  await gone(task(budget));

  await journey.server.stop();
  await choose("Flights", "Pin to top");
  await shows(page.getByRole("alert").filter({ hasText: "Kovo Wenlo is not answering." }));
  await shows(page.getByText("History is unavailable right now."));
  await look(page, "tasks-failed");
});

test("long lists come page by page, and the finder searches them", async () => {
  const journey = await startJourney();
  const { page, ask } = journey;
  const { section, task, choose } = sidebar(journey);
  await finishTasks(journey, [
    "Why is the backup so slow?",
    ...Array.from({ length: 40 }, (_, n) => `Invoice ${n + 1}`),
  ]);
  for (const name of "ABCDEFG") await ask("POST", "/api/v1/chat-groups", { name: `Group ${name}` });
  await page.goto("/console");

  await page.getByRole("button", { name: "2 more groups" }).click();
  await shows(page.getByRole("button", { name: "Show fewer groups" }));
  await task("Invoice 11").scrollIntoViewIfNeeded();
  await shows(task("Why is the backup so slow?"));
  expect(await section("Recents").getByRole("listitem").count()).toBe(41);

  const finder = page.getByRole("dialog");
  await page.keyboard.press("Control+k");
  await shows(finder.getByText("41 tasks"));
  await look(page, "finder");
  await hasFocus(finder.getByRole("combobox"));
  await page.keyboard.type("invoice 4");
  await expect.poll(() => finder.getByRole("row").count()).toBeLessThan(6);
  await choose("Invoice 4");
  await page.keyboard.press("Escape");
  await gone(page.getByRole("menu"));
  await choose("Invoice 4", "Add to group", "Group B");
  await shows(finder.getByRole("row", { name: "Invoice 4 Group B" }));
  await finder.getByRole("button", { name: "Pinned" }).click();
  await shows(finder.getByText("No task matches."));
  await page.keyboard.press("Escape");
  await gone(finder);

  await choose("group Group B", "Search in group");
  await hasFocus(page.getByRole("combobox", { name: "Search in Group B" }));
  await shows(finder.getByText("1 task", { exact: true }));
  await look(page, "finder-group");
  await finder.getByRole("button", { name: "Search all tasks, not only Group B" }).click();
  await hasFocus(page.getByRole("combobox", { name: "Search tasks" }));
  await page.keyboard.type("backup");
  await page.keyboard.press("Enter"); // before the list has followed
  await shows(page.locator("[aria-current=page]", { hasText: "Why is the backup so slow?" }));
  await page.waitForURL("/agent");
});

test("the sidebar tells of a scheduled run, and of its result", async () => {
  const { page, cloud, ask } = await startJourney();
  await page.goto("/console");
  await expect.poll(() => ask("GET", "/api/v1/ui-state")).toHaveProperty(["values", "kovowenlo.scheduled.seenAt"]);

  const answer = gate();
  cloud.willAnswer({ text: "Ten stories.", until: answer.opened });
  const schedule = {
    name: "Morning news",
    prompt: "Read the news",
    schedule: "@every 6h",
    context: "continue",
    model: "orvanta-large:cloud",
  };
  const { id } = await ask<{ id: string }>("POST", "/api/v1/schedules", schedule);
  await ask("POST", `/api/v1/schedules/${id}/run`);
  await page.reload();
  await shows(page.getByRole("img", { name: "A scheduled run is working" }));

  answer.open();
  await shows(page.getByRole("img", { name: "1 new result" }));
  await shows(page.getByRole("img", { name: /^Next run in 6 h/ }));
  await look(page, "tasks-scheduled");
  await page.getByRole("link", { name: "Scheduled" }).click();
  await gone(page.getByRole("img", { name: "1 new result" }));
});
