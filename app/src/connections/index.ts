// Connections: their page, their panel, and how each server stands.
export { applyNotices, useServers } from "./store";
