// The large containers: the title strip, a page, a panel, a section.
import { type LucideIcon, X } from "lucide-react";
import { createContext, type ReactNode, use } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "./Button";
import { StatusDot } from "./Status";
import { cx, type Tone, toneWash } from "./tone";

/** The part of the title strip that follows the title. The frame provides it. */
export const StripSlot = createContext<HTMLElement | null>(null);

/** Draws its children into the title strip, a flex row and a container; ml-auto sends them to the right. */
export function Strip({ children }: { children: ReactNode }) {
  const slot = use(StripSlot);
  return slot && createPortal(children, slot);
}

interface PageProps {
  /** The sentence under the strip. */
  intro?: ReactNode;
  /** At the right of the strip: small buttons. */
  actions?: ReactNode;
  children: ReactNode;
}

export function Page({ intro, actions, children }: PageProps) {
  return (
    <div className="@container min-h-0 flex-1 overflow-y-auto px-6">
      {actions && (
        <Strip>
          <div className="ml-auto flex items-center gap-2">{actions}</div>
        </Strip>
      )}
      <div className="mx-auto flex max-w-page flex-col gap-4 pt-8 pb-12">
        {intro && <p className="mb-2 max-w-read text-soft">{intro}</p>}
        {children}
      </div>
    </div>
  );
}

interface PanelProps {
  label: string;
  /** In the bar, in place of the label. */
  title?: ReactNode;
  /** Before the title: the way back. */
  leading?: ReactNode;
  actions?: ReactNode;
  onClose?(): void;
  closeLabel?: string;
  className?: string;
  children: ReactNode;
}

export function Panel({
  label,
  title = label,
  leading,
  actions,
  onClose,
  closeLabel,
  className,
  children,
}: PanelProps) {
  return (
    <section
      aria-label={label}
      className={cx("@container flex h-full min-h-0 min-w-0 flex-1 flex-col bg-sheet", className)}
    >
      <div className={cx("flex h-11 shrink-0 items-center gap-1 border-b pr-2.5", leading ? "pl-3" : "pl-4")}>
        {leading}
        <div className="min-w-0 flex-1 truncate p-1 font-medium">{title}</div>
        {actions}
        {onClose && <IconButton icon={X} size="small" label={closeLabel ?? "Close panel"} onClick={onClose} />}
      </div>
      <div className="flex min-h-0 flex-1 flex-col overflow-auto">{children}</div>
    </section>
  );
}

interface PanelLineProps {
  label?: string;
  tone: Tone;
  /** In place of the dot. */
  icon?: LucideIcon;
  /** Small buttons. */
  action?: ReactNode;
  children: ReactNode;
}

/** Under a panel's bar: how things stand. As high with two lines as with one, so that nothing below it moves. */
export function PanelLine({ label, tone, icon: Icon, action, children }: PanelLineProps) {
  return (
    <div
      {...(label && { role: "group", "aria-label": label })}
      className={cx(
        "flex min-h-11 shrink-0 items-center gap-2 border-b pr-2.5 pl-5 text-xs",
        tone === "neutral" ? "text-soft" : toneWash[tone],
      )}
    >
      {Icon ? <Icon className="size-3.5" /> : <StatusDot tone={tone} pulsing={tone === "accent"} />}
      <p className="min-w-0 flex-1 py-0.5 wrap-anywhere">{children}</p>
      {action && <div className="flex gap-1.5 text-ink">{action}</div>}
    </div>
  );
}

interface SectionProps {
  title: string;
  count?: number;
  hint?: ReactNode;
  actions?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function Section({ title, count, hint, actions, className, children }: SectionProps) {
  return (
    <section aria-label={title} className={cx("flex min-w-0 flex-col gap-2", className)}>
      <div className="flex min-h-7 flex-wrap items-center gap-2">
        <div className="min-w-0 flex-1 basis-40">
          <h2 className="font-semibold">
            {title}
            {count !== undefined && <span className="ml-1.5 text-xs font-normal text-faint tabular-nums">{count}</span>}
          </h2>
          {hint && <p className="text-xs text-faint">{hint}</p>}
        </div>
        {actions}
      </div>
      {children}
    </section>
  );
}
