import { Check, X } from "lucide-react";
import { useState } from "react";
import { IconButton, Spinner } from "@/kit";
import { counted, stepAge } from "@/lib/format";
import { useNow } from "@/lib/useNow";
import { isStep } from "../run/entries";
import { useTaskFields } from "../run/useTask";
import { recentActivity } from "../wording/status";
import { describeStep } from "../wording/step";
import { Tucked } from "./Tucked";

const REFRESH_MS = 5000;

/** Drawn during a run only, so that the next one brings it back. */
export function ActivityFeed() {
  const [hidden, setHidden] = useState(false);
  const [open, setOpen] = useState(false);
  const now = useNow(REFRESH_MS, open);
  const taken = useTaskFields("stepChanges").entries.filter(isStep);
  const newest = taken.at(-1);
  if (hidden || !newest) return null;

  const steps = recentActivity(taken);
  const { title, detail } = describeStep(newest.tool, newest.args, newest.status);
  const summary = (
    <>
      {counted(steps.length, "event")}
      {!open && <span className="ml-1.5 text-soft"> {`${title} ${detail}`}</span>}
    </>
  );
  const hide = (
    <IconButton icon={X} size="small" label="Hide the activity feed" onClick={() => setHidden(true)} className="mr-1" />
  );
  return (
    <Tucked title="Live activity" summary={summary} action={hide} open={open} onToggle={setOpen}>
      <ol>
        {steps.map(({ key, status, label, detail, at }) => (
          <li key={key} className="flex items-center gap-2 py-0.5">
            <span role="img" aria-label={status}>
              {status === "running" && <Spinner className="size-3 text-accent" />}
              {status === "done" && <Check className="size-3 stroke-[2.5] text-accent" />}
              {status === "failed" && <X className="size-3 stroke-[2.5] text-danger" />}
            </span>
            <span title={detail} className="min-w-0 flex-1 truncate">
              {label} <span className="ml-1 font-mono text-faint">{detail}</span>
            </span>
            <span className="text-faint tabular-nums">{stepAge(at, now)}</span>
          </li>
        ))}
      </ol>
    </Tucked>
  );
}
