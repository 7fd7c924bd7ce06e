// This computer as the task sees and uses it.
import { lazy } from "react";

export { actionLabel, type ScreenAction, scrollDirection } from "./actions";

export const ScreenPanel = lazy(() => import("./ScreenPanel"));
