import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Permissions } from "@/api/permissions";
import type { UpdateStatus } from "@/api/update";
import { flashes, gate, gone, hasFocus, look, person, shows, startJourney } from "./harness";

/** What a Mac would say; this machine can't be brought to. */
const onMac: Permissions = {
  platform: "macOS",
  allGranted: false,
  canRelaunch: true,
  permissions: [
    {
      id: "screen-recording",
      required: false,
      name: "Screen Recording",
      enables: "Lets Palvo see the screen while a task uses another app.",
      status: "not-granted",
      settingsUrl: "x-apple.systempreferences:",
      restartMayHelp: true,
    },
    {
      id: "accessibility",
      required: false,
      name: "Accessibility",
      enables: "Lets Palvo click and type for you.",
      status: "granted",
    },
  ],
};

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function openedBy(page: Page, name: string) {
  const [opened] = await Promise.all([page.context().waitForEvent("page"), button(page, name).click()]);
  await opened.waitForURL(/^http/);
  const { searchParams } = new URL(opened.url());
  await opened.close();
  return searchParams;
}

test("the first start: an account, the permissions, the tour; then out and in again", async () => {
  const { page, cloud, ask } = await startJourney({ account: "signed-out", firstStart: true });
  await page.route("**/api/v1/permissions", (route) => route.fulfill({ json: onMac }));
  await page.goto("/");
  await shows(page.getByRole("heading", { name: "Welcome to Kovo Wenlo!" }));
  await look(page, "first-intro");
  await button(page, "Continue").press("Enter");

  expect((await openedBy(page, "Sign up")).get("signup")).toBe("true");
  await shows(button(page, "Finish in your browser…"));
  await look(page, "first-account");
  cloud.signedIn = true;

  await shows(page.getByRole("group", { name: "Permissions to allow" }));
  await page.route("**/api/v1/settings", (route) => route.fulfill({ status: 500 }));
  await button(page, "Set up later").click();
  await shows(page.getByText("Unable to save setup. Please try again."));
  await look(page, "first-permissions");
  await page.unroute("**/api/v1/settings");
  await button(page, "Try again").click();

  const tour = page.getByRole("dialog", { name: "Welcome tour" });
  await hasFocus(button(page, "Next"));
  expect(await ask("GET", "/api/v1/settings")).toMatchObject({ settings: { OnboardingVersion: 1 } });
  await look(page, "tour-start");
  for (const title of ["Palvo", "Your tasks", "Console", "Connections"]) {
    await page.keyboard.press("ArrowRight");
    await shows(tour.getByRole("heading", { name: title }));
  }
  await page.waitForURL("/connections");
  await look(page, "tour-connections");
  await page.keyboard.press("Escape");
  await gone(tour);
  await page.waitForURL("/agent");

  await page.getByRole("button", { name: "Account menu" }).click();
  await shows(page.getByRole("menu").getByText(person.email));
  await shows(page.getByRole("menu").getByText("Personal · Standard"));
  await look(page, "account-menu");
  await page.getByRole("menuitem", { name: "Log out" }).click();
  await hasFocus(button(page, "Log out"));
  await look(page, "account-log-out");
  cloud.signedIn = false;
  await page.keyboard.press("Enter");

  await shows(page.getByRole("heading", { name: "Sign in to continue" }));
  expect((await openedBy(page, "Sign in with Orvanta")).get("launch")).toBe("true");
  await shows(button(page, "I have finished signing in"));
  await look(page, "sign-in");
  cloud.signedIn = true;
  await shows(page.getByRole("link", { name: "Palvo" }));
});

test("with a cloud of their own, nobody is asked for an account or offered one", async () => {
  const { page } = await startJourney({ account: "local", firstStart: true });
  await page.route("**/api/v1/permissions", (route) => route.fulfill({ json: { platform: "Linux", permissions: [] } }));
  const engine = gate();
  await page.route("**/api/me", (route) => engine.opened.then(() => route.continue()));
  await page.goto("/");
  await shows(page.getByRole("heading", { name: "Starting Kovo Wenlo…" }));
  await look(page, "starting");
  engine.open();
  await shows(page.getByText("powered by the models of your own cloud"));
  await button(page, "Continue").click();
  await button(page, "Skip tour").click();

  await page.getByRole("button", { name: "Account menu" }).click();
  await shows(page.getByRole("menu"));
  expect(await page.getByRole("menuitem", { name: /Log out|API keys|billing/ }).count()).toBe(0);
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await shows(page.getByText("there is no account to sign in to"));
  expect(
    await page
      .getByRole("dialog")
      .getByText(/Log out|Manage billing/)
      .count(),
  ).toBe(0);
});

test("bad days: the account service is down, a workspace has gone, reports don't arrive", async () => {
  const { page, cloud, ask } = await startJourney();
  cloud.routes["/api/me"] = 500;
  await page.goto("/agent");
  await shows(page.getByRole("link", { name: "Palvo" })); // chats work without that service

  cloud.routes["/api/me"] = person;
  await ask("POST", "/api/v1/settings", { CloudWorkspaceID: "old", CloudWorkspaceName: "Old firm" });
  await page.reload();
  await shows(page.getByText("You no longer have access to Old firm"));
  await page.keyboard.press("Escape");
  await look(page, "workspace-revoked");
  await button(page, "Switch to default workspace").click();
  await gone(page.getByRole("alertdialog"));
  expect(await ask("GET", "/api/v1/settings")).toMatchObject({
    settings: { CloudWorkspaceID: "", OnboardingVersion: 1 },
  });

  // The engine would say this only after days.
  const json = { ok: false, reason: "Your organisation requires usage reports.", deadlineAt: "2026-03-02T09:00:00Z" };
  await page.route("**/api/compliance", (route) => route.fulfill({ json }));
  await page.reload();
  await shows(page.getByText("Reporting has been failing since before"));
  await look(page, "compliance");
  await page.unroute("**/api/compliance");
  await button(page, "Try again").click();
  await shows(page.getByRole("link", { name: "Palvo" }));
});

test("the settings, and an update from its notice to its demand", async () => {
  const { page, ask } = await startJourney();
  // A build of the tree never updates itself, so a released one is played here.
  const notes = "## Faster\n- Chats open **at once**\n- The [finder](https://orvanta.example) folds case";
  const update: UpdateStatus = {
    state: "available",
    currentVersion: "1.4.0",
    latest: { version: "1.5.0", notes },
    canInstall: true,
  };
  await page.route("**/api/v1/update", (route) => route.fulfill({ json: update }));
  await page.route("**/api/v1/update/install", (route) => {
    return route.fulfill({ json: Object.assign(update, { state: "downloading", progress: { percent: 40 } }) });
  });
  await page.route("**/api/v1/permissions", (route) => route.fulfill({ json: onMac }));
  await page.goto("/agent");
  await shows(page.getByText("Update available — 1.5.0"));
  await look(page, "update-notice");

  const dialog = page.getByRole("dialog", { name: "Settings" });
  const open = (name: string) => dialog.getByRole("navigation").getByRole("button", { name }).click();
  await button(page, "Settings").press("Enter");
  await hasFocus(dialog.getByRole("searchbox"));
  await shows(dialog.getByText("mira@example.org · wallet $42.50"));
  await look(page, "settings-account");
  await button(page, "Log out").click();
  await hasFocus(page.getByRole("alertdialog").getByRole("button", { name: "Log out" }));
  await page.keyboard.press("Escape");
  await gone(page.getByRole("alertdialog"));

  await open("General");
  await flashes(page, "Saved", () => dialog.getByRole("button", { name: "Console" }).click());
  await open("Updates");
  await dialog.getByRole("radio", { name: "Beta" }).click();
  await expect
    .poll(() => ask("GET", "/api/v1/settings"))
    .toMatchObject({ settings: { UpdateChannel: "beta", LastHomeView: "console" } });
  await button(page, "Download and install").click();
  await shows(dialog.getByRole("progressbar", { name: "Download progress" }));
  await look(page, "settings-updates");
  await open("Permissions");
  await shows(dialog.getByText("Allow Screen Recording so Palvo can work in other apps for you."));
  await look(page, "settings-permissions");
  await open("Help");
  await look(page, "settings-help");
  await dialog.getByRole("button", { name: "Settings and rules" }).click();
  await dialog.getByRole("button", { name: "hook", exact: true }).click();
  await shows(dialog.getByText("A hook is a shell command of yours"));
  expect(await dialog.getByRole("button", { name: "package.json" }).count(), "a file of the person's").toBe(0);

  await dialog.getByRole("searchbox").fill("dark");
  await shows(dialog.getByRole("radiogroup", { name: "Theme" }));
  await dialog.getByRole("searchbox").fill("dark wallet");
  await shows(dialog.getByText("No setting matches."));
  await page.keyboard.press("Escape");
  await hasFocus(button(page, "Settings"));

  const required = { message: "This version can no longer reach the cloud.", minimumVersion: "1.5.0" };
  Object.assign(update, { state: "ready", runningTasks: 2, required });
  await shows(page.getByText("This is Kovo Wenlo 1.4.0; 1.5.0 or newer is needed."));
  await gone(page.getByRole("link", { name: "Palvo" }));
  await look(page, "update-required");
});
