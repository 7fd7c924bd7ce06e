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

    /** What a click and a key would have met of that button, at the moment at which its card appears. */
    met: (title: string, name: string) =>
      page.evaluateHandle(
        ({ title, name }) => {
          const met = { click: true, key: true, card: false };
          const observer = new MutationObserver(() => {
            const card = document.querySelector(`section[aria-label="${title}"]`);
            const button = [...(card?.querySelectorAll("button") ?? [])].find(
              ({ textContent }) => textContent === name,
            );
            if (!button) return;
            observer.disconnect();
            button.scrollIntoView({ block: "center" });
            const { x, y } = button.getBoundingClientRect();
            met.click = button.contains(document.elementFromPoint(x + 5, y + 5));
            button.focus();
            met.key = document.activeElement === button;
            met.card = true;
          });
          observer.observe(document.body, { childList: true, subtree: true });
          return met;
        },
        { title, name },
      ),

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
