// What stands in place of the picture while there is none to show.
import { CircleAlert, Globe } from "lucide-react";
import type { ReactNode } from "react";
import type { BrowserState, Tab } from "@/api/task/browser";
import { Button, Empty, Progress, Spinner, Tile } from "@/kit";
import { useStore } from "@/lib/store";
import { AddressField } from "../AddressField";
import { focusUnlessWriting, useBrowser } from "../useBrowser";
import { addressOf, downloadSize } from "../wording";

const UNKNOWN_PERCENT = 5;

export function Cover({ state, tab, pictured }: { state?: BrowserState; tab?: Tab; pictured: boolean }) {
  const { client, send } = useBrowser();
  const connected = useStore(client.connected);

  function content(): ReactNode {
    if (!connected || !state) return <Waiting>Connecting to the browser…</Waiting>;
    if (state.status !== "ready") return <NotReady state={state} />;
    if (!tab || (!addressOf(tab) && !tab.opener && !tab.loading)) return <StartPage key={tab?.id} />;
    if (!tab.crashed) return !pictured && addressOf(tab) && <Waiting>Loading…</Waiting>;
    const reload = <Button onClick={() => send({ type: "reload", tab: tab.id })}>Reload</Button>;
    return <Empty icon={CircleAlert} title="This page stopped working." action={reload} />;
  }

  const shown = content();
  return (
    shown && <div className="absolute inset-0 grid grid-cols-1 place-items-center overflow-auto bg-sheet">{shown}</div>
  );
}

const Waiting = ({ children }: { children: string }) => (
  <p className="flex items-center gap-2 px-6 text-faint">
    <Spinner />
    {children}
  </p>
);

function NotReady({ state: { status, error, engine } }: { state: BrowserState }) {
  const { send } = useBrowser();
  if (status === "failed") {
    const again = <Button onClick={() => send({ type: "start" })}>Try again</Button>;
    return (
      <Empty icon={CircleAlert} title="The browser could not start." action={again}>
        {error}
      </Empty>
    );
  }
  if (engine.state === "downloading" || engine.state === "unpacking") return <SettingUp engine={engine} />;
  return (
    <Waiting>{status === "restarting" ? "The browser stopped; reopening your tabs…" : "Starting the browser…"}</Waiting>
  );
}

function SettingUp({ engine: { state, received, total } }: Pick<BrowserState, "engine">) {
  const unpacking = state === "unpacking";
  const percent = total > 0 ? (100 * received) / total : UNKNOWN_PERCENT;
  const sizes = total > 0 ? `${downloadSize(received)} of ${downloadSize(total)}` : downloadSize(received);
  return (
    <Empty icon={Globe} title="Setting up the browser…">
      <Progress label="Setting up the browser" percent={unpacking ? 100 : percent} className="mx-auto my-3 w-56" />
      <p className="text-xs tabular-nums">
        {unpacking ? "Unpacking…" : `${sizes} — once, then it is ready whenever you are.`}
      </p>
    </Empty>
  );
}

function StartPage() {
  return (
    <div className="flex w-full max-w-md flex-col items-center gap-4 px-6 pt-6 pb-24 text-center">
      <Tile icon={Globe} />
      <AddressField
        large
        ref={focusUnlessWriting}
        label="Search or enter an address"
        placeholder="Search Google, or type an address, a file or a folder"
        className="w-full"
      />
      <p className="text-xs text-faint">
        Sites, servers on this computer, files and folders all open right here. The task works in this same browser —
        you can watch it and take over any time.
      </p>
    </div>
  );
}
