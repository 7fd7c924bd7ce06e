// The files in documents/ were written by LibreOffice. Without a window it freezes no rows: that was added by hand.
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { cp, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import JSZip from "jszip";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { PreviewResponse } from "../src/api/wire";
import { gate, gone, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const documents = join(import.meta.dirname, "documents");

function filesOf(page: Page) {
  const panel = page.getByRole("region", { name: "Files", exact: true });
  const press = (name: string) => panel.getByRole("button", { name, exact: true }).click();
  return {
    panel,
    press,
    says: (text: string | RegExp) => shows(panel.getByText(text)),
    toggle: () => page.getByTitle(/^Files: /).click(),
    /** From the folder to the file, and back. */
    async visit(path: string, check: () => Promise<unknown>) {
      await panel.getByTitle(`Show ${path}`, { exact: true }).click();
      await check();
      await press("Back to folder");
    },
  };
}

test("a folder is browsed, and its plain files are shown", async () => {
  const { page, cloud, folder, problems } = await startJourney();
  const chat = chatOf(page);
  const { panel, press, says, toggle, visit } = filesOf(page);
  const write = (name: string, text: string | Buffer) => writeFile(join(folder, name), text);
  const listing = gate();
  await page.route("**/agent/files?*", (route) => listing.opened.then(() => route.continue()), { times: 1 });
  await chat.open();
  await toggle();
  await says("Reading the folder…");
  await look(page, "files-loading");
  listing.open();
  await says("This folder is empty.");
  await look(page, "files-empty");

  await mkdir(join(folder, "notes"));
  await write("rates.csv", `Country,Note\nPortugal,"23, ""normal"""\n${"Spain,21\n".repeat(600)}`);
  await write("bank.csv", Buffer.from("Text;Betrag\nGebühr;-69,00\n", "latin1"));
  await write("dump.txt", "a\0b");
  await write("mark.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="40"><circle r="40"/></svg>');
  await write("site.html", "<h1>First</h1>");
  await write("gone.txt", "soon");
  cloud.willAnswer({ calls: [["write", { path: "notes/findings.md", content: "# What went wrong\n\nThe cents." }]] });
  cloud.willAnswer("Written.");
  await chat.send("Write it down");
  await chat.button("Allow once").or(chat.conversation.getByText("Written.")).first().click();
  await chat.says("Written.");
  await chat.idle();
  await shows(panel.getByRole("img", { name: "Holds files changed in this task" }));
  await look(page, "files-folder");

  await visit("rates.csv", async () => {
    await shows(panel.getByRole("cell", { name: '23, "normal"' }));
    await says("Showing the first 500 rows");
  });
  await visit("bank.csv", async () => {
    await shows(panel.getByRole("cell", { name: "Gebühr", exact: true }));
    await shows(panel.getByRole("cell", { name: "-69,00", exact: true }));
  });
  await visit("dump.txt", () => says("This .txt file holds binary data the panel has no reader for."));
  await visit("mark.svg", () =>
    expect
      .poll(() => panel.getByAltText("mark.svg").evaluate((image: HTMLImageElement) => image.naturalWidth))
      .toBe(90),
  );
  await visit("site.html", async () => {
    const site = panel.getByTitle("Preview of site.html").contentFrame();
    await shows(site.getByText("First"));
    await write("site.html", "<h1>Second</h1>");
    await expect.poll(() => site.getByText("Second").count()).toBe(1);
    await write("site.html", '<h1>Sales</h1><script src="https://cdn.example/chart.js"></script>');
    await says("Parts of this page are missing: they come from the web");
    await look(page, "files-page-without-web");
    expect(problems.splice(0).join()).toContain("Content Security Policy");
    await write("site.html", "<h1>Third</h1>");
    await gone(panel.getByText("Parts of this page are missing"));
    await press("Show the source");
    await says("<h1>Third</h1>");
  });
  await page.route("**/agent/file?*", (route) => rm(join(folder, "gone.txt")).then(() => route.continue()), {
    times: 1,
  });
  await visit("gone.txt", async () => {
    await shows(panel.getByRole("alert"));
    await look(page, "files-failed");
  });

  await panel.getByTitle("Open the folder notes").click();
  await panel.getByTitle("Show notes/findings.md").click();
  await press("Close panel");
  await gone(panel);
  await toggle();
  await shows(panel.getByRole("heading", { name: "What went wrong" }));
  await look(page, "files-markdown");
});

// That it keeps what it stores is shown in the real window's tests: this browser keeps nothing for frames.
test("a built site works in its frame", async () => {
  const { page, folder } = await startJourney();
  const { panel, press, toggle } = filesOf(page);
  await mkdir(join(folder, "site/assets"), { recursive: true });
  await writeFile(join(folder, "site/index.html"), '<script type="module" src="/assets/app.js"></script>');
  await writeFile(join(folder, "site/data.json"), '{"buy":"milk"}');
  const app = 'document.body.append("Buy " + (await (await fetch("data.json")).json()).buy);';
  await writeFile(join(folder, "site/assets/app.js"), app);
  await chatOf(page).open();
  await toggle();
  await panel.getByTitle("Open the folder site").click();
  await panel.getByTitle("Show site/index.html", { exact: true }).click();
  const site = panel.getByTitle("Preview of site/index.html").contentFrame();
  await shows(site.getByText("Buy milk"));
  await press("Reload the page");
  await shows(site.getByText("Buy milk"));
});

test("a page in a tab of the browser keeps what it stores, and calls nobody", async () => {
  const { page, folder, ask } = await startJourney();
  const calls: Buffer[] = [];
  const listener = createSocket("udp4", (call) => calls.push(call)).bind(0, "127.0.0.1");
  onTestFinished(() => void listener.close());
  await once(listener, "listening");
  const script = `
    localStorage.visits = Number(localStorage.visits ?? 0) + 1;
    const call = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${listener.address().port}" }] });
    call.onicecandidate = ({ candidate }) => candidate || document.body.append("Visit " + localStorage.visits);
    call.createDataChannel("");
    call.setLocalDescription();`;
  await writeFile(join(folder, "page.html"), `<body><script>${script}</script>`);
  const { url } = await ask<PreviewResponse>("POST", "/api/v1/agent/preview", { workspace: folder, path: "page.html" });
  await page.goto(url);
  const shown = page.getByTitle("The page").contentFrame();
  await shows(shown.getByText("Visit 1"));
  await page.reload();
  await shows(shown.getByText("Visit 2"));
  expect(calls).toEqual([]);
});

test("documents are drawn, and damaged ones say so", async () => {
  const { page, folder } = await startJourney();
  const { panel, says, toggle, visit } = filesOf(page);
  await cp(documents, folder, { recursive: true });
  for (const name of ["report.pdf", "report.docx", "ledger.xlsx", "review.pptx"]) {
    await writeFile(join(folder, `cut-${name}`), (await readFile(join(documents, name))).subarray(0, 900));
  }
  const swollen = new JSZip().file("word/document.xml", Buffer.alloc(65 * 1024 ** 2, " "));
  await writeFile(
    join(folder, "swollen.docx"),
    await swollen.generateAsync({ type: "nodebuffer", compression: "DEFLATE", compressionOptions: { level: 1 } }),
  );
  await chatOf(page).open();
  await toggle();

  await visit("review.pptx", async () => {
    await says("Begin with the cents.");
    await says("Not drawn here: a chart.");
    await says("· hidden in the show");
    await says("2.Run the tests");
    await shows(panel.getByRole("cell", { name: "Atelier Brun" }));
    await look(page, "files-slides");
  });
  await visit("report.pdf", async () => {
    await says("Harbour Books");
    await look(page, "files-pdf");
    await panel.getByLabel("Page number, 1 to 2").fill("9");
    await page.keyboard.press("Enter");
    await says("The second page");
    await expect.poll(() => panel.getByLabel("Page number, 1 to 2").inputValue()).toBe("2");
  });
  await visit("report.docx", async () => {
    await shows(panel.getByRole("cell", { name: "Atelier Brun" }));
    expect(await panel.getByRole("link").allTextContents()).toEqual(["the terms"]);
    expect(await panel.getByText("the terms").evaluate((run) => getComputedStyle(run).color)).toBe("rgb(0, 0, 128)");
    await look(page, "files-word");
  });
  await visit("ledger.xlsx", async () => {
    await panel.getByRole("cell", { name: "5,412.00 €" }).click();
    await says("B6 =SUM(B3:B5)");
    await look(page, "files-workbook");
    await panel.getByRole("tab", { name: "Days" }).click();
    await panel.getByRole("cell", { name: "Day 1", exact: true }).click();
    for (let row = 0; row < 90; row++) await page.keyboard.press("ArrowDown");
    await says("A92 Day 91");
    await shows(panel.getByRole("cell", { name: "Day 91" }));
    await gone(panel.getByRole("cell", { name: "Day 1", exact: true }));
    await shows(panel.getByRole("cell", { name: "Orders" }));
    await look(page, "files-workbook-frozen");
  });
  await visit("cut-ledger.xlsx", () => says("The panel could not read this .xlsx file"));
  await page.route("**/agent/sheet?*", (route) => route.fulfill({ status: 422 }));
  await visit("ledger.xlsx", async () => {
    await panel.getByRole("tab", { name: "Days" }).click();
    await says("Showing the first 500 rows — the sheet continues.");
  });

  await visit("locked.pdf", () => says("it is protected with a password"));
  await visit("cut-report.pdf", () => says("cut-report.pdf could not be drawn"));
  await visit("cut-report.docx", () => says("Neither Word reader could read cut-report.docx"));
  await visit("swollen.docx", () => says("it unpacks to more than can be shown here"));
  await visit("cut-review.pptx", async () => {
    await says("The panel could not read this .pptx file");
    await look(page, "files-damaged");
  });
});

test("a command's server is previewed without the window's cookie, typed into and stopped", async () => {
  const { page, cloud, folder } = await startJourney();
  const chat = chatOf(page);
  const panel = page.getByRole("region", { name: "App", exact: true });
  await writeFile(
    join(folder, "serve.cjs"),
    `const server = require("http").createServer((asked, answer) => answer.end("Cookie: " + (asked.headers.cookie ?? "none")));
     server.listen(0, "127.0.0.1", () => console.log("http://127.0.0.1:" + server.address().port));
     process.stdin.on("data", (line) => console.log("heard " + line)).on("end", process.exit);`,
  );
  cloud.willAnswer({ calls: [["bash", { command: "node serve.cjs", run_in_background: true }]] }, "It runs.");
  await chat.open();
  await chat.send("Serve it");
  await chat.press("Allow once");
  await shows(panel.getByTitle("The running app").contentFrame().getByText("Cookie: none"));
  await panel.getByRole("radio", { name: "Terminal" }).click();
  await panel.getByLabel("Terminal input").fill("hello");
  await page.keyboard.press("Enter");
  await shows(panel.getByText("heard hello"));
  await look(page, "files-app");
  await panel.getByTitle("Stop this command").click();
  await shows(panel.getByText("0 running"));
});
