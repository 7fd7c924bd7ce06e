import { useState } from "react";
import type { Server } from "@/api/connections";
import { Badge, Button, Card, Section, Spinner } from "@/kit";
import { ApproveButton, RemoveButton, SignInButton, StateBadge, SwitchButton, TestButton } from "../parts";
import type { Connections, ServerProps } from "../useConnections";
import { scopeLabel, testLine } from "../wording";

const ROWS = 20;

export function Servers({
  title,
  servers,
  connections,
}: {
  title: string;
  servers: Server[];
  connections: Connections;
}) {
  const [most, setMost] = useState(ROWS);
  if (servers.length === 0) return null;
  return (
    <Section
      title={`${title} · ${servers.length}`}
      actions={connections.checking && <Spinner label="Checking" className="text-faint" />}
    >
      <Card>
        {servers.slice(0, most).map((server) => (
          <ServerRow key={server.name} {...{ server, connections }} />
        ))}
      </Card>
      {servers.length > most && (
        <Button size="small" className="self-center" onClick={() => setMost(most + ROWS)}>
          Show more ({servers.length - most} left)
        </Button>
      )}
    </Section>
  );
}

function ServerRow(props: ServerProps) {
  const { server, connections } = props;
  const state = connections.states.get(server.name);
  const test = connections.tests.get(server.name);
  const needsSignIn = state?.status === "unauthorized";
  return (
    <div role="group" aria-label={server.name} className="flex flex-col gap-1 px-4 py-3 wrap-anywhere">
      <div className="flex flex-wrap items-center gap-x-2">
        <span className="min-w-0 font-semibold">{server.name}</span>
        {connections.signIns.has(server.name) ? (
          <Badge tone="attention">waiting for browser sign-in…</Badge>
        ) : (
          <StateBadge {...props} where="panel" />
        )}
        <Badge kind="fact">{scopeLabel(server)}</Badge>
      </div>
      {/* Never cut: it is what the person approves. */}
      <p className="font-mono text-xs text-faint">
        {server.transport} · {server.target}
      </p>
      {state?.error && <p className="text-xs text-danger">{state.error}</p>}
      {needsSignIn && <p className="text-xs text-soft">This service needs a browser sign-in before it can be used.</p>}
      {test && <p className="text-xs text-soft">{testLine(test)}</p>}
      <div className="mt-1 flex flex-wrap gap-1.5">
        {needsSignIn && <SignInButton {...props} needed />}
        {server.needsApproval && <ApproveButton {...props} />}
        <TestButton {...props} />
        <SwitchButton {...props} />
        {!needsSignIn && <SignInButton {...props} />}
        <RemoveButton {...props} />
      </div>
    </div>
  );
}
