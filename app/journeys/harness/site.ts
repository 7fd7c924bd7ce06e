// A site for the task's browser, and what a person does with it in the Browser panel.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { PATIENCE_MS, shows } from "./index";

/** Each child of the body is a row of its own, so that a journey knows where in the picture it is. */
const ROW_PX = 40;
/** Tells a page's picture from the blank one before it. */
export const TINT = "<style>html { background: beige }</style>";
const HEAD = `<!doctype html><meta charset="utf-8">${TINT}<link rel="icon" href="/icon.svg">
  <style>body { margin: 0; font: 16px sans-serif }
    body > * { position: relative; display: block; box-sizing: border-box; width: 240px; height: ${ROW_PX}px; margin: 0 }
    script { display: none }</style>
  <script>let told = Promise.resolve();
    const did = (what) => { told = told.then(() => fetch("/did?" + encodeURIComponent(what))) };</script>`;
const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1" fill="teal"/></svg>';

/** A page may call did("words"), for which `did` waits. Paths that end in ".csv" are downloads. */
export async function startSite(pages: Record<string, string>) {
  const done: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    const [path = "", query = ""] = url.split("?");
    if (path === "/did") done.push(decodeURIComponent(query));
    if (path === "/icon.svg") response.writeHead(200, { "Content-Type": "image/svg+xml" }).end(ICON);
    else if (path.endsWith(".csv")) response.writeHead(200, { "Content-Disposition": "attachment" }).end("a,b");
    else response.writeHead(200, { "Content-Type": "text/html" }).end(HEAD + (pages[path] ?? ""));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close().closeAllConnections());
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    done,
    did: (what: string) => expect.poll(() => done, { timeout: PATIENCE_MS }).toContain(what),
  };
}

type Holding = Window & { pictures?: { held?: Promise<void>; release?(): void } };

/** Runs in the window. */
function holdIfFitted(canvas: HTMLCanvasElement) {
  const { pictures } = window as Holding;
  if (!pictures) {
    const holding: Holding["pictures"] = {};
    const decode = window.createImageBitmap.bind(window);
    const createImageBitmap = (jpeg: Blob) => decode(jpeg).finally(() => holding.held);
    Object.assign(window, { pictures: holding, createImageBitmap });
    return false;
  }
  const { width, height, clientWidth, clientHeight } = canvas;
  const [, , blue = 255, alpha] = canvas.getContext("2d")?.getImageData(0, height - 1, 1, 1).data ?? [];
  if (width !== clientWidth || height !== clientHeight || alpha !== 255 || blue <= 200 || blue >= 245) return false;
  pictures.held = new Promise((resolve) => {
    pictures.release = resolve;
  });
  return true;
}

export function browserOf(page: Page) {
  const panel = page.getByRole("region", { name: "Browser", exact: true });
  const canvas = panel.getByRole("img", { name: /^Web page: / });
  const button = (name: string) => panel.getByRole("button", { name, exact: true });

  /**
   * Acts on a page that has been drawn, before which it would lose a click, and whose picture fills the panel: a
   * point of the one is that point of the other. That picture stays until the act is over, since those on their way
   * may be of a size that the panel had a moment ago.
   */
  async function onFitted(act: () => Promise<unknown>) {
    await expect.poll(() => canvas.evaluate(holdIfFitted), { timeout: PATIENCE_MS }).toBe(true);
    await act();
    await page.evaluate(() => (window as Holding).pictures?.release?.());
  }

  return {
    panel,
    canvas,
    button,
    onFitted,
    address: panel.getByRole("combobox", { name: "Address", exact: true }),
    typing: panel.getByRole("textbox", { name: "Type into the page" }),
    says: (text: string | RegExp) => shows(panel.getByText(text)),
    toggle: () => page.getByTitle(/^This task's own browser/).click(),

    async showing(title: string) {
      await shows(panel.getByRole("img", { name: `Web page: ${title}`, exact: true }));
      await shows(button("Reload"));
      await onFitted(async () => {});
    },

    /** Rows count from 0. */
    async click(row: number, { x = 20, ...options }: { x?: number; button?: "right"; clickCount?: number } = {}) {
      await onFitted(() => canvas.click({ position: { x, y: row * ROW_PX + 10 }, ...options }));
    },
  };
}
