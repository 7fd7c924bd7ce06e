// One task: the transcript, the composer under it, and a work panel beside or over them.
import { useQuery } from "@tanstack/react-query";
import { Activity } from "lucide-react";
import { type MouseEvent, memo, useEffect, useState } from "react";
import { defaultFolderQuery, stopRun } from "@/api/task/runs";
import { applyNotices } from "@/connections";
import { Banner, Button, cx, notify } from "@/kit";
import { errorText } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { type Session, TaskSessions } from "@/tasks";
import { Composer } from "./composer/Composer";
import { offeredMode } from "./composer/choices";
import { opensInTask } from "./panels/links";
import { useShells } from "./panels/useShells";
import { useDocking, WorkPanel } from "./panels/WorkPanel";
import { Questions } from "./prompts/Questions";
import { Task } from "./run/task";
import { useOpenCards } from "./run/useOpenCards";
import { useRunElsewhere } from "./run/useRunElsewhere";
import { TaskContext, useRunning, useTask, useTaskState } from "./run/useTask";
import { TaskStrip } from "./TaskStrip";
import { Transcript } from "./transcript/Transcript";
import { ActivityFeed } from "./tucked/ActivityFeed";
import { BackgroundTasks } from "./tucked/BackgroundTasks";
import { LivePlan } from "./tucked/Plan";
import { waitingText } from "./wording/status";

export const TaskView = memo(function TaskView({ session, shown }: { session: Session; shown: boolean }) {
  const task = useSessionTask(session);
  return (
    <TaskContext value={task}>
      <Room shown={shown} />
    </TaskContext>
  );
});

/** The task of a session, for as long as the session is kept. */
function useSessionTask({ key, chatId }: Session): Task {
  const [task] = useState(
    () => new Task({ chatId, folder: prefs.agentWorkspace.get(), mode: offeredMode(prefs.agentMode.get()) }),
  );

  useEffect(() => {
    const loading = new AbortController();
    task.load(loading.signal).catch((error) => notify(errorText(error)));
    return () => {
      loading.abort();
      task.leave();
    };
  }, [task]);

  useEffect(
    () =>
      task.state.subscribe(() => {
        const { chatId, run } = task.state.get();
        TaskSessions.setChat(key, chatId);
        TaskSessions.setRunning(key, run !== undefined);
      }),
    [task, key],
  );

  const [wantsDefault] = useState(() => !task.state.get().folder);
  const { data: defaultFolder = "" } = useQuery({ ...defaultFolderQuery, enabled: wantsDefault });
  useEffect(() => task.update((state) => ({ ...state, folder: state.folder || defaultFolder })), [task, defaultFolder]);

  return task;
}

function Room({ shown }: { shown: boolean }) {
  const task = useTask();
  const chatId = useTaskState((state) => state.chatId);
  const running = useRunning();
  const elsewhere = useRunElsewhere(shown);
  useOpenCards(elsewhere);
  const shells = useShells();
  const docking = useDocking();
  const hasPanel = useTaskState(({ panel }) => panel !== undefined);
  const covered = hasPanel && !docking.docked;

  const servers = useTaskState((state) => state.servers);
  useEffect(() => applyNotices(servers), [servers]);

  const asking = useTaskState((state) => state.approval ?? state.planReview);
  // Only when it comes, or when the window becomes too narrow for both; the person may open the panel again.
  useEffect(() => {
    if (asking && covered) task.set({ panel: undefined });
  }, [asking, docking.docked]);

  function openLink(event: MouseEvent) {
    const link = (event.target as Element).closest<HTMLAnchorElement>("a[href]");
    const plain = event.button === 0 && !(event.metaKey || event.ctrlKey || event.altKey || event.shiftKey);
    if (!link || !plain || event.defaultPrevented || link.closest("[data-external]")) return;
    if (!opensInTask(link.href, location.origin)) return;
    event.preventDefault();
    task.set({ panel: "browser", link: { url: link.href } });
  }

  const stop = chatId && (
    <Button kind="quiet" size="small" onClick={() => stopRun(chatId)}>
      Stop
    </Button>
  );
  return (
    // biome-ignore lint/a11y: only listens to the links in it, which the keyboard clicks too
    <div
      ref={docking.ref}
      onClick={openLink}
      className="grid min-h-0 flex-1 grid-cols-[minmax(0,1fr)_auto] grid-rows-[minmax(0,1fr)_auto]"
    >
      {shown && <TaskStrip shells={shells} />}
      {shown && <Announcement />}
      <div inert={covered} className={cx("@container col-1 row-1 flex min-h-0 flex-col", covered && "opacity-0")}>
        <Transcript />
      </div>
      <div className="@container col-1 row-2">
        <div className="mx-auto box-content max-w-read px-6 pb-4 @max-md:px-4">
          {elsewhere && (
            <Banner tone="accent" icon={Activity} action={stop} className="mb-3">
              This task is still working — its steps appear here as they happen. You can send your message when it
              finishes.
            </Banner>
          )}
          <Questions />
          <div className="mx-3 divide-y rounded-t-lg border border-b-0 bg-well empty:hidden">
            {chatId && <BackgroundTasks chatId={chatId} />}
            {running && !(hasPanel && docking.docked) && <ActivityFeed />}
            <LivePlan />
          </div>
          <Composer shown={shown} runsElsewhere={elsewhere} />
        </div>
      </div>
      <WorkPanel docking={docking} shells={shells} />
    </div>
  );
}

/** For screen readers: what changed, and never the words as they stream. */
function Announcement() {
  const text = useTaskState((state) => {
    if (state.run) return waitingText(state) || "Palvo is working";
    return state.endedAt > 0 ? "Palvo has finished" : "";
  });
  return (
    <p role="status" className="sr-only">
      {text}
    </p>
  );
}
