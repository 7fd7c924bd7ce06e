import type { ReactNode } from "react";
import { Button, cx, Popover } from "@/kit";
import { baseName, tokenCount } from "@/lib/format";
import type { ContextUsage } from "../run/state";
import { useTaskFields } from "../run/useTask";
import {
  contextLines,
  contextTitle,
  filledShare,
  isNearlyFull,
  lastTurnLine,
  percent,
  taskLines,
} from "../wording/usage";

const LEAST_FILLED = 0.02;
const CIRCLE = { cx: 9, cy: 9, r: 7, fill: "none", strokeWidth: 2, pathLength: 1 };

export function UsageMeter({ model }: { model: string }) {
  const { context, usage, run, ...state } = useTaskFields("context", "usage", "lastTurn", "run");
  const lastTurn = state.lastTurn ?? usage?.lastRun;
  if (!context && !usage && !lastTurn) return null;

  const title = context ? contextTitle(context) : "Usage";
  const full = context && isNearlyFull(context);
  const filled = Math.max(LEAST_FILLED, context ? filledShare(context) : 0);
  return (
    <Popover
      label="Usage"
      above
      width={360}
      button={(opener) => (
        <Button {...opener} kind="quiet" size="small" title={title} aria-label={title} className="px-1.5">
          <svg aria-hidden="true" viewBox="0 0 18 18" className="size-4.5 -rotate-90">
            <circle {...CIRCLE} className="stroke-line-strong" />
            <circle
              {...CIRCLE}
              strokeDasharray={`${filled} 1`}
              className={full ? "stroke-attention-mark" : "stroke-accent"}
            />
          </svg>
          {full && (
            <span className="text-attention tabular-nums @max-md:hidden">{percent(context.used, context.window)}%</span>
          )}
        </Button>
      )}
    >
      <div className="flex flex-col gap-3 text-xs text-soft tabular-nums *:not-first:border-t *:not-first:pt-3">
        {context && (
          <Part
            title="Context"
            aside={`${baseName(model)} · ${tokenCount(context.window)} window`}
            lines={contextLines(context)}
          >
            <Bar context={context} />
          </Part>
        )}
        {usage && <Part title="This task" lines={taskLines(usage)} />}
        {lastTurn && !run && <p className="text-faint">{lastTurnLine(lastTurn)}</p>}
      </div>
    </Popover>
  );
}

function Part({
  title,
  aside,
  lines,
  children,
}: {
  title: string;
  aside?: string;
  lines: string[];
  children?: ReactNode;
}) {
  return (
    <div className="flex flex-col gap-0.5">
      <div className="flex items-baseline justify-between gap-3">
        <h2 className="shrink-0 text-sm font-semibold text-ink">{title}</h2>
        <span className="truncate text-faint">{aside}</span>
      </div>
      {children}
      {lines.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
}

function Bar({ context }: { context: ContextUsage }) {
  const share = (tokens: number) => `${Math.min(100, (100 * tokens) / context.window)}%`;
  return (
    <div aria-hidden className="relative my-1.5 flex h-1.5 overflow-hidden rounded-full bg-chosen">
      <span
        style={{ width: share(context.used) }}
        className={cx("shrink-0", isNearlyFull(context) ? "bg-attention-mark" : "bg-accent")}
      />
      <span style={{ width: share(context.answerRoom) }} className="bg-line-strong" />
      {context.compactAt > 0 && (
        <span style={{ left: share(context.compactAt) }} className="absolute inset-y-0 w-0.5 bg-soft" />
      )}
    </div>
  );
}
