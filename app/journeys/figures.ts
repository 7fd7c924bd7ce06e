// ./bench page: how large and how quick the page is, in Chromium.
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Page } from "playwright-core";
import { test } from "vitest";
import { shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const MESSAGES = 2000;
const WORDS_A_SECOND = 200;
const MEASURED_MS = 8000;
const MB = 1_000_000;

const PARAGRAPH = `Each line of \`totals.ts\` was rounded **before** the lines were added, so that the small errors piled up on
long invoices and the total was off by a few cents.

- Round once, after tax
- Keep the exact amounts in the [ledger](https://example.org/ledger)

\`\`\`ts
const net = sum(lines);
return roundCents(net + tax(net));
\`\`\`

`;

const report = (what: string, value: number, unit: string, aim: string) =>
  console.log(`${what.padEnd(40)}${value.toFixed(unit === "MB" ? 2 : 0).padStart(8)} ${unit.padEnd(4)} ${aim}`);

async function filesUnder(folder: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
}

/** Written straight into the store: through the agent it would take minutes. */
async function storeLongChat(home: string) {
  const store = new DatabaseSync((await filesUnder(home)).find((path) => path.endsWith("db.sqlite")) ?? "");
  store.exec("PRAGMA busy_timeout = 10000; BEGIN; INSERT INTO chats (id, title) VALUES ('long', 'The long one')");
  const add = store.prepare("INSERT INTO messages (chat_id, role, content) VALUES ('long', ?, ?)");
  for (let turn = 1; turn <= MESSAGES / 2; turn++) {
    add.run("user", `Why is invoice ${turn} off?`);
    add.run("assistant", `${PARAGRAPH}That is all on invoice ${turn}.`);
  }
  store.exec("COMMIT");
  store.close();
}

/** The page's own clock when a frame first shows that element with that text. */
async function shownAt(page: Page, selector: string, text = "") {
  const time = await page.waitForFunction(
    ([selector = "", text = ""]) => document.querySelector(selector)?.textContent?.includes(text) && performance.now(),
    [selector, text],
  );
  return Number(await time.jsonValue());
}

/** Counts frames, and times each key from its press to the frame after it. */
function watchFrames(forMs: number) {
  const delays: number[] = [];
  addEventListener("keydown", ({ timeStamp }) =>
    requestAnimationFrame(() => delays.push(performance.now() - timeStamp)),
  );
  const start = performance.now();
  let frames = 0;
  return new Promise<{ rate: number; delays: number[] }>((resolve) => {
    const count = () => {
      const time = performance.now() - start;
      frames++;
      if (time < forMs) requestAnimationFrame(count);
      else resolve({ rate: (1000 * frames) / time, delays: delays.sort((a, b) => a - b) });
    };
    requestAnimationFrame(count);
  });
}

test("the page's figures", async () => {
  const { page, cloud, home } = await startJourney();
  const chat = chatOf(page);
  await storeLongChat(home);

  await page.goto("/agent", { waitUntil: "commit" });
  const takesKeys = await shownAt(page, "textarea:focus");
  await shows(chat.button(/^Model: orvanta/));
  const firstLoad = await page.evaluate(() =>
    (performance.getEntries() as PerformanceResourceTiming[]).reduce(
      (sum, entry) => sum + (entry.decodedBodySize ?? 0),
      0,
    ),
  );
  const built = await Promise.all((await filesUnder(join(import.meta.dirname, "../dist"))).map((path) => stat(path)));
  report("first load", firstLoad / MB, "MB", "at most 1.5");
  report("whole page", built.reduce((sum, { size }) => sum + size, 0) / MB, "MB", "at most 16");
  report("the composer takes keys after", takesKeys, "ms", "at most 1000");

  const clicked = await chat
    .button(/^The long one/)
    .first()
    .evaluate((row: HTMLElement) => {
      const now = performance.now();
      row.click();
      return now;
    });
  const opened = await shownAt(page, "[aria-label=Conversation]", `all on invoice ${MESSAGES / 2}.`);
  report(`a chat of ${MESSAGES} messages opens in`, opened - clicked, "ms", "at most 1000");

  cloud.willAnswer({ text: `Streaming. ${PARAGRAPH.repeat(100)}`, wordMs: 1000 / WORDS_A_SECOND });
  await chat.send("Tell me everything");
  await chat.says("Streaming.");
  const paragraphs = () => chat.conversation.locator(".prose").last().locator("ul").count();
  const before = await paragraphs();
  const watched = page.evaluate(watchFrames, MEASURED_MS);
  await page.keyboard.type("Typing goes on while the answer is being written", { delay: 120 });
  const { rate, delays } = await watched;
  const words = ((await paragraphs()) - before) * PARAGRAPH.trim().split(/\s+/).length;
  report("words a second streaming into it", (1000 * words) / MEASURED_MS, "", `asked for ${WORDS_A_SECOND}`);
  report("frames a second meanwhile", rate, "", "at least 55");
  report("from a key to its frame, middle case", delays[delays.length >> 1] ?? Number.NaN, "ms", "");
  report("from a key to its frame, worst case", delays.at(-1) ?? Number.NaN, "ms", "");
});
