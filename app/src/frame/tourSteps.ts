import { Compass, ListTodo, type LucideIcon, Settings } from "lucide-react";
import { keyHint } from "@/lib/keys";
import { type PageName, pages } from "./pages";

export interface TourStep {
  title: string;
  icon: LucideIcon;
  body: string;
  /** In its place, for those with a cloud of their own. */
  localBody?: string;
  /** While the practice cloud answers. */
  practiceBody?: string;
  /** The data-tour-target of what it points at. */
  target?: string;
  path?: (typeof pages)[PageName]["path"];
}

const page = (name: PageName) => ({ ...pages[name], target: name });

export const tourSteps: [TourStep, ...TourStep[]] = [
  {
    title: "Welcome to Kovo Wenlo",
    icon: Compass,
    body: "An agent that does real work on your computer, running on Orvanta cloud models. This short tour shows where everything lives. Skip it any time.",
    localBody:
      "An agent that does real work on your computer, running on the models of your own cloud. This short tour shows where everything lives. Skip it any time.",
    practiceBody:
      "An agent that does real work on your computer. This short tour shows where everything lives. Skip it any time.",
  },
  {
    ...page("agent"),
    body: "Describe a task and Palvo does it: files, the browser, other applications, the terminal, documents and media. Start another with New task while one runs; each keeps going on its own.",
  },
  {
    title: "Your tasks",
    icon: ListTodo,
    target: "recents",
    body: `Every task is kept here, newest first. Pin the ones you return to, gather related ones in groups, and press ${keyHint("Mod+k")} to search them all.`,
  },
  {
    ...page("console"),
    body: "Your account in one place: workspace, wallet and this month's spend, what this device has used, every model with its price and speed, and how to call them from your own code.",
    localBody: "What this device has used, and every model that your cloud offers.",
  },
  {
    ...page("connections"),
    body: "Connect the services you work in so Palvo can use them. Switch one on or off and Palvo picks up the change straight away.",
  },
  {
    ...page("skills"),
    body: "Reusable instructions Palvo follows for a kind of task. Turn them on here, or type / in Palvo to use one. The Terminal is under More.",
  },
  {
    title: "Settings",
    icon: Settings,
    target: "settings",
    body: `The gear beside your account opens Settings: your account, updates, the theme, and this tour again under Help. ${keyHint("Mod+,")} opens it from anywhere.`,
  },
];
