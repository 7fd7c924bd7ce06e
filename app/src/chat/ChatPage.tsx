import { useMutation } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { CloudOff, LogIn, type LucideIcon } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { SignInButtons, useIsLocalUser } from "@/account";
import { refresh } from "@/api/cache";
import { Banner, Button, ErrorBoundary, Tile } from "@/kit";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { useElapsed, useEver } from "@/lib/useDelay";
import { preloadMath } from "@/markdown";
import { NameModel, useModelStatus, useReadiness } from "@/models";
import { TaskSessions, useSessions } from "@/tasks";
import { TaskView } from "./TaskView";

const TITLE_STORED_MS = 1500;
const RECONNECTING_AFTER_MS = 15_000;

/** Always mounted, so that runs go on while another page shows. `chat` is the one that the address asks for. */
export function ChatPage({ visible, chat }: { visible: boolean; chat?: string }) {
  const { sessions, activeKey } = useSessions();
  const readiness = useReadiness();
  const status = useModelStatus();
  const retry = useMutation({ mutationFn: readiness.retry });
  const wasReady = useEver(readiness.state === "ready");

  useEffect(() => {
    if (chat) TaskSessions.openChat(chat);
  }, [chat]);

  useEffect(preloadMath, []);

  const handedOver = useStore(prefs.pendingPrompt);
  useEffect(() => {
    if (handedOver) TaskSessions.newTask();
  }, [handedOver]);

  const runs = sessions.map(({ chatId, running }) => `${chatId} ${running}`).join();
  // Twice: a new chat gets its title only once its first message is stored.
  useEffect(() => {
    refresh("chats");
    const timer = setTimeout(() => refresh("chats"), TITLE_STORED_MS);
    return () => clearTimeout(timer);
  }, [runs]);

  const signedOut = readiness.state === "signed-out";
  const unreachable = readiness.state === "unreachable";
  const blocked = signedOut || (unreachable && !wasReady && !sessions.some(({ running }) => running));
  const retrying = { busy: retry.isPending, onClick: () => retry.mutate() };
  return (
    <div hidden={!visible} className="flex min-h-0 flex-1 flex-col">
      {blocked && (signedOut ? <SignedOut /> : <Unreachable {...retrying} />)}
      {!blocked && (unreachable || status.stale || status.isError) && <Reconnecting {...retrying} />}
      {sessions.map((session) => {
        const active = session.key === activeKey && !blocked;
        return (
          <div key={session.key} hidden={!active} className="flex min-h-0 flex-1 flex-col">
            <ErrorBoundary>
              <TaskView session={session} shown={active && visible} />
            </ErrorBoundary>
          </div>
        );
      })}
    </div>
  );
}

function Obstacle({ icon, title, children }: { icon: LucideIcon; title: string; children: ReactNode }) {
  return (
    <div className="flex flex-1 overflow-y-auto p-6">
      <section
        aria-label={title}
        className="m-auto flex max-w-md flex-col items-center gap-3 pb-12 text-center text-soft"
      >
        <Tile icon={icon} />
        <h2 className="text-xl font-semibold text-ink">{title}</h2>
        {children}
      </section>
    </div>
  );
}

function SignedOut() {
  return (
    <Obstacle icon={LogIn} title="Sign in to use Palvo">
      <p className="mb-2">
        Palvo runs on Orvanta cloud models, billed to your Orvanta account. Signing in links this device to it — an
        account you already have is used as-is.
      </p>
      <SignInButtons />
    </Obstacle>
  );
}

interface Retrying {
  busy: boolean;
  onClick(): void;
}

function Unreachable(retrying: Retrying) {
  const navigate = useNavigate();
  const { reason, unlisted } = useModelStatus();
  const retry = (
    <Button kind="primary" {...retrying}>
      {retrying.busy ? "Checking…" : "Retry"}
    </Button>
  );
  if (useIsLocalUser()) {
    return (
      <Obstacle icon={CloudOff} title="Your cloud gives no model list">
        <p>
          Check the address in <code className="text-xs">KOVOWENLO_CLOUD_BASE_URL</code> and the key in{" "}
          <code className="text-xs">KOVOWENLO_API_KEY</code>. Palvo tries again every few seconds and opens as soon as
          it answers.
        </p>
        {reason && <p>The reason: {reason}</p>}
        <div className="mt-2">{retry}</div>
        {unlisted && <NameModel />}
      </Obstacle>
    );
  }
  return (
    <Obstacle icon={CloudOff} title="Can't reach Orvanta">
      <p>
        Palvo runs on Orvanta cloud models, and the model pool is not answering this device right now. Palvo tries again
        every few seconds and opens as soon as it answers.
      </p>
      <p className="text-xs text-faint">
        Still stuck? The Console shows whether this device is approved and whether your account can pay for requests.
      </p>
      <div className="mt-2 flex gap-2">
        {retry}
        <Button onClick={() => navigate({ to: "/console" })}>Open Console</Button>
      </div>
    </Obstacle>
  );
}

function Reconnecting(retrying: Retrying) {
  const ownCloud = useIsLocalUser();
  if (!useElapsed(RECONNECTING_AFTER_MS)) return null;
  const retry = (
    <Button kind="quiet" size="small" {...retrying}>
      Retry now
    </Button>
  );
  return (
    <div
      role="status"
      title="Kovo Wenlo tries again every few seconds on its own. Your tasks stay here, and running ones keep their progress."
      className="px-3 pt-3"
    >
      <Banner tone="attention" icon={CloudOff} action={retry}>
        {ownCloud ? "Reconnecting to your cloud…" : "Reconnecting to Orvanta…"}
      </Banner>
    </div>
  );
}
