import { expect, test } from "vitest";
import type { Workspaces } from "@/api/account";
import { isRevoked, workspaceName } from "./workspace";

const listed: Workspaces = {
  signed_in: true,
  workspaces: [
    { id: "t", name: "Team" },
    { id: "p", name: "Personal", is_default: true },
  ],
  total: 2,
  page: 1,
  per_page: 100,
  selected_workspace_id: "",
  selected_workspace_name: "",
};

test.each([
  [{}, "Personal", false],
  [{ selected_workspace_id: "t" }, "Team", false],
  [{ selected_workspace_id: "x", selected_workspace_name: "Old" }, "Old", true],
  [{ selected_workspace_id: "x", total: 101 }, "", false],
  [{ selected_workspace_id: "x", signed_in: false }, "", false],
])("%j is named %j; revoked: %s", (changes, name, revoked) => {
  const workspaces = { ...listed, ...changes };
  expect([workspaceName(workspaces), isRevoked(workspaces)]).toEqual([name, revoked]);
});
