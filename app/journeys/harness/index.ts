// A journey drives the built page in Chromium, against the real desktop server and the real engine, in a home folder
// of its own. Begin with startJourney.
import { once } from "node:events";
import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Locator, type Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { Cloud } from "./cloud";
import { sizes } from "./look";
import { buildFolder, Program } from "./programs";

export { type Answer, gate, never, person } from "./cloud";
export { look } from "./look";

const TOKEN = "the-journey's-token";
/** For the task's browser, whose requests the journey does not see. */
const OWN_SITES_ONLY = [
  "--host-resolver-rules=MAP *.test 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
  "--no-proxy-server",
];
export const PATIENCE_MS = Number(process.env.JOURNEY_PATIENCE_MS ?? 45_000);

interface JourneyOptions {
  /** "local" has a cloud of their own, and no account. */
  account?: "signed-in" | "signed-out" | "local";
  /** Leaves the first steps and the tour to be done. */
  firstStart?: boolean;
  /** For both programs. */
  env?: Record<string, string>;
  /** What its cloud answers otherwise from the start on: `routes`. */
  cloud?: Record<string, unknown>;
}

export type Journey = Awaited<ReturnType<typeof startJourney>>;

/** Everything ends with the test. The page is still empty: `await page.goto("/agent")`. */
export async function startJourney({ account = "signed-in", firstStart, env, cloud: routes }: JourneyOptions = {}) {
  const home = await realpath(await mkdtemp(join(tmpdir(), "journey-")));
  // These run last to first.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 10 }));
  /** Where Palvo works unless another folder is chosen. */
  const folder = join(home, "Desktop");
  await mkdir(folder);

  const cloud = new Cloud();
  cloud.signedIn = account !== "signed-out";
  Object.assign(cloud.routes, routes);
  await cloud.start();
  onTestFinished(() => cloud.stop());

  const { engine, server } = await startPrograms({ ...surroundings(home, cloud.url, account === "local"), ...env });
  const origin = `http://${server.address}`;

  /** Asks the server as the window would: to prepare something, or to see what has become of it. */
  async function ask<Answer = unknown>(method: string, path: string, body?: unknown): Promise<Answer> {
    const response = await fetch(origin + path, {
      method,
      headers: { Cookie: `token=${TOKEN}` },
      body: JSON.stringify(body),
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`);
    return text.trim() ? JSON.parse(text) : (undefined as Answer);
  }

  async function connect(path: string) {
    // Node's WebSocket takes headers; the browser's, whose type this has, does not.
    const socket = new WebSocket(`ws://${server.address}${path}`, { headers: { Cookie: `token=${TOKEN}` } } as never);
    await once(socket, "open");
    return socket;
  }

  // "system" lets look() switch the theme.
  await ask("PUT", "/api/v1/ui-state", {
    set: { theme: "system", "kovowenlo.welcome-tour.v3": firstStart ? null : "done" },
  });
  if (!firstStart) await ask("POST", "/api/v1/settings", { OnboardingVersion: 1 });

  return { ...(await openWindow(origin)), cloud, engine, server, home, folder, ask, connect };
}

function surroundings(home: string, cloud: string, local: boolean) {
  const account = { KOVOWENLO_ACCOUNT_HOST: cloud, KOVOWENLO_CONSOLE_HOST: cloud };
  return {
    HOME: home,
    PATH: process.env.PATH,
    LANG: "C.UTF-8",
    KOVOWENLO_CLOUD_BASE_URL: cloud,
    KOVOWENLO_CONFIG_URL: `${cloud}/config.json`,
    KOVOWENLO_UPDATE_URL: `${cloud}/release.json`,
    KOVOWENLO_HOOKS_ADDR: "127.0.0.1:0",
    ...(local ? { KOVOWENLO_API_KEY: "own-key" } : account),
  };
}

async function startPrograms(env: NodeJS.ProcessEnv) {
  const page = process.env.JOURNEY_PAGE ? ["--page", process.env.JOURNEY_PAGE] : [];
  const engine = new Program("kovowenlo", (port) => ({
    words: ["serve"],
    env: { ...env, KOVOWENLO_HOST: `127.0.0.1:${port}` },
  }));
  const server = new Program("desktop_server", (port) => ({
    words: ["--port", port, "--token", TOKEN, ...page, ...OWN_SITES_ONLY.flatMap((flag) => ["--browser-flag", flag])],
    env: { ...env, KOVOWENLO_HOST: engine.address },
  }));
  for (const program of [engine, server]) {
    onTestFinished(() => program.stop());
    await program.start();
  }
  return { engine, server };
}

async function openWindow(origin: string) {
  const browser = await chromium.launch({ executablePath: process.env.JOURNEY_BROWSER ?? "/usr/bin/chromium" });
  onTestFinished(() => browser.close());
  const context = await browser.newContext({
    baseURL: origin,
    viewport: sizes.wide,
    locale: "en-US",
    reducedMotion: "reduce",
    permissions: ["clipboard-read", "clipboard-write"],
  });
  context.setDefaultTimeout(PATIENCE_MS);
  await context.addCookies([{ name: "token", value: TOKEN, url: origin }]);

  /** Any that is left at the end fails the journey; one that is expected is taken out. */
  const problems = await watch(context);
  const page = await context.newPage();
  // As a person would, it reads what waits for it before it does anything: such a card takes no press at first.
  await page.addLocatorHandler(page.locator(".your-turn[inert]").first(), async () => {});
  onTestFinished(async ({ task }) => {
    if (task.result?.state === "fail") await page.screenshot({ path: join(buildFolder, "looks", "failed.png") });
    expect(problems, "errors in the console, and requests that would have left this machine").toEqual([]);
  });
  return { page, problems };
}

async function watch(context: BrowserContext) {
  const problems: string[] = [];
  context.on("weberror", (thrown) => problems.push(String(thrown.error().stack)));
  context.on("console", (message) => {
    // The browser's own remarks on a refusal or a closed port: the page has to cope with both.
    const remark = /^(Failed to load resource|WebSocket connection to)/.test(message.text());
    if (message.type() === "error" && !remark) problems.push(message.text());
  });
  await context.route(
    ({ protocol, hostname }) => protocol.startsWith("http") && !["127.0.0.1", "localhost"].includes(hostname),
    (route) => {
      problems.push(`asked for ${route.request().url()}`);
      return route.abort();
    },
  );
  return problems;
}

export const shows = (what: Locator) => what.first().waitFor();
export const gone = (what: Locator) => what.first().waitFor({ state: "hidden" });
export const usable = (what: Locator) => shows(what.and(what.page().locator(":enabled:not([aria-disabled=true])")));
export const hasFocus = (what: Locator) => what.and(what.page().locator(":focus")).waitFor();

/** For words that are there only for a moment, in which a busy machine may not get to look. */
export async function flashes(page: Page, text: string, act: () => Promise<unknown>) {
  const watch = await page.evaluateHandle((text) => {
    const watch = { seen: false };
    const observer = new MutationObserver(() => {
      watch.seen ||= document.body.textContent.includes(text);
    });
    observer.observe(document.body, { childList: true, characterData: true, subtree: true });
    return watch;
  }, text);
  await act();
  await expect.poll(() => watch.evaluate(({ seen }) => seen), { message: text }).toBe(true);
}
