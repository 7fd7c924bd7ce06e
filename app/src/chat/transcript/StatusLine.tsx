import { handBack, keepControl } from "@/api/task/runs";
import { Button, StatusDot } from "@/kit";
import { SECOND_MS } from "@/lib/format";
import { useNow } from "@/lib/useNow";
import { runningStep } from "../run/state";
import { useTask, useTaskFields } from "../run/useTask";
import { runStatus } from "../wording/status";

export function StatusLine() {
  const task = useTask();
  const now = useNow(SECOND_MS);
  const state = useTaskFields(
    "pause",
    "approval",
    "planReview",
    "question",
    "todos",
    "activityAt",
    "actions",
    "stepChanges",
  );
  const { chatId, pause } = state;
  const { kind, text, details } = runStatus(state, now);
  return (
    <div className="flex min-h-7 flex-wrap items-center gap-2 text-xs text-soft">
      <p className="flex min-w-0 gap-2.5">
        <span className="grid h-4.5 w-5 shrink-0 place-items-center">
          <StatusDot tone={kind === "working" ? "accent" : "attention"} pulsing={kind !== "waiting"} />
        </span>
        <span>
          {text} <span className="ml-1 text-faint tabular-nums">{details.join(" · ")}</span>
        </span>
      </p>
      {kind === "stalled" && (
        <Button size="small" onClick={() => task.stop()}>
          Stop
        </Button>
      )}
      {pause?.heldBy && !runningStep(state, "browser_ask_user") && (
        <Button size="small" onClick={() => handBack(chatId)}>
          Hand back
        </Button>
      )}
      {pause?.heldBy && pause.resumeAfterIdle > 0 && (
        <Button
          size="small"
          kind="quiet"
          title="Stay in control until you hand it back"
          onClick={() => keepControl(chatId)}
        >
          Keep control
        </Button>
      )}
    </div>
  );
}
