import { lazy } from "react";

export const FilesPanel = lazy(() => import("./FilesPanel"));
export const AppPanel = lazy(() => import("./app/AppPanel"));
