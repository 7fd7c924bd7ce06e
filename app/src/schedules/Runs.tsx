// The last run of an automation, and those before it.
import { Check, ChevronRight, Square, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { Automation, ScheduleRun } from "@/api/schedules";
import { Badge, Button, cx } from "@/kit";
import { useOpenTask } from "@/tasks";
import { endOf, runText } from "./automation";

const icons = { stopped: Square, done: Check, partly: Check, failed: X };

interface RunsProps {
  automation: Automation;
  /** Runs that finished later are new. */
  seenBefore: number;
  now: Date;
}

export function Runs(props: RunsProps) {
  const [unfolded, setUnfolded] = useState(false);
  const { runs } = props.automation;
  if (!runs[0]) return <p className="text-xs text-faint">No runs yet.</p>;
  return (
    <div>
      <RunLine {...props} run={runs[0]} last>
        <Button kind="quiet" size="small" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          History ({runs.length})
          <ChevronRight className={cx("size-3.5 transition", unfolded && "rotate-90")} />
        </Button>
      </RunLine>
      {unfolded && (
        <div role="group" aria-label="History" className="mt-1 border-t pt-1">
          {runs.map((run) => (
            <RunLine key={run.id ?? run.startedAt} {...props} run={run} />
          ))}
        </div>
      )}
    </div>
  );
}

function RunLine(props: RunsProps & { run: ScheduleRun; last?: boolean; children?: ReactNode }) {
  const { run, last } = props;
  const openTask = useOpenTask();
  const chatId = run.chatId || props.automation.chatId;
  const how = endOf(run);
  const Icon = icons[how];
  const text = `${last ? "Last run " : ""}${runText(run, props.now)}`;
  return (
    <div className="flex min-h-7 flex-wrap items-center justify-end gap-x-1.5 text-xs">
      <div
        className={cx(
          "flex min-w-0 flex-1 basis-60 items-center gap-1.5",
          how === "failed" ? "text-danger" : "text-soft",
        )}
      >
        <Icon className={cx("size-3.5", how === "done" && "text-accent")} />
        {last && chatId ? (
          <button
            type="button"
            title={`Open the last run's task\n${text}`}
            onClick={() => openTask(chatId)}
            className="min-h-6 truncate rounded-sm hover:underline"
          >
            {text}
          </button>
        ) : (
          <span title={text} className="truncate">
            {text}
          </span>
        )}
        {Date.parse(run.finishedAt) > props.seenBefore && <Badge tone="accent">New</Badge>}
      </div>
      {chatId && (
        <Button
          kind="quiet"
          size="small"
          title="Open the task this run wrote in: what it was asked, every step and its full answer"
          onClick={() => openTask(chatId)}
        >
          Open task
        </Button>
      )}
      {props.children}
    </div>
  );
}
