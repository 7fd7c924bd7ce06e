import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gate, gone, hasFocus, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

async function writeSkill(folder: string, name: string, description: string) {
  await mkdir(join(folder, name), { recursive: true });
  await writeFile(
    join(folder, name, "SKILL.md"),
    `---\nname: ${name}\ndescription: ${description}\n---\nDo it well.\n`,
  );
}

test("a skill is written, changed, imported, run and deleted", async () => {
  const { page, home } = await startJourney();
  const { button, field, says, idle } = chatOf(page);
  const dialog = page.getByRole("dialog");
  const row = (name: string) => page.getByRole("group", { name, exact: true });
  await writeSkill(join(home, ".codex/skills"), "receipts", "Files scanned receipts. Use when there are new scans.");
  await writeSkill(join(home, ".codex/skills"), "weekly-digest-merged", "Another digest.");

  await page.goto("/skills");
  await button("New skill").click();
  await hasFocus(dialog.getByRole("textbox", { name: "Description" }));
  await page.keyboard.type("Write the weekly digest of merged pull requests. Use when it is Friday.");
  expect(await dialog.getByRole("textbox", { name: "Name" }).inputValue()).toBe("weekly-digest-merged");
  await look(page, "skills-new");
  await button("Create skill").click();

  const editor = dialog.getByRole("textbox", { name: "SKILL.md" });
  const scaffold = await editor.inputValue();
  await editor.fill("no heading at all");
  await button("Save").click();
  await shows(dialog.getByRole("alert"));
  await page.keyboard.press("Escape");
  await look(page, "skills-editor");
  await editor.fill(`${scaffold}\nBegin with the fixes.\n`);
  await button("Save").click();
  await shows(dialog.getByText("Saved. The change applies from the next message."));
  expect(await readFile(join(home, ".kovowenlo/skills/weekly-digest-merged/SKILL.md"), "utf8")).toContain("the fixes");

  await button("Test run").click();
  await expect.poll(() => field.inputValue()).toBe("/weekly-digest-merged ");
  await hasFocus(field);
  await shows(button(/^Model: orvanta/));
  await chatOf(page).send("/weekly-digest-merged for last week");
  await says("Done.");
  await idle();
  await page.getByRole("link", { name: "Skills" }).click();
  await shows(row("weekly-digest-merged").getByText("1 use this week"));
  await row("weekly-digest-merged").getByRole("button", { name: "View" }).click();
  await shows(dialog.getByText("1 recorded load in total."));
  await look(page, "skills-details");
  await page.keyboard.press("Escape");

  await button("Import 2 available").click();
  await shows(dialog.getByText("weekly-digest-merged → weekly-digest-merged-codex"));
  await look(page, "skills-import");
  await button("Import 2").click();
  await shows(dialog.getByText("imported receipts · imported weekly-digest-merged as weekly-digest-merged-codex"));
  await page.keyboard.press("Escape");

  const answer = gate();
  await page.route("**/skills/toggle", (route) => answer.opened.then(() => route.fulfill({ status: 500 })), {
    times: 1,
  });
  await page.getByRole("switch", { name: "Disable receipts" }).click();
  await shows(page.getByRole("switch", { name: "Enable receipts" }));
  await look(page, "skills");
  answer.open();
  await shows(page.getByRole("alert").getByText("That did not work."));
  await shows(page.getByRole("switch", { name: "Disable receipts" }));

  await button("More actions for receipts").click();
  await page.getByRole("menuitem", { name: "Delete skill…" }).click();
  await button("Delete").click();
  await gone(row("receipts"));
});

test("many skills are grouped and searched, also beside a task", async () => {
  const { page, home, folder } = await startJourney();
  const { button, field, open } = chatOf(page);
  for (let number = 1; number <= 45; number++) {
    await writeSkill(join(home, ".kovowenlo/skills"), `sums-${number}`, `Adds up column ${number} of the ledger.`);
  }
  await mkdir(join(home, ".kovowenlo/skills/broken"));
  await writeFile(join(home, ".kovowenlo/skills/broken/SKILL.md"), "nothing");
  await writeSkill(join(folder, ".kovowenlo/skills"), "house-style", "Writes as we do in this project.");

  await page.goto("/skills");
  await shows(page.getByText(/^Showing 40 of/));
  await look(page, "skills-many");
  await page.keyboard.press("Control+k");
  await hasFocus(page.getByRole("searchbox"));
  await page.keyboard.type("zebra");
  await button("Clear the search and filters").click();
  await button(/^Show \d+ more$/).click();
  await shows(button("sums-45"));

  await open();
  await button("Skills").click();
  await shows(page.getByRole("region", { name: "This project" }));
  await look(page, "skills-panel");
  await page.getByRole("group", { name: "house-style" }).getByRole("button", { name: "Use", exact: true }).click();
  await expect.poll(() => field.inputValue()).toBe("/house-style ");

  const answer = gate();
  await page.route("**/skills?*", (route) => answer.opened.then(() => route.fulfill({ status: 500 })));
  await page.goto("/skills");
  await shows(page.getByText("Loading skills…"));
  await look(page, "skills-loading");
  answer.open();
  await shows(page.getByText("Could not load the skills."));
  await look(page, "skills-failed");
  // The real list is never empty: some skills ship with the program.
  const json = { skills: [], diagnostics: [], dir: "/home/mira/.kovowenlo/skills", usedThisWeek: 0 };
  await page.route("**/skills?*", (route) => route.fulfill({ json }));
  await page.reload();
  await shows(page.getByText("No skills installed yet."));
  await look(page, "skills-empty");
});
