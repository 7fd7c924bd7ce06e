import { useQuery } from "@tanstack/react-query";
import { type SyntheticEvent, useEffect, useState } from "react";
import { refresh } from "@/api/cache";
import { type BackgroundTask, backgroundTasksQuery, messageBackgroundTask, stopBackgroundTask } from "@/api/task/runs";
import { Button, TextInput } from "@/kit";
import { counted } from "@/lib/format";
import { useTaskState } from "../run/useTask";
import { Tucked } from "./Tucked";

const MARKS = new Map([
  ["running", { sign: "▸", look: "text-accent" }],
  ["completed", { sign: "✓", look: "text-accent" }],
  ["failed", { sign: "✗", look: "text-danger" }],
  ["killed", { sign: "■", look: "text-faint" }],
]);

function summaryOf(tasks: BackgroundTask[]): string {
  const running = tasks.filter((task) => task.status === "running");
  const teammates = running.filter((task) => task.kind === "teammate");
  if (running.length === 0) return `${counted(tasks.length, "background task")} finished`;
  if (teammates.length === running.length) return counted(running.length, "teammate");
  return counted(
    running.length,
    running.every((task) => task.kind === "agent") ? "background agent" : "background task",
  );
}

export function BackgroundTasks({ chatId }: { chatId: string }) {
  const { data: tasks = [], refetch } = useQuery(backgroundTasksQuery(chatId));
  const events = useTaskState((state) => state.backgroundEvents);
  const [open, setOpen] = useState(false);

  useEffect(() => {
    if (events > 0) refetch();
  }, [events, refetch]);

  if (tasks.length === 0) return null;
  const aside = <span className="text-soft">{open ? "hide" : "show"}</span>;
  return (
    <Tucked title={summaryOf(tasks)} aside={aside} open={open} onToggle={setOpen}>
      <ul>
        {tasks.map((task) => (
          <TaskRow key={task.id} chatId={chatId} task={task} />
        ))}
      </ul>
    </Tucked>
  );
}

function TaskRow({ chatId, task }: { chatId: string; task: BackgroundTask }) {
  const [message, setMessage] = useState<string>();
  const running = task.status === "running";
  const teammate = task.kind === "teammate";
  const mark = MARKS.get(task.status) ?? { sign: "○", look: "text-faint" };
  const name = task.name || task.description;
  const facts = [teammate ? "teammate" : task.agentType, running ? task.runningFor : task.status];
  if (task.toolCalls) facts.push(counted(task.toolCalls, "tool call"));
  const stop = () => stopBackgroundTask(chatId, task.id).then(() => refresh("backgroundTasks"));

  async function send(event: SyntheticEvent) {
    event.preventDefault();
    if (!message?.trim()) return;
    setMessage(undefined);
    await messageBackgroundTask(chatId, task.id, message.trim());
    await refresh("backgroundTasks");
  }

  return (
    <li>
      <div className="flex min-h-7 items-center gap-2">
        <span aria-hidden className={`w-3 ${mark.look}`}>
          {mark.sign}
        </span>
        <span title={name} className="min-w-0 flex-1 truncate">
          {name} <span className="ml-1 text-faint tabular-nums">{facts.filter(Boolean).join(" · ")}</span>
        </span>
        {(running || teammate) && (
          <span className="-mr-2 flex">
            <Button kind="quiet" size="small" onClick={() => setMessage(message === undefined ? "" : undefined)}>
              message
            </Button>
            <Button kind="quiet" size="small" onClick={stop}>
              stop
            </Button>
          </span>
        )}
      </div>
      <div className="flex flex-col gap-1 pl-5 text-soft wrap-anywhere">
        {message !== undefined && (
          <form onSubmit={send} className="flex gap-2">
            <TextInput
              autoFocus
              aria-label={`Message to ${name}`}
              placeholder="Tell this agent something…"
              value={message}
              onChange={(event) => setMessage(event.target.value)}
            />
            <Button type="submit">send</Button>
          </form>
        )}
        {running && task.recent && <p className="truncate text-faint">recent: {task.recent.join(", ")}</p>}
        {task.error && <p className="text-danger">{task.error}</p>}
        {task.status === "completed" && task.report && <p className="whitespace-pre-wrap">{task.report}</p>}
      </div>
    </li>
  );
}
