// The page's addresses. A page is the `component` of its route, and has its title and link in pages.ts.
import { createRootRoute, createRoute, createRouter, redirect } from "@tanstack/react-router";
import { openSettings, settingsSections } from "@/account";
import { cache } from "@/api/cache";
import { withParams } from "@/api/request";
import { settingsQuery } from "@/api/settings";
import { ConnectionsPage } from "@/connections";
import { ConsolePage } from "@/console";
import { prefs } from "@/lib/prefs";
import { ONBOARDING_VERSION, OnboardingPage } from "@/onboarding";
import { ScheduledPage } from "@/schedules";
import { SkillsPage } from "@/skills";
import { TaskSessions } from "@/tasks";
import { TerminalPage } from "@/terminal";
import { AppError, Root } from "./Root";

type Search = Record<string, unknown>;

/** Keeps these search parameters, where they are not empty. */
const keeping =
  <Name extends string>(...names: Name[]) =>
  (search: Search) =>
    Object.fromEntries(names.map((name) => [name, search[name] || undefined])) as { [Key in Name]?: string };

const root = createRootRoute({ component: Root, errorComponent: AppError });
const getParentRoute = () => root;

const consoleTabs = ["overview", "models", "api"] as const;

const pages = [
  // The chat view is a part of the layout, so that it goes on while another page is shown.
  createRoute({ getParentRoute, path: "/agent", validateSearch: keeping("chat") }),

  createRoute({ getParentRoute, path: "/scheduled", component: ScheduledPage, validateSearch: keeping("focus") }),

  createRoute({
    getParentRoute,
    path: "/console",
    component: ConsolePage,
    validateSearch: (search: Search): { tab?: (typeof consoleTabs)[number]; model?: string } => ({
      tab: consoleTabs.find((tab) => tab === search.tab),
      ...keeping("model")(search),
    }),
  }),

  createRoute({ getParentRoute, path: "/connections", component: ConnectionsPage }),

  createRoute({ getParentRoute, path: "/skills", component: SkillsPage }),

  createRoute({ getParentRoute, path: "/terminal", component: TerminalPage }),

  createRoute({
    getParentRoute,
    path: "/onboarding",
    component: OnboardingPage,
    async beforeLoad() {
      const settings = await cache.ensureQueryData(settingsQuery).catch(() => undefined); // the last step will say so
      if (settings && settings.OnboardingVersion >= ONBOARDING_VERSION)
        throw redirect({ href: "/agent", replace: true });
    },
  }),
];

/** An address that only leads to another, and leaves no trace in the history. */
const leading = <Path extends string>(
  path: Path,
  to: (search: Record<string, string | undefined>) => string | Promise<string>,
) =>
  createRoute({
    getParentRoute,
    path,
    async beforeLoad({ location }) {
      throw redirect({ href: await to(parseSearch(location.searchStr)), replace: true });
    },
  });

const modelsTab = (model?: string) => withParams("/console", { tab: "models", model: model || undefined });

const redirects = [
  leading("/", async () => {
    const { OnboardingVersion, LastHomeView } = await cache.ensureQueryData(settingsQuery);
    if (OnboardingVersion < ONBOARDING_VERSION) return "/onboarding";
    return LastHomeView === "console" ? "/console" : "/agent";
  }),
  leading("/new-task", () => {
    TaskSessions.newTask();
    return "/agent";
  }),
  leading("/settings", ({ section }) => {
    openSettings(settingsSections.find((known) => known === section));
    return prefs.lastPage.get();
  }),
  leading("/models", ({ model }) => modelsTab(model)),
  leading("/model", ({ name }) => modelsTab(name)),
  leading("/cloud", () => modelsTab()),
  leading("$", () => "/"),
];

// Plain texts: the router's own reader takes them for JSON, and makes a number of an id like "123".
function parseSearch(text: string) {
  return Object.fromEntries(new URLSearchParams(text));
}

export const router = createRouter({
  routeTree: root.addChildren([...pages, ...redirects]),
  parseSearch,
  stringifySearch: (search) => withParams("", search),
});

declare module "@tanstack/react-router" {
  interface Register {
    router: typeof router;
  }
}
