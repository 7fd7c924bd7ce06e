import { expect, test } from "vitest";
import { gone, hasFocus, look, shows, startJourney } from "./harness";

test("a model is chosen by keyboard, by search and by filters, and the next task uses it", async () => {
  const { page, cloud } = await startJourney();
  const chooser = (id: string) => page.getByRole("button", { name: `Model: ${id}` });
  const picker = page.getByRole("dialog", { name: "Choose a model" });
  const search = picker.getByRole("combobox", { name: "Search models" });
  await page.goto("/agent");

  await chooser("orvanta-large").press("ArrowDown");
  await hasFocus(search);
  await look(page, "models-picker");
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await hasFocus(chooser("orvanta-small"));

  await page.keyboard.press("a");
  await hasFocus(search);
  await page.keyboard.type("cme labs");
  expect(await search.inputValue()).toBe("acme labs");
  await picker.getByRole("button", { name: "Thinking" }).click();
  await shows(picker.getByText("No model matches “acme labs”."));
  await picker.getByRole("button", { name: "Clear filters" }).click();
  await hasFocus(search);
  await picker.getByRole("button", { name: "Text only" }).click();
  expect(await picker.getByRole("option").allTextContents()).toEqual(["orvanta-small"]);
  await page.keyboard.press("Escape");
  await gone(picker);

  await page.getByRole("main").getByRole("textbox").last().fill("Hello");
  await page.keyboard.press("Enter");
  await expect.poll(() => cloud.chats[0]?.model).toBe("orvanta-small");
});

test("a cloud that lists no models runs the one that the person names", async () => {
  const { page, cloud } = await startJourney({ account: "local", cloud: { "/v1/models": 404 } });
  await page.goto("/agent");
  await shows(page.getByRole("heading", { name: "Your cloud gives no model list" }));
  await page.getByRole("textbox", { name: "Or name the model" }).fill("vendor/typo");
  await look(page, "models-unlisted");
  await page.keyboard.press("Enter");

  const chooser = page.getByRole("button", { name: "Model: vendor/typo" });
  await chooser.press("v");
  await shows(page.getByLabel("Search models").and(page.locator(":focus")));
  await page.keyboard.type("endor/chat-1");
  await page.getByRole("button", { name: "Use this name" }).click();
  await shows(page.getByRole("button", { name: "Model: vendor/chat-1" }));
  await page.getByRole("main").getByRole("textbox").last().fill("Hello");
  await page.keyboard.press("Enter");
  await expect.poll(() => cloud.chats[0]?.model).toBe("vendor/chat-1");
});

test("a cloud runs what the person names beside its list, as Azure wants it", async () => {
  const { page, cloud } = await startJourney({ account: "local" });
  await page.goto("/agent");
  await page.getByRole("button", { name: "Model: orvanta-large" }).press("ArrowDown");
  await hasFocus(page.getByRole("combobox", { name: "Search models" }));
  await page.keyboard.type("small");
  await page.getByRole("button", { name: "Use “small”" }).click();
  await shows(page.getByRole("button", { name: "Model: small" }));
  await page.getByRole("main").getByRole("textbox").last().fill("Hello");
  await page.keyboard.press("Enter");
  await expect.poll(() => cloud.chats[0]?.model).toBe("small");
});
