// Connections: their page, their panel, and how each server stands.
import { lazy } from "react";

export { applyNotices, type ServerSummary, useServerSummary, useServers } from "./store";

export const ConnectionsPage = lazy(() => import("./page/ConnectionsPage"));
export const ConnectionsPanel = lazy(() => import("./panel/ConnectionsPanel"));
