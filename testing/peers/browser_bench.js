// Playwright's side of ./bench browser: PROGRAM SITE ROUNDS. Prints the median of each figure, as JSON.
import { chromium } from "playwright-core";

const [executablePath, site, rounds] = process.argv.slice(2);
const figures = {};

async function measure(name, work, before = () => {}, count = Number(rounds)) {
  const times = [];
  for (let round = 0; round < count; round++) {
    await before();
    const began = performance.now();
    await work();
    times.push(performance.now() - began);
  }
  figures[name] = times.sort((a, b) => a - b)[Math.floor(count / 2)];
}

let browser;
let page;
async function start() {
  browser = await chromium.launch({ executablePath, args: ["--disable-background-networking", "--no-proxy-server"] });
  page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await page.goto(`${site}/form`);
}
await measure("start to first page", start, () => browser?.close(), 3);

const form = () => page.goto(`${site}/form`);
await measure("list, form", () => page.locator("body").ariaSnapshot());
await measure("a JPEG", () => page.screenshot({ type: "jpeg", quality: 80 }));
await measure("40 keys", () => page.getByLabel("Field 1", { exact: true }).pressSequentially("a".repeat(40)), form);
for (const name of ["at once", "request", "new page"]) {
  const click = async () => {
    await page.getByRole("button", { name }).click();
    await page.getByText("Done").waitFor();
  };
  await measure(`click, ${name}`, click, form);
}
await page.goto(`${site}/table`);
await measure("list, table", () => page.locator("body").ariaSnapshot());
figures["kB of that list"] = (await page.locator("body").ariaSnapshot()).length / 1000;
await browser.close();
console.log(JSON.stringify(figures));
