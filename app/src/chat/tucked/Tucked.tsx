import type { ReactNode } from "react";

interface TuckedProps {
  title: string;
  summary?: ReactNode;
  aside?: ReactNode;
  /** A button of its own, at the end of the line. */
  action?: ReactNode;
  open: boolean;
  onToggle(open: boolean): void;
  children: ReactNode;
}

/** A line that unfolds, as those behind the composer. */
export function Tucked({ title, summary, aside, action, open, onToggle, children }: TuckedProps) {
  return (
    <div className="text-xs">
      <div className="flex items-center">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => onToggle(!open)}
          className="flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-3 text-left -outline-offset-2"
        >
          <span className="shrink-0 font-semibold">{title}</span>
          <span className="min-w-0 flex-1 truncate text-faint tabular-nums">{summary}</span>
          {aside}
        </button>
        {action}
      </div>
      {open && (
        <div
          role="group"
          aria-label={title}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
          tabIndex={0}
          className="max-h-[22vh] overflow-y-auto px-3 pb-2 -outline-offset-2"
        >
          {children}
        </div>
      )}
    </div>
  );
}
