// The task has asked the person to do something in its browser.
import { Globe } from "lucide-react";
import { useState } from "react";
import { handBack } from "@/api/task/runs";
import { Button, cx, YourTurn } from "@/kit";
import { cut } from "@/lib/format";
import type { ToolEntry } from "../run/entries";
import { useRunning, useTask, useTaskState } from "../run/useTask";
import { Bead, Mark, StepTime, Thread, Told } from "../transcript/steps/Bead";
import { oneLine, textArg } from "../wording/names";

const CLAMPED_LENGTH = 160;

function textsOf({ args }: ToolEntry) {
  const reason = textArg(args, "reason").trim();
  const [sentence = ""] = oneLine(reason).split(/(?<=[.!?]) /, 1);
  const title =
    textArg(args, "title") || (sentence.length > 70 ? cut(sentence, 67) : sentence) || "Take over the browser";
  return { title, reason: oneLine(reason) === title ? "" : reason };
}

export function Waiting({ step }: { step: ToolEntry }) {
  return (
    <span className="flex h-5 shrink-0 items-center gap-1.5 text-xs text-faint tabular-nums">
      waiting <StepTime step={step} />
    </span>
  );
}

export function HandOver({ step }: { step: ToolEntry }) {
  if (step.status === "running") return <Request step={step} />;
  const { title, reason } = textsOf(step);
  const done = step.status === "done";
  return (
    <Thread>
      <Bead
        mark={<Mark status={step.status} icon={Globe} />}
        summary={`${done ? "You took over" : "Hand-over ended"} · ${title}`}
        aside={<StepTime step={step} />}
      >
        <Told label="Asked:" text={reason || title} />
        <Told label={done ? "The task was told:" : "What happened:"} text={step.result} />
      </Bead>
    </Thread>
  );
}

function Request({ step }: { step: ToolEntry }) {
  const task = useTask();
  const chatId = useTaskState((state) => state.chatId);
  const browserHidden = useTaskState((state) => state.panel !== "browser");
  const running = useRunning();
  const [whole, setWhole] = useState(false);
  const { title, reason } = textsOf(step);
  const long = reason.length > CLAMPED_LENGTH || reason.split("\n").length > 4;
  return (
    <YourTurn icon={Globe} title="Your turn in the browser" aside={<Waiting step={step} />}>
      <div className="wrap-anywhere">
        <p className="text-base">{title}</p>
        {reason && (
          <p className={cx("mt-1 whitespace-pre-wrap text-soft", long && !whole && "line-clamp-4")}>{reason}</p>
        )}
        {long && (
          <Button kind="quiet" size="small" onClick={() => setWhole(!whole)} className="-ml-2.5">
            {whole ? "Show less" : "Show more"}
          </Button>
        )}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button kind="primary" onClick={() => handBack(chatId)}>
          Done — hand back
        </Button>
        {browserHidden && <Button onClick={() => task.set({ panel: "browser" })}>Show the browser</Button>}
      </div>
      <p className="text-xs text-faint">
        The task waits until you hand back.{running && " Or answer below instead — sending it hands back."}
      </p>
    </YourTurn>
  );
}
