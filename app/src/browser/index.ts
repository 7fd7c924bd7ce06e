// The task's private browser: the person watches it, browses in it, and takes over from the task.
import { lazy } from "react";

export const BrowserPanel = lazy(() => import("./BrowserPanel"));
