// The agent's skills: their page, and the same view as a task's panel.
import { lazy } from "react";

const views = () => import("./SkillsView");

export const SkillsPage = lazy(async () => ({ default: (await views()).SkillsPage }));
export const SkillsPanel = lazy(async () => ({ default: (await views()).SkillsPanel }));
