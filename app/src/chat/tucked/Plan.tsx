// The to-do list: the live one behind the composer, finished ones in the transcript.
import { Check, Circle, Play } from "lucide-react";
import { useEffect, useState } from "react";
import type { Todo } from "@/api/task/agent";
import { cx, Progress } from "@/kit";
import { duration } from "@/lib/format";
import { isFinished, type PlanTimes } from "../run/plan";
import { useTaskState } from "../run/useTask";
import { Tucked } from "./Tucked";

const count = (todos: Todo[], status: Todo["status"]) => todos.filter((todo) => todo.status === status).length;

function PlanProgress({ todos }: { todos: Todo[] }) {
  return <Progress label="Plan progress" percent={(100 * count(todos, "completed")) / todos.length} className="w-12" />;
}

export function LivePlan() {
  const todos = useTaskState((state) => state.todos);
  const times = useTaskState((state) => state.planTimes);
  const [open, setOpen] = useState(false);
  const finished = isFinished(todos);

  useEffect(() => {
    if (finished) setOpen(false);
  }, [finished]);

  if (todos.length === 0) return null;
  const counts = {
    done: count(todos, "completed"),
    running: count(todos, "in_progress"),
    queued: count(todos, "pending"),
  };
  const tally = Object.entries(counts).flatMap(([word, count]) => (count > 0 ? `${count} ${word}` : []));
  const running = todos.find((todo) => todo.status === "in_progress");
  const summary = (
    <>
      {tally.join(" · ")}
      {running && !open && <span className="ml-1.5 text-soft"> ▸ {running.activeForm || running.content}</span>}
    </>
  );
  return (
    <Tucked title="Task plan" summary={summary} aside={<PlanProgress todos={todos} />} open={open} onToggle={setOpen}>
      <Items todos={todos} times={times} />
    </Tucked>
  );
}

export function ArchivedPlan({ todos }: { todos: Todo[] }) {
  const [open, setOpen] = useState(false);
  const summary = `· ${count(todos, "completed")} of ${todos.length} done`;
  return (
    <div className="rounded-md border bg-well">
      <Tucked title="Plan" summary={summary} aside={<PlanProgress todos={todos} />} open={open} onToggle={setOpen}>
        <Items todos={todos} />
      </Tucked>
    </div>
  );
}

const MARKS = {
  completed: <Check role="img" aria-label="done" className="size-3 stroke-[2.5] text-accent" />,
  in_progress: <Play className="mx-0.5 size-2 fill-current text-accent" />,
  pending: <Circle className="mx-px size-2.5 stroke-[2.5] text-faint" />,
};

/** An archived list has no times. */
function itemNote({ content, status }: Todo, times?: PlanTimes): string {
  if (status === "completed") {
    const time = times?.get(content);
    return time?.end === undefined ? "" : duration(time.end - time.start);
  }
  if (!times) return "not done";
  return status === "in_progress" ? "running" : "queued";
}

function Items({ todos, times }: { todos: Todo[]; times?: PlanTimes }) {
  return (
    <ol>
      {todos.map((todo, index) => {
        const running = times && todo.status === "in_progress";
        return (
          <li key={index} className="flex gap-2 py-0.5">
            <span className="min-w-3 text-faint tabular-nums">{index + 1}</span>
            <span className="flex h-4.5 items-center">{MARKS[todo.status]}</span>
            <span className={cx("min-w-0 flex-1 wrap-anywhere", running ? "font-medium" : "text-soft")}>
              {(running && todo.activeForm) || todo.content}
            </span>
            <span className="shrink-0 text-faint tabular-nums">{itemNote(todo, times)}</span>
          </li>
        );
      })}
    </ol>
  );
}
