import { useLocation } from "@tanstack/react-router";
import { Clock, Pin } from "lucide-react";
import type { ChatListItem } from "@/api/chats";
import { StatusDot } from "@/kit";
import { MINUTE_MS, shortAge } from "@/lib/format";
import { useStore } from "@/lib/store";
import { useNow } from "@/lib/useNow";
import { useOpenTask } from "./actions";
import { draggable, useDropZone } from "./drag";
import { useWaits } from "./lists";
import { activeChatId, TaskSessions } from "./sessions";
import { nextRunLabel } from "./shown";
import { TaskMenu, underRowMenu } from "./TaskMenu";

interface TaskFaceProps {
  task: ChatListItem;
  groupName?: string;
  showsPin?: boolean;
}

/** The inside of a task's row, in the sidebar and in the finder. */
export function TaskFace({ task, groupName, showsPin }: TaskFaceProps) {
  const now = useNow(MINUTE_MS);
  const waits = useWaits()(task);
  const nextRun = task.scheduled && !task.running && nextRunLabel(task.nextRun, now);
  return (
    <>
      <span title={task.title} className="min-w-0 flex-1 truncate">
        {task.title}
      </span>
      {groupName && (
        <span title={groupName} className="max-w-[30%] truncate text-xs font-normal text-faint">
          {groupName}
        </span>
      )}
      {showsPin && task.pinned && <Pin role="img" aria-label="Pinned" className="size-3 text-faint" />}
      {nextRun && (
        <span role="img" title={nextRun} aria-label={nextRun}>
          <Clock className="size-3 text-faint" />
        </span>
      )}
      <span className={underRowMenu}>
        {task.running &&
          (waits ? <StatusDot tone="attention" label="Needs you" /> : <StatusDot pulsing label="Working" />)}
        {waits ? "needs you" : task.running ? "working" : shortAge(task.updatedAt, now)}
      </span>
    </>
  );
}

export function TaskRow({ onDropTask, ...face }: TaskFaceProps & { onDropTask?(id: string): void }) {
  const { task } = face;
  const open = useOpenTask();
  const active = useStore(TaskSessions, (sessions) => activeChatId(sessions) === task.id);
  const onAgentPage = useLocation({ select: ({ pathname }) => pathname === "/agent" });
  const zone = useDropZone({ task: onDropTask && ((id) => id !== task.id && onDropTask(id)) });
  return (
    <li
      {...zone}
      {...draggable("task", task.id, task.title)}
      className="group relative data-over:shadow-[0_-2px_var(--color-accent)]"
    >
      <button
        type="button"
        aria-current={active && onAgentPage ? "page" : undefined}
        onClick={() => open(task.id)}
        className="row gap-1.5 group-hover:not-aria-[current]:bg-hover"
      >
        <TaskFace {...face} />
      </button>
      <TaskMenu task={task} />
    </li>
  );
}
