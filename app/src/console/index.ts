// The account's money and usage, the cloud's models, and how to call them from one's own code.
import { lazy } from "react";

export const ConsolePage = lazy(() => import("./ConsolePage"));
