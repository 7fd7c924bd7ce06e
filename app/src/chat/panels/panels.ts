// The work panels. One that has its line here gets its button in the rail (surfaces.ts) and opens when it should.
import type { ComponentType } from "react";
import type { Shell } from "@/api/runs";
import { BrowserPanel } from "@/browser";
import { ConnectionsPanel } from "@/connections";
import { AppPanel, FilesPanel } from "@/files";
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
  onClose(): void;
  onLinkOpened(): void;
  onOpenFile(path: string): void;
  /** Puts the skill's name into the composer. */
  onUseSkill(name: string): void;
}

export const PANELS: Partial<Record<PanelId, ComponentType<PanelProps>>> = {
  files: FilesPanel,
  browser: BrowserPanel,
  app: AppPanel,
  connections: ConnectionsPanel,
  skills: SkillsPanel,
};
