import type { Workspaces } from "@/api/account";

export function workspaceName({
  workspaces,
  selected_workspace_id: id,
  selected_workspace_name: name,
}: Workspaces): string {
  if (id) return name || (workspaces.find((workspace) => workspace.id === id)?.name ?? "");
  return workspaces.find((workspace) => workspace.is_default)?.name ?? name;
}

/** Only a complete list can tell. */
export function isRevoked({ signed_in, workspaces, total, selected_workspace_id: id }: Workspaces): boolean {
  return signed_in && !!id && total <= workspaces.length && !workspaces.some((workspace) => workspace.id === id);
}
