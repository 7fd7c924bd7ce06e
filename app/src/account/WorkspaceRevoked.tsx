import { useMutation, useQuery } from "@tanstack/react-query";
import { selectWorkspace, workspacesQuery } from "@/api/account";
import { Banner, Button, Dialog } from "@/kit";
import { errorText } from "@/lib/format";
import { useIsLocalUser } from "./user";
import { isRevoked } from "./workspace";

export function WorkspaceRevoked() {
  const workspaces = useQuery({ ...workspacesQuery, enabled: !useIsLocalUser() }).data;
  const toDefault = useMutation({ mutationFn: () => selectWorkspace({ id: "", name: "" }) });
  if (!workspaces || !isRevoked(workspaces)) return null;

  const button = (
    <Button data-autofocus kind="primary" busy={toDefault.isPending} onClick={() => toDefault.mutate()}>
      {toDefault.isPending ? "Switching…" : "Switch to default workspace"}
    </Button>
  );
  return (
    <Dialog role="alertdialog" title="Workspace no longer available" footer={button}>
      <p className="text-soft wrap-anywhere">
        You no longer have access to{" "}
        <b className="font-medium text-ink">{workspaces.selected_workspace_name || "your selected workspace"}</b> — your
        membership was removed or the workspace was deleted. Cloud requests from this device will not run until you
        switch. You can pick a different workspace any time in the Console.
      </p>
      {toDefault.isError && <Banner>{errorText(toDefault.error)}</Banner>}
    </Dialog>
  );
}
