import { Monitor, ShieldAlert } from "lucide-react";
import { useState } from "react";
import { openSettings } from "@/account";
import type { Permission } from "@/api/permissions";
import { handBack } from "@/api/task/runs";
import { takeScreen } from "@/api/task/screen";
import { Button, Disclosure, Empty, Panel, PanelLine } from "@/kit";
import { SECOND_MS, stepAge } from "@/lib/format";
import { useNow } from "@/lib/useNow";
import { permissionNames, usePermissions } from "@/permissions";
import { actionLabel, type ScreenAction } from "./actions";
import { useLiveFrame } from "./useLiveFrame";

const MOST_LISTED = 50;

interface ScreenPanelProps {
  chatId?: string;
  actions: ScreenAction[];
  heldBy: string;
  running: boolean;
  usingScreen: boolean;
  onClose(): void;
}

export default function ScreenPanel({ chatId, actions, heldBy, running, usingScreen, onClose }: ScreenPanelProps) {
  const { missing } = usePermissions();
  const { held, take, giveBack } = useHold(chatId, heldBy, running);
  const using = !held && running && usingScreen;
  const live = using && !missing.some(({ id }) => id === "screen-recording");

  const taking = running && (
    <Button size="small" title="Use the computer yourself: the task waits until you hand back" onClick={take}>
      Take control
    </Button>
  );
  return (
    <Panel label="Screen" onClose={onClose}>
      <PanelLine
        label="Who has this computer"
        tone={held ? "attention" : using ? "accent" : "neutral"}
        action={
          held ? (
            <Button size="small" onClick={giveBack}>
              Hand back
            </Button>
          ) : (
            taking
          )
        }
      >
        {held && "You have control — the task waits until you hand back."}
        {!held && (using ? "Palvo is using this computer." : "Palvo isn't using this computer now.")}
      </PanelLine>
      {missing.length > 0 && <Missing permissions={missing} />}
      <View chatId={chatId} live={live} screenshot={actions.findLast(({ screenshot }) => screenshot)?.screenshot} />
      {actions.length > 0 && <Actions actions={actions} />}
    </Panel>
  );
}

/** A press counts at once, and until the server tells of the hold, the run ends or the request fails. */
function useHold(chatId: string | undefined, heldBy: string, running: boolean) {
  const [taken, setTaken] = useState(false);
  const reported = heldBy.includes("screen");
  if (taken && (reported || !running)) setTaken(false);
  return {
    held: reported || taken,
    take() {
      setTaken(true);
      takeScreen(chatId).catch(() => setTaken(false));
    },
    giveBack() {
      setTaken(false);
      handBack(chatId);
    },
  };
}

function Missing({ permissions }: { permissions: Permission[] }) {
  const names = permissionNames(permissions);
  const setUp = (
    <Button size="small" onClick={() => openSettings("permissions")}>
      Set up
    </Button>
  );
  return (
    <PanelLine tone="attention" icon={ShieldAlert} action={setUp}>
      {permissions.every(({ status }) => status === "needs-restart")
        ? `${names}: reopen Kovo Wenlo to finish.`
        : `${names} ${permissions.length > 1 ? "aren't" : "isn't"} allowed, so Palvo can't use other apps.`}
    </PanelLine>
  );
}

function View({ chatId, live, screenshot }: { chatId?: string; live: boolean; screenshot?: string }) {
  const { frame, error } = useLiveFrame(chatId, live);
  if (!frame && !screenshot) {
    if (live) return <Empty icon={Monitor} title={error ?? "Getting the screen…"} className="flex-1" />;
    return (
      <Empty icon={Monitor} title="Nothing to show yet" className="flex-1">
        When a task needs another app, Palvo uses this computer and you see it here.
      </Empty>
    );
  }
  const title = frame ? "This computer's screen, live" : "What Palvo last saw";
  return (
    <figure className="flex min-h-32 flex-1 flex-col items-center justify-center gap-2 bg-well p-3">
      <img
        src={frame ? `data:image/jpeg;base64,${frame}` : `data:image/png;base64,${screenshot}`}
        alt={title}
        title={title}
        className="min-h-0 max-w-full object-contain"
      />
      <figcaption className="shrink-0 text-center text-xs wrap-anywhere">
        {error ? (
          <span className="text-danger">{error}</span>
        ) : (
          <span className="text-faint">{frame ? "Live" : title}</span>
        )}
      </figcaption>
    </figure>
  );
}

function Actions({ actions }: { actions: ScreenAction[] }) {
  const [open, setOpen] = useState(false);
  const last = actions.at(-1);
  const summary = (
    <>
      What it did · <span className="tabular-nums">{actions.length}</span>
      {!open && last && <span className="ml-2 text-faint">{actionLabel(last)}</span>}
    </>
  );
  return (
    <Disclosure summary={summary} open={open} onToggle={setOpen} className="shrink-0 border-t px-5 py-2">
      <ActionList actions={actions.slice(-MOST_LISTED).reverse()} />
    </Disclosure>
  );
}

function ActionList({ actions }: { actions: ScreenAction[] }) {
  const now = useNow(SECOND_MS);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
    <ol aria-label="What it did" tabIndex={0} className="max-h-48 overflow-y-auto text-xs">
      {actions.map((action, index) => (
        <li key={index} className="flex gap-3 py-1">
          <span className="w-7 shrink-0 text-faint tabular-nums">{stepAge(action.at, now)}</span>
          <span className="min-w-0 wrap-anywhere">{actionLabel(action)}</span>
        </li>
      ))}
    </ol>
  );
}
