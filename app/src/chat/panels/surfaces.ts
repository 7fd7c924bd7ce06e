// What the rail says of each work panel.
import { AppWindow, Files, Globe, type LucideIcon, Monitor, Plug, Shapes } from "lucide-react";
import type { Shell } from "@/api/task/runs";
import type { ServerSummary } from "@/connections";
import type { Entry } from "../run/entries";
import { allFiles } from "../run/files";
import { type PanelId, runningStep, type TaskState } from "../run/state";
import { isComputerTool, textArg } from "../wording/names";

export interface Surface {
  id: PanelId;
  icon: LucideIcon;
  label: string;
  title: string;
  badge?: number;
  live?: boolean;
  warning?: boolean;
}

function usesScreen(entry: Entry): boolean {
  if (entry.kind !== "tool") return false;
  if (entry.tool !== "request_permission") return entry.tool === "screenshot" || isComputerTool(entry.tool);
  return ["screen-recording", "accessibility"].includes(textArg(entry.args, "permission"));
}

const usedScreen = ({ actions, panel, pause, entries }: TaskState) =>
  actions.length > 0 || panel === "screen" || pause?.heldBy.includes("screen") || entries.some(usesScreen);

/** In the run that is going, between its steps too. Asking for the screen is not using it. */
export function isUsingScreen(state: TaskState): boolean {
  const step = runningStep(state);
  if (step && step.tool !== "request_permission" && usesScreen(step)) return true;
  return state.run !== undefined && (state.actions.at(-1)?.at ?? 0) >= state.run.startedAt;
}

export function surfacesOf(state: TaskState, shells: Shell[], servers: ServerSummary): Surface[] {
  const files = allFiles(state.files).length;
  const commands = shells.filter((shell) => shell.running).length;
  const broken = servers.broken.length;
  const surfaces: (Surface | false)[] = [
    {
      id: "files",
      icon: Files,
      label: "Files",
      title: files > 0 ? `Files: ${files} made or opened in this task, and the folder` : "Files: the task's folder",
      badge: files,
    },
    {
      id: "browser",
      icon: Globe,
      label: "Browser",
      title: "This task's own browser: browse in it, or watch the task and take over",
      live: state.browsing && state.run !== undefined,
    },
    usedScreen(state) && {
      id: "screen",
      icon: Monitor,
      label: "Screen",
      title: "This computer: what the task sees and does on it",
    },
    shells.length > 0 && {
      id: "app",
      icon: AppWindow,
      label: "App",
      title: "The app the task is running, and its terminal",
      badge: commands,
      live: commands > 0,
    },
    {
      id: "connections",
      icon: Plug,
      label: "Connections",
      title: broken > 0 ? `${broken} connection(s) stopped responding` : "Connections the task can use",
      badge: servers.connected.length,
      warning: broken > 0,
    },
    { id: "skills", icon: Shapes, label: "Skills", title: "Skills the task can use" },
  ];
  return surfaces.filter((surface) => surface !== false);
}
