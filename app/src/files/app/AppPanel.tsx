// The task's long-running commands: the page that one serves, and its output.
import { useMutation, useQuery } from "@tanstack/react-query";
import { AppWindow, ArrowUpRight, RotateCw, X } from "lucide-react";
import { type FormEvent, useLayoutEffect, useRef, useState } from "react";
import { refresh } from "@/api/cache";
import { openInBrowser } from "@/api/task/files";
import type { Shell } from "@/api/task/runs";
import { shellTailQuery, stopShell, typeIntoShell } from "@/api/task/shells";
import { Button, Empty, IconButton, Panel, RowButton, Segmented, Select, StatusDot, TextInput } from "@/kit";
import { notifyFailure, Scroller, Toolbar } from "../parts";
import { appAddress } from "./appAddress";

interface ShellProps {
  chatId: string;
  shell: Shell;
}

export default function AppPanel({
  chatId = "",
  shells,
  onClose,
}: {
  chatId?: string;
  shells: Shell[];
  onClose(): void;
}) {
  const [clicked, setClicked] = useState<string>();
  const selected = shells.find(({ id }) => id === clicked) ?? shells.find(({ urls }) => urls?.length) ?? shells[0];
  const running = shells.filter((shell) => shell.running).length;
  const title = (
    <>
      App <span className="ml-1 text-xs font-normal text-faint tabular-nums">{running} running</span>
    </>
  );
  const close = <IconButton icon={X} size="small" label="Close the app panel" onClick={onClose} />;
  return (
    <Panel label="App" title={title} actions={close}>
      {selected ? (
        <>
          <ul className="max-h-40 shrink-0 overflow-y-auto border-b p-2">
            {shells.map((shell) => (
              <ShellRow
                key={shell.id}
                chatId={chatId}
                shell={shell}
                current={shell === selected}
                onSelect={setClicked}
              />
            ))}
          </ul>
          <ShellView key={selected.id} chatId={chatId} shell={selected} />
        </>
      ) : (
        <Empty icon={AppWindow} title="Nothing is running.">
          When Palvo starts a dev server or long command, it appears here.
        </Empty>
      )}
    </Panel>
  );
}

function ShellRow({ chatId, shell, current, onSelect }: ShellProps & { current: boolean; onSelect(id: string): void }) {
  const stop = useMutation({ mutationFn: stopShell, onError: notifyFailure, onSettled: () => refresh("shells") });
  const state = (
    <>
      {shell.running && <StatusDot pulsing />}
      {shell.state}
    </>
  );
  return (
    <li className="flex items-center gap-1">
      <RowButton
        title={shell.command}
        aria-current={current ? "page" : undefined}
        aside={state}
        onClick={() => onSelect(shell.id)}
        className="min-w-0 flex-1"
      >
        <span className="font-mono text-xs">{shell.command}</span>
      </RowButton>
      {shell.running && (
        <Button
          kind="quiet"
          size="small"
          title="Stop this command"
          busy={stop.isPending}
          onClick={() => stop.mutate({ chatId, id: shell.id })}
        >
          Stop
        </Button>
      )}
    </li>
  );
}

function ShellView({ chatId, shell }: ShellProps) {
  const addresses = [...new Set(shell.urls?.flatMap((url) => appAddress(url, location.hostname) ?? []))];
  const [tab, setTab] = useState("preview");
  const [picked, setPicked] = useState<string>();
  const [reloads, setReloads] = useState(0);
  const address = addresses.find((other) => other === picked) ?? addresses[0];
  const previewing = address && tab === "preview";
  const tabs = [
    {
      value: "preview",
      label: "Preview",
      disabled: !address,
      hint: address ? undefined : "No server URL detected yet",
    },
    { value: "terminal", label: "Terminal" },
  ];
  return (
    <>
      <Toolbar>
        <Segmented
          label="View"
          options={tabs}
          value={previewing ? "preview" : "terminal"}
          onChange={setTab}
          className="my-1 mr-auto -ml-2"
        />
        {previewing && (
          <>
            {addresses.length > 1 && (
              <Select
                label="Address"
                size="small"
                options={addresses.map((value) => ({ value, label: value }))}
                value={address}
                onChange={setPicked}
              />
            )}
            <IconButton icon={RotateCw} size="small" label="Reload" onClick={() => setReloads(reloads + 1)} />
            <IconButton
              icon={ArrowUpRight}
              size="small"
              label="Open in your browser"
              onClick={() => openInBrowser(address).catch(notifyFailure)}
            />
          </>
        )}
      </Toolbar>
      {previewing ? (
        <iframe
          key={reloads}
          src={address}
          title="The running app"
          sandbox="allow-scripts allow-forms allow-popups allow-modals allow-same-origin"
          className="min-h-0 flex-1 bg-paper scheme-light"
        />
      ) : (
        <Output chatId={chatId} shell={shell} />
      )}
    </>
  );
}

function Output({ chatId, shell }: ShellProps) {
  const output = useQuery(shellTailQuery(chatId, shell.id)).data?.output;
  const view = useRef<HTMLElement>(null);
  const [input, setInput] = useState("");

  useLayoutEffect(() => {
    if (output) view.current?.scrollTo(0, view.current.scrollHeight);
  }, [output]);

  async function send(event: FormEvent) {
    event.preventDefault();
    if (!input.trim()) return;
    setInput("");
    try {
      await typeIntoShell({ chatId, id: shell.id, input });
      refresh("shellTail");
    } catch (error) {
      setInput((typedSince) => typedSince || input);
      notifyFailure(error);
    }
  }

  return (
    <>
      <Scroller ref={view} label="Output" className="bg-well p-4 font-mono text-xs whitespace-pre-wrap wrap-anywhere">
        {output || <span className="text-faint">No output yet.</span>}
      </Scroller>
      {shell.running && (
        <form onSubmit={send} className="border-t p-2">
          <TextInput
            aria-label="Terminal input"
            placeholder="Type into this terminal and press Enter…"
            value={input}
            onChange={(event) => setInput(event.target.value)}
          />
        </form>
      )}
    </>
  );
}
