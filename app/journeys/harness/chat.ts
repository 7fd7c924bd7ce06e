// What a person does in the chat.
import type { Page } from "playwright-core";
import { gone, hasFocus, shows, usable } from "./index";

export function chatOf(page: Page) {
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const field = page.getByRole("textbox", { name: "Message", exact: true });
  const conversation = page.getByRole("region", { name: "Conversation" });
  return {
    button,
    field,
    conversation,
    says: (text: string | RegExp) => shows(conversation.getByText(text)),
    idle: () => gone(button("Stop")),

    /** By keyboard. Unlike a click, a key does not wait for its button. */
    async press(name: string | RegExp) {
      await usable(button(name).last());
      await button(name).last().press("Enter");
    },

    /** The key leads from where the focus is to these buttons, one after the other. */
    async tabThrough(key: "Tab" | "Shift+Tab", names: (string | RegExp)[]) {
      for (const name of names) {
        await page.keyboard.press(key);
        await hasFocus(button(name));
      }
    },

    async open() {
      await page.goto("/agent");
      await shows(button(/^Model: orvanta/));
      // The panels begin anew when the folder is known.
      await shows(page.getByRole("main").getByTitle(/^\/.*\/Desktop$/));
    },

    async allowEverything() {
      await button(/^Permission mode/).click();
      await page.getByRole("menuitemradio", { name: /Bypass/ }).click();
      await shows(button(/^Permission mode: Bypass/));
    },

    async send(text: string) {
      await field.fill(text);
      await hasFocus(field);
      await usable(button("Run"));
      await page.keyboard.press("Enter");
      await shows(field.and(page.locator(":placeholder-shown")));
    },
  };
}
