import { useQuery } from "@tanstack/react-query";
import { Plus, SquareTerminal, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import {
  closeTerminal,
  createTerminal,
  engineCheckQuery,
  readTerminal,
  type TerminalContext,
  type TerminalSession,
  terminalFolderQuery,
  terminalsQuery,
} from "@/api/terminal";
import { Banner, Button, cx, Empty, IconButton, Loading, StatusDot, Strip } from "@/kit";
import { keyHint } from "@/lib/keys";
import { useAttempts } from "@/lib/useAttempts";
import { ContinueDialog } from "./ContinueDialog";
import { Screen } from "./Screen";
import { fromHome, sessionName } from "./wording";

const USUAL_MOST = 12;
const HANDED_OVER_LINES = 120;

export default function TerminalPage() {
  const list = useQuery(terminalsQuery);
  const sessions = (!list.isError && list.data?.sessions) || [];
  const { error, busy, attempt } = useAttempts();
  const [chosen, choose] = useState<string>();
  const [size, setSize] = useState<string>();
  const [context, setContext] = useState<TerminalContext>();

  const session = sessions.find(({ id }) => id === chosen) ?? sessions.find(({ exited }) => !exited) ?? sessions[0];
  // It stays the chosen one when its shell ends.
  if (session && session.id !== chosen) choose(session.id);

  const create = () => attempt(async () => choose(await createTerminal()));
  const greeted = useRef(false);
  useEffect(() => {
    if (!list.data || greeted.current) return;
    greeted.current = true;
    if (list.data.sessions.length === 0) create();
  });

  async function readContext(id: string) {
    const read = await readTerminal(id, HANDED_OVER_LINES).catch(() => undefined);
    if (!read) throw new Error("Could not read this session's recent output.");
    setContext(read);
  }

  const newSession = (
    <Button size="small" onClick={create}>
      New session
    </Button>
  );
  return (
    <>
      <Strip>
        <Button
          size="small"
          disabled={!session}
          onClick={() => session && attempt(() => readContext(session.id))}
          className="ml-auto"
        >
          Continue in Palvo ▸
        </Button>
      </Strip>
      <SessionTabs
        {...{ sessions, session }}
        most={list.data?.max ?? USUAL_MOST}
        onChoose={choose}
        onCreate={create}
        onClose={(id) => attempt(() => closeTerminal(id))}
      />
      {list.isError && (
        <Banner tone="attention" className="m-2">
          Waiting for the Kovo Wenlo app…
        </Banner>
      )}
      {error && !list.isError && <Banner className="m-2">{error}</Banner>}
      {session ? (
        <Screen key={session.id} session={session} onSize={setSize} onNewTab={create} />
      ) : (
        <div className="grid flex-1 place-items-center">
          {!list.isFetched || busy ? (
            <Loading>Loading…</Loading>
          ) : (
            <Empty icon={SquareTerminal} title="No terminal open." action={!list.isError && newSession} />
          )}
        </div>
      )}
      {session?.exited && (
        <div className="flex items-center justify-between gap-3 border-t px-3 py-2 font-mono text-xs text-soft">
          [session ended · exit {session.exitCode} · {session.seconds}s]
          <span className="font-sans">{newSession}</span>
        </div>
      )}
      <StatusLine session={session} size={size} serverAway={list.isError} />
      {context && <ContinueDialog context={context} onClose={() => setContext(undefined)} />}
    </>
  );
}

interface SessionTabsProps {
  sessions: TerminalSession[];
  session?: TerminalSession;
  most: number;
  onChoose(id: string): void;
  onCreate(): void;
  onClose(id: string): void;
}

const reveal = (tab: HTMLElement | null) => void tab?.scrollIntoView({ block: "nearest", inline: "nearest" });

function SessionTabs({ sessions, session: chosen, most, onChoose, onCreate, onClose }: SessionTabsProps) {
  const full = sessions.length >= most;
  return (
    <div role="group" aria-label="Terminals" className="flex h-11 shrink-0 items-center border-b px-2">
      <div className="flex min-w-0 gap-1 overflow-x-auto p-1 empty:hidden">
        {sessions.map((session) => (
          <div
            key={session.id}
            ref={session === chosen ? reveal : undefined}
            className={cx("flex shrink-0 rounded-md", session === chosen && "bg-chosen")}
          >
            <Button kind="quiet" size="small" aria-current={session === chosen} onClick={() => onChoose(session.id)}>
              <StatusDot tone={session.exited ? "neutral" : "accent"} label={session.exited ? "Ended" : "Running"} />
              {sessionName(session)}
            </Button>
            <IconButton
              icon={X}
              size="small"
              label={`Close ${sessionName(session)}`}
              onClick={() => onClose(session.id)}
            />
          </div>
        ))}
      </div>
      <IconButton
        icon={Plus}
        size="small"
        label="New terminal"
        title={full ? `At most ${most} terminals at once` : "New terminal"}
        disabled={full}
        onClick={onCreate}
      />
    </div>
  );
}

const ENGINE_STATES = {
  pending: { tone: "neutral", text: "Kovo Wenlo — checking…" },
  success: { tone: "accent", text: "Kovo Wenlo ready" },
  error: { tone: "danger", text: "Kovo Wenlo not responding" },
} as const;

function StatusLine({ session, size, serverAway }: { session?: TerminalSession; size?: string; serverAway: boolean }) {
  const folder = useQuery({ ...terminalFolderQuery(session?.id ?? ""), enabled: !!session }).data;
  const engine = useQuery(engineCheckQuery);
  const place = session ? [sessionName(session), folder && fromHome(folder), size].filter(Boolean).join(" · ") : "";
  const { tone, text } = ENGINE_STATES[serverAway || (engine.isPending && engine.isFetched) ? "error" : engine.status];
  return (
    <div className="@container flex h-8 shrink-0 items-center gap-5 border-t px-3 text-xs whitespace-nowrap text-faint">
      <span title={place} className="min-w-0 flex-1 truncate font-mono">
        {place}
      </span>
      <span className="@max-2xl:hidden">
        {keyHint("Mod+k")} clear · {keyHint("Mod+t")} new tab · {keyHint("Mod+f")} find
      </span>
      <span className="flex items-center gap-1.5">
        <StatusDot tone={tone} />
        {text}
      </span>
    </div>
  );
}
