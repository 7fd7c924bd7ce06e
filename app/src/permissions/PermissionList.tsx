import { useMutation } from "@tanstack/react-query";
import { Accessibility, Check, Monitor } from "lucide-react";
import { openPermission, type Permission, type Permissions, relaunch } from "@/api/permissions";
import { Badge, Button, Card, Row, Tile } from "@/kit";

interface PermissionRowProps {
  permission: Permission;
  canRelaunch: boolean;
  kind?: "card" | "flush";
}

/** One permission: what it is for, how it stands, and the button that gets it. */
export function PermissionRow({ permission, canRelaunch, kind }: PermissionRowProps) {
  const { id, name, enables, status, detail, settingsUrl, requestable, restartMayHelp } = permission;
  const open = useMutation({ mutationFn: () => openPermission(id) });
  const reopen = useMutation({ mutationFn: relaunch });
  const granted = status === "granted";
  const needsRestart = status === "needs-restart";

  const actions = (
    <>
      {!needsRestart && (requestable || settingsUrl) && (
        <Button size="small" busy={open.isPending} onClick={() => open.mutate()}>
          {settingsUrl ? "Open System Settings" : "Allow"}
        </Button>
      )}
      {canRelaunch && (needsRestart || restartMayHelp) && (
        <Button
          size="small"
          kind={needsRestart ? "plain" : "quiet"}
          busy={reopen.isPending}
          onClick={() => reopen.mutate()}
        >
          Quit and reopen
        </Button>
      )}
    </>
  );
  const badge = granted ? (
    <Badge tone="accent" icon={Check}>
      Allowed
    </Badge>
  ) : (
    <Badge tone="attention">{needsRestart ? "Needs a restart" : "Not allowed"}</Badge>
  );
  const byHand = (needsRestart && !canRelaunch) || reopen.data === false;

  return (
    <Row
      role="group"
      aria-label={name}
      kind={kind}
      leading={<Tile icon={id === "screen-recording" ? Monitor : Accessibility} />}
      title={name}
      badges={badge}
      hint={enables}
    >
      {!granted && detail && <p className="text-xs text-faint wrap-anywhere">{detail}</p>}
      {!granted && byHand && <p className="text-xs text-attention">Quit Kovo Wenlo and open it again.</p>}
      {!granted && <div className="flex flex-wrap gap-1.5 empty:hidden">{actions}</div>}
    </Row>
  );
}

export function PermissionList({ state, label }: { state: Permissions; label: string }) {
  return (
    <Card role="group" aria-label={label} className="text-left">
      {state.permissions.map((permission) => (
        <PermissionRow key={permission.id} permission={permission} canRelaunch={state.canRelaunch} />
      ))}
    </Card>
  );
}
