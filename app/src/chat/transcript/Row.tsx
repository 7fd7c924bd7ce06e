import { memo, Suspense } from "react";
import { automationIdIn, ScheduleCard } from "@/schedules";
import { HandOver } from "../prompts/HandOver";
import { PermissionRequest } from "../prompts/PermissionRequest";
import type { Item, ToolEntry } from "../run/entries";
import { useTaskState } from "../run/useTask";
import { ArchivedPlan } from "../tucked/Plan";
import { Answers, Artifact, Failure, Notice } from "./cards";
import { Reply } from "./Reply";
import { LoadedSkill, SingleStep, Steps } from "./steps/Steps";
import { UserMessage } from "./UserMessage";

export function Step({ step }: { step: ToolEntry }) {
  // Of a run without this window, the stored step can't tell that it still waits: its card does.
  const hasCard = useTaskState(({ waitingStep: card }) => card && card !== step && card.callId === step.callId);
  if (hasCard) return null;
  if (step.tool === "skill" && step.status === "done") return <LoadedSkill step={step} />;
  if (step.tool === "browser_ask_user") return <HandOver step={step} />;
  if (step.tool === "request_permission") return <PermissionRequest step={step} />;
  const automation = step.tool === "cron_create" && step.status === "done" && automationIdIn(step.result ?? "");
  if (automation) {
    return (
      <Suspense>
        <ScheduleCard id={automation} args={step.args ?? {}} />
      </Suspense>
    );
  }
  return <SingleStep step={step} />;
}

export const Row = memo(function Row({ item, last }: { item: Item; last: boolean }) {
  switch (item.kind) {
    case "user":
      return <UserMessage entry={item} />;
    case "assistant":
      return <Reply entry={item} last={last} />;
    case "group":
      return <Steps steps={item.steps} />;
    case "tool":
      return <Step step={item} />;
    case "notice":
      return <Notice entry={item} />;
    case "error":
      return <Failure entry={item} last={last} />;
    case "answers":
      return <Answers entry={item} />;
    case "archived-plan":
      return <ArchivedPlan todos={item.todos} />;
    case "artifact":
      return <Artifact entry={item} />;
    default:
      item satisfies never;
  }
});
