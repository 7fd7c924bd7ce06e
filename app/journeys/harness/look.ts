import { join } from "node:path";
import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { buildFolder } from "./programs";

export const sizes = { wide: { width: 1360, height: 960 }, narrow: { width: 900, height: 660 } };

const rules = ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa", "wcag22aa"];

/** Highlighted code and other people's documents have colours of their own; they say so with this attribute. */
const exempt = "[data-foreign]";

const MOST_CHECKS = 4;

async function check(page: Page) {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(axe.source);
  return page.evaluate(
    async ({ rules, exempt }) => {
      const options = { runOnly: rules, iframes: false, elementRef: true, resultTypes: ["violations" as const] };
      let changed = false;
      const changes = new MutationObserver(() => {
        changed = true;
      });
      changes.observe(document, { attributes: true, childList: true, subtree: true });
      const { violations } = await (window as unknown as { axe: typeof axe }).axe.run({ exclude: [exempt] }, options);
      changes.disconnect();
      // An open menu covers a part of some control under it; that one is measured where the menu is closed.
      const covered = (element?: Element) =>
        document.querySelector("[data-floating]") && !element?.closest("[data-floating]");
      const found = violations.flatMap(({ id, nodes }) =>
        nodes
          .filter(({ element }) => !(id === "target-size" && covered(element)))
          .map((node) => `${id}: ${node.html}\n${node.failureSummary}`),
      );
      return { found, changed };
    },
    { rules, exempt },
  );
}

/** A check takes many frames. What it finds in a page that changed under it may never have been there. */
async function findings(page: Page) {
  for (let checks = 1; ; checks++) {
    const { found, changed } = await check(page);
    if (found.length === 0 || !changed || checks === MOST_CHECKS) return found;
  }
}

const drawn = (page: Page) =>
  page.evaluate(async () => {
    await document.fonts.ready;
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  });

/** Checks what is shown against WCAG 2.2 AA, and saves build/looks/NAME-{light,dark}-{wide,narrow}.png. */
export async function look(page: Page, name: string) {
  const before = page.viewportSize() ?? sizes.wide;
  for (const [size, colorScheme] of [
    ["wide", "light"],
    ["wide", "dark"],
    ["narrow", "dark"],
    ["narrow", "light"],
  ] as const) {
    await page.setViewportSize(sizes[size]);
    await page.emulateMedia({ colorScheme });
    await drawn(page);
    await page.screenshot({ path: join(buildFolder, "looks", `${name}-${colorScheme}-${size}.png`) });
    // Each theme once and each size once.
    if ((size === "wide") === (colorScheme === "light"))
      expect.soft(await findings(page), `${name}, ${colorScheme}`).toEqual([]);
  }
  await page.setViewportSize(before);
  await drawn(page);
}
