import { chmod, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { flashes, gate, gone, hasFocus, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";
import { browserOf, startSite, TINT } from "./harness/site";

async function openAt(pages: Record<string, string>, title: string, env?: Record<string, string>) {
  const journey = await startJourney({ env });
  const site = await startSite(pages);
  const browser = browserOf(journey.page);
  await chatOf(journey.page).open();
  await browser.toggle();
  await hasFocus(browser.panel.getByRole("combobox", { name: "Search or enter an address" }));
  await journey.page.keyboard.insertText(site.url);
  await journey.page.keyboard.press("Enter");
  await browser.showing(title);
  return { ...journey, site, browser };
}

test("the person types, copies, and answers what a page asks", async () => {
  const form = `<title>Book a table</title><body>
    <input placeholder="Name" oninput="did('name ' + value)" onselect="did('selected')">
    <select onchange="did('room ' + value)"><option>Any<optgroup label="Inside"><option disabled>Bar<option>Hall
      <option>Snug</optgroup><optgroup label="Outside"><option>Terrace</select>
    <input type="date" value="2027-03-01" onchange="did('day ' + value)">
    <button onclick="did('note ' + prompt('Anything else?', 'No'))">Note</button>
    <input type="file" onchange="files[0].text().then((text) => did(files[0].name + ' ' + text))">
    <button onclick="navigator.geolocation.getCurrentPosition(({ coords }) => did('at ' + coords.latitude))">Near me</button>
    <a href="/menu.csv">The menu</a>
    <p onmousedown="addEventListener('mouseup', (event) => did('let go at ' + event.x), { once: true })">Drag</p>
    <p style="height: 3000px"></p><script>onscroll = () => scrollY > 200 && did("scrolled")</script>`;
  const { page, site, browser, home } = await openAt({ "/": form }, "Book a table", {
    KOVOWENLO_FAKE_LOCATION: "52.5, 13.4",
  });
  const { panel, click, button, says } = browser;

  await click(0);
  await page.keyboard.type("Mirx");
  await page.keyboard.press("Backspace");
  await page.keyboard.insertText("á 🙂");
  await site.did("name Mirá 🙂");
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "ni", selectionStart: 2, selectionEnd: 2 });
  await input.send("Input.insertText", { text: "你" });
  await site.did("name Mirá 🙂你");
  await page.keyboard.press("Control+a");
  const copied = () => page.keyboard.press("Control+c").then(() => page.evaluate(() => navigator.clipboard.readText()));
  await expect.poll(copied, { timeout: 30_000 }).toBe("Mirá 🙂你");
  await page.keyboard.press("Control+x");
  await site.did("name ");
  await page.keyboard.type(">");
  await page.keyboard.press("Control+v");
  await site.did("name >Mirá 🙂你");

  await click(1);
  await hasFocus(panel.getByRole("listbox", { name: "Choose an option" }));
  await look(page, "browser-select");
  for (const key of ["t", "ArrowUp", "Enter"]) await page.keyboard.press(key);
  await site.did("room Snug");
  await hasFocus(browser.typing);

  await click(2, { x: 228 });
  await panel.getByRole("form", { name: "Choose a date" }).locator("input").fill("2027-04-02");
  await look(page, "browser-date");
  await button("Set").click();
  await site.did("day 2027-04-02");

  await click(3);
  await hasFocus(panel.getByRole("textbox", { name: "Answer" }));
  await look(page, "browser-dialog");
  await panel.getByRole("textbox", { name: "Answer" }).fill("A high chair");
  await page.keyboard.press("Enter");
  await site.did("note A high chair");
  await gone(panel.getByRole("dialog"));

  await click(4);
  await says("The page asks for a file.");
  await look(page, "browser-files");
  const file = { name: "wishés.txt", mimeType: "text/plain", buffer: Buffer.from("no nuts") };
  await panel.getByLabel("Choose files for the page").setInputFiles(file);
  await site.did("wishés.txt no nuts");
  await gone(panel.getByRole("dialog"));

  await click(5);
  await says(/^127\.0\.0\.1:\d+ wants to know your location\.$/);
  await look(page, "browser-location");
  await button("Allow").click();
  await site.did("at 52.5");
  await gone(button("Allow"));

  await flashes(page, "Downloaded menu.csv to your Downloads folder.", () => click(6));
  expect(await readFile(join(home, "Downloads/menu.csv"), "utf8")).toBe("a,b");

  await browser.onFitted(async () => {
    await browser.canvas.hover({ position: { x: 20, y: 290 } });
    await page.mouse.down();
    await page.mouse.move(400, 400);
    await page.mouse.up();
  });
  await site.did("let go at 0");
  await browser.canvas.hover();
  await page.mouse.wheel(0, 300);
  await site.did("scrolled");
});

test("tabs, menus and suggestions; the tabs come along into the chat, and outlast the server", async () => {
  const pages = {
    "/": '<title>The Lantern</title><body><a href="/wine">Wine</a><a href="/hours" target="_blank">Hours</a>',
    "/wine": `<title>Wine</title><body onload="did('wine')"><p>Red and white</p>`,
    "/hours": "<title>Hours of a rather long week in the year</title><body><p>Daily</p>",
  };
  const { page, site, browser, folder, server, cloud } = await openAt(pages, "The Lantern");
  const { panel, click, button, showing, address } = browser;
  const item = (name: string) => page.getByRole("menuitem", { name, exact: true });
  const tabs = panel.getByRole("list", { name: "Browser tabs" });

  await click(0, { button: "right" });
  await hasFocus(item("Open link in new tab"));
  await look(page, "browser-menu");
  await item("Open link in new tab").click();
  await shows(button("Close Wine"));
  await showing("The Lantern");
  await click(1);
  await showing("Hours of a rather long week in the year");
  await shows(tabs.locator("img"));
  await page.keyboard.press("Control+Shift+BracketLeft");
  await showing("Wine");

  await page.keyboard.press("Control+t");
  await browser.says(/^Sites, servers on this computer/);
  await hasFocus(address);
  await look(page, "browser-start");
  await writeFile(join(folder, "plan.html"), `<title>The plan</title>${TINT}<p>Eat.`);
  await address.fill("plan.html");
  await shows(panel.getByRole("option", { name: /File$/ }));
  await look(page, "browser-suggestions");
  await panel.getByRole("option", { name: /File$/ }).click();
  await showing("The plan");
  await button("Back").click();
  await browser.says(/^Sites, servers on this computer/);
  await button("Forward").click();
  await showing("The plan");

  cloud.willAnswer("Hello.");
  await chatOf(page).send("Hi");
  await chatOf(page).says("Hello.");
  await tabs.getByText("Wine", { exact: true }).click({ button: "right" });
  await item("Close other tabs").click();
  await gone(tabs);
  await showing("Wine");

  await server.stop();
  await browser.says("Connecting to the browser…");
  site.done.length = 0;
  await server.start();
  await site.did("wine");
  await gone(panel.getByText("Connecting to the browser…"));
  await showing("Wine");
  await address.fill("chrome://crash");
  await page.keyboard.press("Enter");
  await browser.says("This page stopped working.");
  await look(page, "browser-crashed");
  await button("Reload").last().click();
  await gone(panel.getByText("This page stopped working."));
});

test("a browser that can't start says why, and is tried again", async () => {
  const { page, home } = await startJourney({ env: { KOVOWENLO_BROWSER_PATH: "./browser" } });
  const { says, toggle, button } = browserOf(page);
  await chatOf(page).open();
  await toggle();
  await says("The browser could not start.");
  await look(page, "browser-failed");
  await writeFile(join(home, "browser"), '#!/bin/sh\nexec chromium "$@"');
  await chmod(join(home, "browser"), 0o755);
  await button("Try again").click();
  await says(/^Sites, servers on this computer/);
});

test("the task browses; the person takes over, types and hands back, and is asked to", async () => {
  const { page, cloud } = await startJourney();
  const site = await startSite({
    "/": `<title>Sign in</title><body><input aria-label="Name" oninput="did('name ' + value)">
      <input aria-label="Password" type="password" oninput="did('password ' + value)">
      <button onclick="did('went on')">Go on</button>`,
  });
  const chat = chatOf(page);
  const { showing, says, click, button, panel } = browserOf(page);
  const heard = () => JSON.stringify(cloud.chats.at(-1)?.messages);
  const thinking = gate();
  const reason = "The site wants your password, which only you should type. ".repeat(6);
  cloud.willAnswer(
    { calls: [["browser_navigate", { url: site.url }]] },
    { text: "A form.", until: thinking.opened, calls: [["browser_ask_user", { title: "Sign in, please", reason }]] },
    { calls: [["browser_click", { name: "Go on" }]] },
    "You are in.",
  );
  await chat.open();
  await chat.allowEverything();
  await chat.send("Sign in for me");
  await showing("Sign in");
  await says("A task is working in this tab — click or type in it to take over.");
  await hasFocus(chat.field);
  await chat.says("A form.");
  await look(page, "browser-task");

  await click(0);
  await page.keyboard.type("Mira");
  await site.did("name Mira");
  await says("You have control — the task waits until you hand back.");
  thinking.open();
  await look(page, "browser-held");
  expect(await panel.getByText("Sign in, please").count()).toBe(0);
  await button("Hand back").click();

  await says("Sign in, please");
  await shows(button("Show more"));
  await look(page, "browser-your-turn");
  await click(1);
  await page.keyboard.type("sesame");
  await site.did("password sesame");
  await button("Done — hand back").click();
  await site.did("went on");
  await chat.says("You are in.");
  await gone(button("Take control"));
  expect(heard()).toMatch(/The person used this tab for .*typed in \W+Name\W+; handed the tab back/);
  expect(heard()).toMatch(/typed in \W+Password/);
  expect(heard()).not.toContain("sesame");
});

test("a link in an answer opens in the task's browser, once", async () => {
  const { page, cloud } = await startJourney();
  const site = await startSite({ "/": "<title>The Lantern</title>" });
  const chat = chatOf(page);
  const { showing, toggle, panel } = browserOf(page);
  cloud.willAnswer(`See [the inn](${site.url.replace("127.0.0.1", "lantern.test")}).`);
  await chat.open();
  await chat.send("Where?");
  await chat.says("See");
  await chat.idle();
  await page.getByRole("link", { name: "the inn" }).click();
  await showing("The Lantern");
  await toggle();
  await toggle();
  await showing("The Lantern");
  expect(await panel.getByRole("list", { name: "Browser tabs" }).count()).toBe(0);
});
