import { lazy } from "react";

export const SettingsDialog = lazy(() => import("./SettingsDialog"));
