// What the page and the panel draw alike.
import type { ReactNode } from "react";
import { Badge, Button, cx, Menu, MenuQuestion, StatusDot, Tile } from "@/kit";
import type { ServerProps } from "./useConnections";
import { stateWords } from "./wording";

const quiet = { kind: "quiet", size: "small" } as const;

export function StateBadge({ server, connections, where }: ServerProps & { where: "page" | "panel" }) {
  const { tone, text } = stateWords(connections.states.get(server.name), connections.checking, where);
  return (
    <Badge tone={tone}>
      <StatusDot tone={tone} />
      {text}
    </Badge>
  );
}

export function TestButton({ server: { name }, connections }: ServerProps) {
  return (
    <Button size="small" busy={connections.tests.get(name) === "running"} onClick={() => connections.test(name)}>
      Test
    </Button>
  );
}

export function ApproveButton({ server, connections }: ServerProps) {
  return (
    <Button size="small" onClick={() => connections.approve(server.name)}>
      Approve
    </Button>
  );
}

export function SignInButton({ server, connections, needed }: ServerProps & { needed?: boolean }) {
  if (server.transport === "stdio") return null;
  return (
    <Button
      size="small"
      kind={needed ? "plain" : "quiet"}
      busy={connections.signIns.has(server.name)}
      onClick={() => connections.signIn(server.name)}
    >
      {server.authorized && !needed ? "Sign in again" : "Sign in"}
    </Button>
  );
}

export function SwitchButton({ server, connections }: ServerProps) {
  const action = server.disabled ? "Turn on" : "Turn off";
  const change = () => connections.change(server, { disabled: !server.disabled });
  if (server.scope === "project") return <AskingButton {...{ action, server }} onConfirm={change} />;
  return (
    <Button {...quiet} onClick={change}>
      {action}
    </Button>
  );
}

export function RemoveButton({ server, connections }: ServerProps) {
  return <AskingButton action="Remove" server={server} onConfirm={() => connections.remove(server.name)} />;
}

interface AskingButtonProps {
  action: string;
  server: ServerProps["server"];
  onConfirm(): void;
}

function AskingButton({ action, server: { name, scope }, onConfirm }: AskingButtonProps) {
  return (
    <Menu
      label={`${action} ${name}`}
      button={(props) => (
        <Button {...quiet} {...props}>
          {action}
        </Button>
      )}
    >
      <MenuQuestion confirm={action} onConfirm={onConfirm}>
        {action} {name}?
        {scope === "project" && " This changes .mcp.json in this folder, which everyone on the project shares."}
      </MenuQuestion>
    </Menu>
  );
}

interface EntryRowProps {
  name: string;
  badges?: ReactNode;
  description: string;
  /** A small last line. */
  note?: ReactNode;
  action: ReactNode;
  /** Without the tile, for a panel. */
  compact?: boolean;
}

/** Something that can be added. */
export function EntryRow({ name, badges, description, note, action, compact }: EntryRowProps) {
  return (
    <div role="group" aria-label={name} className={cx("flex items-center gap-3.5 py-3", compact ? "px-4" : "px-5")}>
      {!compact && <Tile name={name.replaceAll(" ", "-")} />}
      <div className="min-w-0 flex-1 wrap-anywhere">
        <div className="flex flex-wrap items-center gap-x-2">
          <span className="min-w-0 font-semibold">{name}</span>
          {badges}
        </div>
        <p title={description} className="line-clamp-2 text-soft">
          {description}
        </p>
        {note && <p className="mt-0.5 text-xs text-faint">{note}</p>}
      </div>
      {action}
    </div>
  );
}
