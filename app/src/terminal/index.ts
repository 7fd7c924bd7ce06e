// The person's own shells.
import { lazy } from "react";

export const TerminalPage = lazy(() => import("./TerminalPage"));
