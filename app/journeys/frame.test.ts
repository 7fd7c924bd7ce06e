import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { gone, hasFocus, look, shows, startJourney } from "./harness";

test("addresses lead to their pages, and preferences outlive the window", async () => {
  const { page, ask } = await startJourney();
  const address = () => page.url().replace(/^http:\/\/[^/]+/, "");

  await page.goto("/nowhere/at/all");
  await shows(page.getByRole("heading", { level: 1, name: "Palvo" }));
  await expect.poll(address).toBe("/agent");
  await shows(page.getByText("Tasks you give Palvo appear here."));
  await look(page, "frame-empty");

  await page.goto("/model?name=4");
  await expect.poll(address).toBe("/console?tab=models&model=4");
  await page.getByRole("dialog", { name: "4" }).getByRole("button", { name: "Close" }).click();
  // The address changes first; a page counts as the last one when it has been drawn.
  await page.waitForFunction(() => sessionStorage.getItem("kovowenlo.lastPage") === "/console?tab=models");
  await page.goto("/settings?section=appearance");
  await shows(page.getByRole("region", { name: "Appearance" }));
  await expect.poll(address).toBe("/console?tab=models");
  await page.getByRole("radio", { name: "Dark" }).click();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("dialog"));

  await page.getByRole("button", { name: "More" }).click();
  await expect
    .poll(() => ask("GET", "/api/v1/ui-state"))
    .toMatchObject({ values: { theme: "dark", "kovowenlo.sidebar.more": "true" } });
  await page.evaluate(() => localStorage.clear());
  await ask("POST", "/api/v1/settings", { LastHomeView: "console" });
  await page.goto("/");
  await shows(page.getByRole("link", { name: "Terminal" }));
  await shows(page.locator("html.dark"));
  await expect.poll(address).toBe("/console");

  await page.setViewportSize({ width: 700, height: 660 });
  await shows(page.getByRole("button", { name: "Show sidebar" }));
  await page.keyboard.press("Control+k");
  await hasFocus(page.getByRole("combobox", { name: "Search tasks" }));
});

test("without settings the start fails in words, and can be tried again", async () => {
  const { page } = await startJourney();
  await page.route("**/api/v1/settings", (route) => route.fulfill({ status: 500 }));
  await page.goto("/");
  await shows(page.getByText("Failed to fetch settings"));
  await look(page, "frame-failed");
  await page.unrouteAll();
  await page.getByRole("button", { name: "Restart the app UI" }).click();
  await shows(page.getByRole("link", { name: "Palvo" }));
});

test("the window's own functions are called, and the browser's gestures are off", async () => {
  const { page } = await startJourney();
  const calls: string[] = [];
  for (const name of ["ready", "drag", "doubleClick", "resize", "setNativeTheme", "setContextMenuItems"]) {
    await page.exposeFunction(name, (...values: unknown[]) => void calls.push([name, ...values].join(" ").trim()));
  }
  await page.addInitScript('KOVOWENLO_PLATFORM = "darwin"');
  await page.goto("/skills");
  await shows(page.getByRole("button", { name: "Search ⌘K" }));
  await page.getByRole("heading", { level: 1 }).dblclick();
  await page.setViewportSize({ width: 1000, height: 700 });
  const expected = ["ready", "setNativeTheme system", "drag", "doubleClick", "resize 1000 700"];
  await expect.poll(() => calls).toEqual(expect.arrayContaining(expected));

  await page.getByRole("button", { name: "Hide sidebar" }).click();
  await look(page, "frame-mac-closed");
  await page.emulateMedia({ colorScheme: "dark" });
  await shows(page.locator("html.dark"));

  await page.keyboard.press("Meta+,");
  const cancelled = (on: Locator, type: string, key?: string) =>
    on.evaluate(
      (element, { type, key }) =>
        !element.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true, cancelable: true })),
      { type, key },
    );
  const field = page.getByRole("searchbox", { name: "Search settings" });
  const close = page.getByRole("button", { name: "Close settings" });
  await page.evaluate(() => getSelection()?.removeAllRanges());
  for (const [type, key] of [["contextmenu"], ["keydown", "Backspace"]] as const) {
    expect([await cancelled(field, type, key), await cancelled(close, type, key)], type).toEqual([false, true]);
  }
  expect(await cancelled(field, "keydown", "F5")).toBe(true);
});
