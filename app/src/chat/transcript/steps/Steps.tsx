import { Shapes } from "lucide-react";
import { memo, useState } from "react";
import { Badge, Well } from "@/kit";
import { duration, SECOND_MS } from "@/lib/format";
import type { ToolEntry } from "../../run/entries";
import { groupCounts, groupDuration, groupPlanSteps, groupSummary } from "../../wording/group";
import { textArg } from "../../wording/names";
import { describeStep } from "../../wording/step";
import { Bead, Mark, StepTime, Thread } from "./Bead";
import { DiffCounts } from "./Diff";
import { StepBody } from "./StepBody";

const STATUS_WORDS = new Map([
  ["denied", "declined"],
  ["unanswered", "not answered in time"],
  ["disabled", "skipped"],
]);

export function Steps({ steps }: { steps: ToolEntry[] }) {
  const [toggled, setToggled] = useState<boolean>();
  const { running, failed, declined, unanswered, skipped } = groupCounts(steps);
  const open = toggled ?? running > 0;
  const time = groupDuration(steps);
  const statuses = steps.map((step) => step.status);
  const ended = ["failed", "stopped", "done"].find((status) => statuses.includes(status)) ?? statuses[0] ?? "done";
  const summary = groupSummary(steps);
  const aside = (
    <>
      {running > 0 && <span>{`${steps.length - running} of ${steps.length}`}</span>}
      {failed > 0 && <span className="text-danger">{failed} failed</span>}
      {declined > 0 && <span className="text-attention">{declined} declined</span>}
      {unanswered > 0 && <span className="text-attention">{unanswered} not answered in time</span>}
      {skipped > 0 && <span>{skipped} skipped</span>}
      {time >= SECOND_MS && <span>{duration(time)}</span>}
    </>
  );
  return (
    <div className={steps[0]?.agent && "pl-7.5"}>
      <Thread>
        <Bead
          mark={<Mark status={running > 0 ? "running" : ended} />}
          {...{ summary, aside, open }}
          title={groupPlanSteps(steps) ?? summary}
          onToggle={setToggled}
        />
        {open && steps.map((step) => <Step key={step.id} step={step} inner />)}
      </Thread>
    </div>
  );
}

export function SingleStep({ step }: { step: ToolEntry }) {
  return (
    <div className={step.agent && "pl-7.5"}>
      <Thread>
        <Step step={step} />
      </Thread>
    </div>
  );
}

const Step = memo(function Step({ step, inner }: { step: ToolEntry; inner?: boolean }) {
  const [open, setOpen] = useState(false);
  const { status, args, diff, media = [] } = step;
  const text = describeStep(step.tool, args, status);
  const detail = args ? text.detail : step.detail;
  const picture = media.find(({ type }) => type.startsWith("image/"));
  const hasBody = Boolean(args || detail || step.result || diff || media.length > 0);

  const summary = (
    <>
      {step.agent && <Badge className="mr-1.5">{step.agent}</Badge>}
      {text.title}
      {detail && <span className={text.code ? "ml-1 font-mono text-xs text-faint" : "ml-1 text-faint"}> {detail}</span>}
    </>
  );
  const aside = (
    <>
      {picture && !open && (
        <img src={picture.url} alt="" loading="lazy" className="h-6 w-9 rounded-sm border object-cover" />
      )}
      {status !== "running" && status !== "done" && (
        <span className={status === "failed" ? "text-danger" : "text-attention"}>
          {STATUS_WORDS.get(status) ?? status}
        </span>
      )}
      {diff && <DiffCounts diff={diff} />}
      <StepTime step={step} />
    </>
  );
  return (
    <Bead
      mark={<Mark status={status} small={inner} />}
      {...{ summary, aside, inner, open }}
      title={`${text.title} ${step.detail || detail}`.trim()}
      onToggle={hasBody ? setOpen : undefined}
    >
      {hasBody && <StepBody step={step} />}
    </Bead>
  );
});

export function LoadedSkill({ step }: { step: ToolEntry }) {
  const { result = "" } = step;
  const tokens = Math.round(result.length / 4);
  const [firstLine] = result
    .replace(/^<skill .*/, "")
    .trim()
    .replace(/^#+ /, "")
    .split("\n", 1);
  const aside = (
    <>
      <span>~{tokens >= 1000 ? `${(tokens / 1000).toFixed(1)}k` : tokens} tokens</span>
      {result && <span className="font-medium text-soft">view</span>}
    </>
  );
  return (
    <div>
      <Thread>
        <Bead
          mark={<Mark status={step.status} icon={Shapes} />}
          summary={`Skill loaded · ${textArg(step.args, "name") || step.detail || "skill"}`}
          aside={aside}
        >
          {result && <Well className="max-h-80">{result}</Well>}
        </Bead>
      </Thread>
      <p className="pl-7.5 text-xs text-faint">
        {firstLine && <span className="block truncate">{firstLine}</span>}
        Palvo follows this recipe for the rest of the task.
      </p>
    </div>
  );
}
