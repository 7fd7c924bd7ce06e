// Small things that tell how something stands.
import { LoaderCircle, type LucideIcon } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { initials, monogram } from "@/lib/format";
import { cx, type Tone, toneFill, toneWash } from "./tone";

interface BadgeProps extends ComponentProps<"span"> {
  tone?: Tone;
  /** States are filled, facts are not. */
  kind?: "state" | "fact";
  icon?: LucideIcon;
}

export function Badge({ tone = "neutral", kind = "state", icon: Icon, className, children, ...props }: BadgeProps) {
  return (
    <span {...props} className={cx("badge", kind === "fact" ? "badge-fact" : toneWash[tone], className)}>
      {Icon && <Icon />}
      {children}
    </span>
  );
}

const named = (label?: string) => (label ? { role: "img", "aria-label": label } : { "aria-hidden": true });

interface StatusDotProps {
  tone?: Tone;
  pulsing?: boolean;
  /** Needed unless a word stands beside the dot. */
  label?: string;
  className?: string;
}

export function StatusDot({ tone = "accent", pulsing, label, className }: StatusDotProps) {
  const look = cx("inline-block size-1.5 shrink-0 rounded-full", toneFill[tone], pulsing && "animate-pulse", className);
  return <span {...named(label)} title={label} className={look} />;
}

export function Spinner({ label, className }: { label?: string; className?: string }) {
  return <LoaderCircle {...named(label)} className={cx("animate-spin", className)} />;
}

/** The className gives it the size of what it stands in for. */
export function Skeleton({ className = "h-8" }: { className?: string }) {
  return <div aria-hidden className={cx("animate-pulse rounded-md bg-chosen", className)} />;
}

export function Avatar({ name, picture, size }: { name: string; picture?: string; size?: "large" }) {
  const [broken, setBroken] = useState<string>();
  const round = cx("shrink-0 rounded-full", size === "large" ? "size-12 text-base" : "size-8 text-xs");
  if (picture && picture !== broken) {
    return <img src={picture} alt="" onError={() => setBroken(picture)} className={cx(round, "object-cover")} />;
  }
  return (
    <span aria-hidden className={cx(round, toneWash.accent, "grid place-items-center font-semibold")}>
      {initials(name)}
    </span>
  );
}

/** The icon at the head of a row; without one, two letters of the name. */
export function Tile({ icon: Icon, name = "", tone = "neutral" }: { icon?: LucideIcon; name?: string; tone?: Tone }) {
  const wash = tone === "neutral" ? "bg-hover text-soft" : toneWash[tone];
  return (
    <span aria-hidden className={cx("grid size-9 shrink-0 place-items-center rounded-md text-xs font-semibold", wash)}>
      {Icon ? <Icon /> : monogram(name)}
    </span>
  );
}

interface ProgressProps {
  label: string;
  percent: number;
  tone?: Tone;
  kind?: "bar" | "ring";
  className?: string;
}

export function Progress({ label, percent, tone = "accent", kind = "bar", className }: ProgressProps) {
  const share = Math.min(100, Math.max(0, percent));
  const meter = { role: "progressbar", "aria-label": label, "aria-valuenow": Math.round(share) };
  if (kind === "ring") {
    const circle = { cx: 8, cy: 8, r: 6.5, fill: "none", strokeWidth: 2, pathLength: 100 };
    return (
      <span {...meter} className={cx("inline-block size-4 shrink-0", className)}>
        <svg aria-hidden="true" viewBox="0 0 16 16" className="-rotate-90">
          <circle {...circle} className="stroke-line-strong" />
          <circle {...circle} strokeDasharray={`${share} 100`} className={toneStroke[tone]} />
        </svg>
      </span>
    );
  }
  return (
    <span {...meter} className={cx("block h-1 overflow-hidden rounded-full bg-line-strong", className)}>
      <span className={cx("block h-full rounded-full", toneFill[tone])} style={{ width: `${share}%` }} />
    </span>
  );
}

const toneStroke: Record<Tone, string> = {
  neutral: "stroke-edge",
  accent: "stroke-accent",
  attention: "stroke-attention-mark",
  danger: "stroke-danger",
  info: "stroke-info",
};

/** A large number with what it counts. */
export function Figure(props: { label: string; value: ReactNode; note?: ReactNode; className?: string }) {
  return (
    <dl className={cx("min-w-0", props.className)}>
      <dt className="text-xs text-soft">{props.label}</dt>
      <dd className="truncate text-xl font-semibold tabular-nums">{props.value}</dd>
      {props.note && <dd className="text-xs text-faint">{props.note}</dd>}
    </dl>
  );
}
