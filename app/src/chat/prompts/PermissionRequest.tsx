// The task needs something that only the system's settings can allow.
import { ShieldCheck } from "lucide-react";
import { declinePermission } from "@/api/permissions";
import { Button, YourTurn } from "@/kit";
import { PermissionRow, usePermissions } from "@/permissions";
import type { ToolEntry } from "../run/entries";
import { useTaskState } from "../run/useTask";
import { Bead, Mark, Thread, Told } from "../transcript/steps/Bead";
import { textArg } from "../wording/names";
import { Waiting } from "./HandOver";

const NAMES = new Map([
  ["screen-recording", "Screen Recording"],
  ["accessibility", "Accessibility"],
  ["assistive-technologies", "Assistive technologies"],
]);

// The tool's result is all that a stored chat has of the outcome.
const OUTCOMES = [
  ["Granted:", "granted"],
  ["Not now:", "declined"],
  ["Needs a restart:", "restart"],
  ["Not granted yet:", "late"],
] as const;

function requestOf({ args, status, result }: ToolEntry) {
  const id = textArg(args, "permission");
  const told = status === "done" ? OUTCOMES.find(([start]) => result?.startsWith(start))?.[1] : undefined;
  const outcome = status === "running" ? "waiting" : (told ?? "ended");
  return { id, name: NAMES.get(id) ?? id, reason: textArg(args, "reason"), outcome } as const;
}

export function PermissionRequest({ step }: { step: ToolEntry }) {
  const { outcome } = requestOf(step);
  return outcome === "waiting" || outcome === "restart" ? <Open step={step} /> : <Settled step={step} />;
}

function Open({ step }: { step: ToolEntry }) {
  const chatId = useTaskState((state) => state.chatId ?? "");
  const { id, name, reason, outcome } = requestOf(step);
  const { state } = usePermissions();
  const permission = state?.permissions.find((permission) => permission.id === id);
  const granted = permission?.status === "granted";
  const waiting = outcome === "waiting";
  if (granted && !waiting) return <Settled step={step} granted />;

  const restart = !waiting || permission?.status === "needs-restart";
  const hasNoSwitch = permission && !permission.settingsUrl && !permission.requestable;
  const wayOn = hasNoSwitch
    ? "The task waits, and goes on by itself once this works."
    : "Switch Kovo Wenlo on there; the task waits and goes on by itself.";
  const advice = restart
    ? "macOS applies this only after Kovo Wenlo reopens. Then continue this task: it picks up where it stopped."
    : `${wayOn} Or answer below instead — sending it says Not now.`;
  return (
    <YourTurn
      icon={ShieldCheck}
      title={waiting ? "Palvo needs a permission" : "One more step"}
      aside={waiting && <Waiting step={step} />}
    >
      <div className="wrap-anywhere">
        <h3 className="text-base">{restart ? `Reopen Kovo Wenlo to use ${name}` : `Allow ${name}`}</h3>
        <p className="text-soft">{reason}</p>
      </div>
      {state && permission ? (
        <PermissionRow kind="flush" permission={permission} canRelaunch={state.canRelaunch} />
      ) : (
        <p className="text-faint">Checking…</p>
      )}
      {waiting && (
        <Button className="self-start" onClick={() => declinePermission(chatId, id).catch(() => {})}>
          Not now
        </Button>
      )}
      <p className="text-xs text-faint">{granted ? "Allowed — the task goes on." : advice}</p>
    </YourTurn>
  );
}

function Settled({ step, granted }: { step: ToolEntry; granted?: boolean }) {
  const { name, reason, ...request } = requestOf(step);
  const outcome = granted ? "granted" : request.outcome;
  const lines: Partial<Record<typeof outcome, string>> = {
    granted: `${name} allowed`,
    declined: `Not now · ${name}`,
    late: `${name} wasn't allowed in time`,
  };
  return (
    <Thread>
      <Bead
        mark={<Mark status={outcome === "granted" ? "done" : "not allowed"} icon={ShieldCheck} />}
        summary={lines[outcome] ?? `Asked for ${name}`}
      >
        <Told label="Why:" text={reason} />
        <Told label="The task was told:" text={step.result} />
      </Bead>
    </Thread>
  );
}
