import { ArrowUpRight, Check, Copy, type LucideIcon, X } from "lucide-react";
import type { ComponentProps } from "react";
import { copyToClipboard, type RichCopy } from "@/lib/clipboard";
import { keyHint } from "@/lib/keys";
import { useMoment } from "@/lib/useDelay";
import { Spinner } from "./Status";
import { cx } from "./tone";

const kinds = { primary: "button-primary", plain: "button-plain", quiet: "button-quiet", danger: "button-danger" };
const sizes = { small: "button-small", normal: "", large: "h-10 px-5 text-base" };
const COPIED_MS = 2000;

interface Look {
  kind?: keyof typeof kinds;
  size?: keyof typeof sizes;
}

export interface ButtonProps extends ComponentProps<"button">, Look {
  icon?: LucideIcon;
  /** Shows a spinner and takes no press, but keeps the focus, which a disabled button would lose. */
  busy?: boolean;
}

export function Button({ kind = "plain", size = "normal", icon: Icon, busy, className, ...props }: ButtonProps) {
  return (
    <button
      type="button"
      {...props}
      aria-disabled={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : props.onClick}
      className={cx("button", kinds[kind], sizes[size], className)}
    >
      {busy ? <Spinner /> : Icon && <Icon />}
      {props.children}
    </button>
  );
}

type IconButtonProps = Omit<ButtonProps, "children"> & { icon: LucideIcon; label: string };

export function IconButton({ label, size, className, ...props }: IconButtonProps) {
  const square = cx("button-icon", size === "small" && "size-7", className);
  return <Button kind="quiet" title={label} aria-label={label} {...props} className={square} />;
}

interface CopyButtonProps extends Look {
  text: string | (() => string);
  rich?(): RichCopy;
  label?: string;
  /** Shows the label beside the icon. */
  worded?: boolean;
  className?: string;
}

export function CopyButton({ text, rich, label = "Copy", worded, ...props }: CopyButtonProps) {
  const [outcome, setOutcome] = useMoment<{ icon: LucideIcon; label: string }>(COPIED_MS);

  async function copy() {
    try {
      await copyToClipboard(typeof text === "string" ? text : text(), rich?.());
      setOutcome({ icon: Check, label: "Copied" });
    } catch (error) {
      console.warn("Failed to copy:", error);
      setOutcome({ icon: X, label: "Couldn't copy" });
    }
  }

  const shown = outcome ?? { icon: Copy, label };
  if (!worded) return <IconButton size="small" {...props} {...shown} onClick={copy} />;
  return (
    <Button kind="quiet" size="small" {...props} icon={shown.icon} onClick={copy}>
      {shown.label}
    </Button>
  );
}

/** Keys as lib/keys writes them: "Mod+k". */
export function Kbd({ keys, className }: { keys: string; className?: string }) {
  return <kbd className={cx("shrink-0 font-sans text-xs font-normal text-faint", className)}>{keyHint(keys)}</kbd>;
}

/** Opens in the person's browser. A link in a text; with a kind, it looks like a button. */
export function ExternalLink({ kind, size = "normal", className, children, ...props }: ComponentProps<"a"> & Look) {
  const look = kind
    ? cx("button hover:bg-hover", kinds[kind], sizes[size], kind === "primary" && "hover:bg-accent!")
    : "rounded-sm text-accent underline underline-offset-2";
  return (
    <a target="_blank" rel="noopener noreferrer" {...props} className={cx(look, className)}>
      {children}
      {kind && <ArrowUpRight className="-mr-0.5 size-3.5" />}
    </a>
  );
}
