// The work panels. Their buttons in the rail are in surfaces.ts.
import type { ComponentType } from "react";
import type { Shell } from "@/api/task/runs";
import { BrowserPanel } from "@/browser";
import { ConnectionsPanel } from "@/connections";
import { AppPanel, FilesPanel } from "@/files";
import { ScreenPanel } from "@/screen";
import { SkillsPanel } from "@/skills";
import type { PanelId, TaskState } from "../run/state";

/** All that any panel is given. Each takes what it needs, and names that in its own folder. */
export interface PanelProps extends Pick<TaskState, "chatId" | "focus" | "link" | "actions"> {
  /** The chat's id, or what stands for it until there is one. */
  session: string;
  workspace: string;
  running: boolean;
  /** Each with the newest last. */
  shown: string[];
  written: string[];
  /** By path. */
  captions: ReadonlyMap<string, string>;
  /** Where the task worked, the newest first. */
  searchFolders: string[];
  shells: Shell[];
  heldBy: string;
  usingScreen: boolean;
  onClose(): void;
  onLinkOpened(): void;
  onOpenFile(path: string): void;
  /** Puts the skill's name into the composer. */
  onUseSkill(name: string): void;
}

export const PANELS: Record<PanelId, ComponentType<PanelProps>> = {
  files: FilesPanel,
  browser: BrowserPanel,
  screen: ScreenPanel,
  app: AppPanel,
  connections: ConnectionsPanel,
  skills: SkillsPanel,
};
