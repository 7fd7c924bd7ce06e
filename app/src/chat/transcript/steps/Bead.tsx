// One line on the thread of steps.
import { Check, ChevronRight, type LucideIcon, Minus, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import { cx, Spinner, StatusDot, type Tone, toneWash } from "@/kit";
import { duration, elapsed, SECOND_MS } from "@/lib/format";
import { useNow } from "@/lib/useNow";
import type { ToolEntry } from "../../run/entries";

const MARKS = new Map<string, [Tone, LucideIcon]>([
  ["done", ["accent", Check]],
  ["failed", ["danger", X]],
]);

export function Mark({ status, small, icon }: { status: string; small?: boolean; icon?: LucideIcon }) {
  const [tone, Usual] = MARKS.get(status) ?? ["attention", Minus];
  const Icon = icon ?? Usual;
  const named = { role: "img", "aria-label": status, title: status };
  if (status === "running") {
    return (
      <span {...named} className="bead text-accent">
        <Spinner />
      </span>
    );
  }
  return (
    <span {...named} className={cx("bead", !small && toneWash[tone])}>
      {small ? <StatusDot tone={tone} /> : <Icon />}
    </span>
  );
}

interface BeadProps {
  mark: ReactNode;
  summary: ReactNode;
  aside?: ReactNode;
  title?: string;
  /** Of a group: one of many, whose arrow shows only when it is pointed at. */
  inner?: boolean;
  /** With onToggle, when the caller keeps the state and draws what unfolds. */
  open?: boolean;
  onToggle?(open: boolean): void;
  /** Not in the document while folded. */
  children?: ReactNode;
}

export function Bead({ mark, summary, aside, title, inner, onToggle, children, ...props }: BeadProps) {
  const [ownOpen, setOwnOpen] = useState(false);
  const open = props.open ?? ownOpen;
  const unfolds = Boolean(children || onToggle);
  const line = (
    <>
      <span className={cx("min-w-0 truncate", inner && "text-soft")}>{summary}</span>
      {unfolds && (
        <ChevronRight
          className={cx(
            "size-3.5 text-faint transition",
            open && "rotate-90",
            inner && "opacity-0 group-hover/bead:opacity-100 group-focus-visible/bead:opacity-100",
          )}
        />
      )}
      <span className="ml-auto flex shrink-0 items-center gap-2 pl-2 text-xs text-faint tabular-nums">{aside}</span>
    </>
  );
  const look = "group/bead flex h-7 w-full items-center gap-1.5 rounded-sm text-left";
  return (
    <li>
      {mark}
      {unfolds ? (
        <button
          type="button"
          title={title}
          aria-expanded={open}
          onClick={() => (onToggle ?? setOwnOpen)(!open)}
          className={look}
        >
          {line}
        </button>
      ) : (
        <div title={title} className={look}>
          {line}
        </div>
      )}
      {open && children && <div className="flex flex-col gap-2 pt-0.5 pb-2">{children}</div>}
    </li>
  );
}

export const Thread = ({ children }: { children: ReactNode }) => <ol className="thread">{children}</ol>;

/** Only from a second on. */
export function StepTime({ step: { status, startedAt, finishedAt } }: { step: ToolEntry }) {
  const running = status === "running";
  const now = useNow(SECOND_MS, running);
  const time = startedAt === undefined ? 0 : (finishedAt ?? now) - startedAt;
  if (time < SECOND_MS) return null;
  return <span>{running ? elapsed(time) : duration(time)}</span>;
}

/** A labelled sentence of an unfolded step. */
export function Told({ label, text }: { label: string; text?: string }) {
  if (!text) return null;
  return (
    <p className="whitespace-pre-wrap text-soft wrap-anywhere">
      <span className="font-medium text-ink">{label}</span> {text}
    </p>
  );
}
