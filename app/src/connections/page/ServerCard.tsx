import { ChevronDown, ChevronUp, KeyRound } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Badge, Banner, Button, IconButton, Row, Spinner, Switch, Tile } from "@/kit";
import { ApproveButton, RemoveButton, SignInButton, StateBadge, SwitchButton, TestButton } from "../parts";
import type { ServerProps } from "../useConnections";
import { healthText, scopeLabel } from "../wording";

const FIRST_TOOLS = 3;

export function ServerCard(props: ServerProps) {
  const { server, connections } = props;
  const { name } = server;
  const [open, setOpen] = useState(false);
  const group = { role: "group", "aria-label": name };

  if (connections.signIns.has(name)) {
    return (
      <Row
        {...group}
        leading={<Tile icon={KeyRound} tone="accent" />}
        title={`Connecting ${name}…`}
        hint="Waiting for sign-in in your browser. This window updates automatically."
        actions={<Spinner className="text-faint" />}
      />
    );
  }
  if (connections.states.get(name)?.status === "unauthorized") {
    return (
      <Row
        {...group}
        leading={<Tile icon={KeyRound} tone="attention" />}
        title={`${name} — sign-in needed`}
        hint={`Its tools are paused; tasks that need ${name} will ask you to sign in again.`}
        actions={
          <>
            <Button size="small" onClick={() => connections.signIn(name)}>
              Reconnect
            </Button>
            <RemoveButton {...props} />
          </>
        }
      />
    );
  }
  return (
    <Row
      {...group}
      leading={<Tile name={name} />}
      title={name}
      badges={
        <>
          <StateBadge {...props} where="page" />
          <Badge kind="fact">{scopeLabel(server)}</Badge>
        </>
      }
      hint={
        <p title={server.target} className={open ? "font-mono text-xs" : "line-clamp-1 font-mono text-xs break-all"}>
          {server.target}
        </p>
      }
      actions={
        <>
          {/* The answer is among the details. */}
          <span className="flex" onClickCapture={() => setOpen(true)}>
            <TestButton {...props} />
          </span>
          <IconButton
            size="small"
            icon={open ? ChevronUp : ChevronDown}
            label={`${open ? "Hide" : "Show"} ${name} details`}
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          />
        </>
      }
    >
      {open && <Details {...props} />}
    </Row>
  );
}

function Detail({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="grid min-h-7 items-center gap-x-4 @md:grid-cols-[8rem_minmax(0,1fr)]">
      <dt className="self-start py-1 text-faint">{label}</dt>
      <dd className="flex items-center gap-x-2.5 text-soft wrap-anywhere">{children}</dd>
    </div>
  );
}

function Details(props: ServerProps) {
  const { server, connections } = props;
  const { name, advertise, sampling } = server;
  const state = connections.states.get(name);
  const test = connections.tests.get(name);
  const tools = state?.toolNames ?? (typeof test === "object" ? test.tools : []);
  const transport = [server.transport, server.authorized && "signed in", server.hasCredentials && "credential set"];
  return (
    <>
      <dl className="mt-1 border-t pt-2">
        <Detail label="Health">{healthText(test)}</Detail>
        <Detail label="Transport">{transport.filter(Boolean).join(" · ")}</Detail>
        {tools.length > 0 && (
          <Detail label={`Tools · ${tools.length}`}>
            <ToolNames names={tools} />
          </Detail>
        )}
        {state?.error && (
          <Detail label="Error">
            <span className="text-danger">{state.error}</span>
          </Detail>
        )}
        <Detail label="Tools ready">
          <Switch
            label={`Keep ${name}'s tools in the model's initial listing`}
            checked={advertise}
            onChange={(advertise) => connections.change(server, { advertise })}
          />
          {advertise
            ? "always listed — costs context every request, worth it for a server you use constantly"
            : "found when needed — costs no context until a task calls for it"}
        </Detail>
        <Detail label="Borrow the model">
          <Switch
            label={`Let ${name} run completions on your model`}
            checked={sampling}
            onChange={(sampling) => connections.change(server, { sampling })}
          />
          {sampling
            ? "this server may run completions on your model, at your cost"
            : "off — this server's own tools are unaffected"}
        </Detail>
      </dl>
      {server.needsApproval && (
        <Banner tone="attention" action={<ApproveButton {...props} />}>
          This connection arrived with the folder rather than from you. It will not run until you approve it.
        </Banner>
      )}
      <div className="-ml-2.5 flex flex-wrap gap-1">
        <SignInButton {...props} />
        <SwitchButton {...props} />
        <RemoveButton {...props} />
      </div>
    </>
  );
}

function ToolNames({ names }: { names: string[] }) {
  const [all, setAll] = useState(false);
  return (
    <span className="flex flex-wrap items-center gap-x-3">
      {(all ? names : names.slice(0, FIRST_TOOLS)).map((name) => (
        <code key={name} className="py-1 text-xs">
          {name}
        </code>
      ))}
      {names.length > FIRST_TOOLS && (
        <Button kind="quiet" size="small" className="-ml-1.5" onClick={() => setAll(!all)}>
          {all ? "show fewer" : `+${names.length - FIRST_TOOLS} more`}
        </Button>
      )}
    </span>
  );
}
