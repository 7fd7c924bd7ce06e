// One errand from end to end: page, server, engine, tools for files, PDF and workbooks, the panel and the store.
import { copyFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { look, never, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const rows = [
  ["Customer", "Billed", "Paid", "Open"],
  ["Harbour Books", 1284, 1000, "=B2-C2"],
  ["Atelier Brun", 3910, 3500, "=B3-C3"],
  ["Total", "=SUM(B2:B3)", "=SUM(C2:C3)", "=SUM(D2:D3)"],
];

test("a workbook is made of a PDF and a CSV file, though the application is quit half-way", async () => {
  const { page, cloud, server, folder } = await startJourney();
  const chat = chatOf(page);
  const panel = page.getByRole("region", { name: "Files", exact: true });
  const lastSent = (count: number) => cloud.chats.at(-1)?.messages.slice(-count) ?? [];
  await copyFile(join(import.meta.dirname, "documents/report.pdf"), join(folder, "report.pdf"));
  await writeFile(join(folder, "paid.csv"), "Customer,Paid\nHarbour Books,1000\nAtelier Brun,3500\n");

  cloud.willAnswer(
    {
      calls: [
        ["read_pdf", { action: "view", path: "report.pdf", pages: "1" }],
        ["read_pdf", { action: "read", path: "report.pdf", pages: "1" }],
        ["read", { path: "paid.csv" }],
      ],
    },
    { text: "I have both lists.", until: never },
  );
  await chat.open();
  await chat.send("What is still open?");
  await chat.says("I have both lists.");
  expect(lastSent(4).map(({ role }) => role)).toEqual(["tool", "tool", "tool", "user"]);
  expect(JSON.stringify(lastSent(4))).toMatch(/3910.*Atelier Brun,3500.*data:image/);

  await page.goto("about:blank");
  await server.stop();
  await server.start();
  await chat.open();
  await page.getByRole("complementary").getByText("What is still open?").click();
  await chat.says("I have both lists.");

  cloud.willAnswer(
    { calls: [["spreadsheet", { action: "write", path: "open.xlsx", sheets: [{ name: "Open", rows }] }]] },
    { calls: [["view", { paths: ["open.xlsx"] }]] },
    "Two customers still owe money.",
  );
  await chat.send("Go on");
  await chat.says("Two customers still owe money.");
  await chat.idle();
  expect(JSON.stringify(cloud.chats.at(-1)?.messages)).toMatch(/Atelier Brun,3500.*Go on.*\| 5194 \| 4500 \| 694 \|/);
  await panel.getByRole("cell", { name: "694", exact: true }).click();
  await shows(panel.getByText("D4 =SUM(D2:D3)"));
  await look(page, "errand");
});
