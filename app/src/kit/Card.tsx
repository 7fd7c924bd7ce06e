// The small containers.
import { ChevronLeft, ChevronRight, Hand, type LucideIcon } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { useElapsed } from "@/lib/useDelay";
import { IconButton } from "./Button";
import { cx } from "./tone";

/** Holds Rows and divides them; "padded" holds anything. */
export function Card({ kind = "rows", className, ...props }: ComponentProps<"div"> & { kind?: "rows" | "padded" }) {
  return <div {...props} className={cx("card min-w-0", kind === "rows" ? "divide-y" : "p-4", className)} />;
}

interface RowProps extends Omit<ComponentProps<"div">, "title"> {
  /** A Tile or an Avatar. */
  leading?: ReactNode;
  title: ReactNode;
  badges?: ReactNode;
  hint?: ReactNode;
  actions?: ReactNode;
  /** "flush" has no padding at its sides: outside a card. */
  kind?: "card" | "flush";
}

/** A row of a card. Its children are further lines under the title. */
export function Row({ leading, title, badges, hint, actions, kind = "card", className, children, ...props }: RowProps) {
  return (
    <div {...props} className={cx("flex gap-3.5 py-4", kind === "card" && "px-5", className)}>
      {leading}
      <div className="flex min-w-0 flex-1 flex-col justify-center gap-2">
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <div className="min-w-0 flex-1 basis-40 wrap-anywhere">
            <div className="flex flex-wrap items-center gap-x-2">
              <span className="min-w-0 font-semibold">{title}</span>
              {badges}
            </div>
            {hint && <div className="mt-0.5 text-soft">{hint}</div>}
          </div>
          {actions && <div className="flex flex-wrap items-center gap-1.5">{actions}</div>}
        </div>
        {children}
      </div>
    </div>
  );
}

/** A row to press, 32 px high: a file, an entry of a list. aria-current="page" marks the chosen one. */
export function RowButton({
  icon: Icon,
  aside,
  className,
  children,
  ...props
}: ComponentProps<"button"> & { icon?: LucideIcon; aside?: ReactNode }) {
  return (
    <button type="button" {...props} className={cx("row shrink-0", className)}>
      {Icon && <Icon />}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {aside && (
        <span className="flex shrink-0 items-center gap-1.5 text-xs font-normal text-faint tabular-nums">{aside}</span>
      )}
    </button>
  );
}

interface DisclosureProps {
  summary: ReactNode;
  /** At the right of the summary. */
  aside?: ReactNode;
  /** With onToggle, when the caller keeps the state. */
  open?: boolean;
  onToggle?(open: boolean): void;
  defaultOpen?: boolean;
  className?: string;
  /** Not in the document while folded. */
  children: ReactNode;
}

export function Disclosure({
  summary,
  aside,
  onToggle,
  defaultOpen = false,
  className,
  children,
  ...props
}: DisclosureProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  const open = props.open ?? ownOpen;

  function toggle() {
    setOwnOpen(!open);
    onToggle?.(!open);
  }

  return (
    <div className={cx("min-w-0", className)}>
      <div className="flex items-center justify-between gap-3">
        <button
          type="button"
          aria-expanded={open}
          onClick={toggle}
          className="flex min-h-7 min-w-0 items-center gap-1.5 rounded-sm text-left text-soft hover:text-ink"
        >
          <span className="min-w-0 truncate">{summary}</span>
          <ChevronRight className={cx("size-3.5 text-faint transition", open && "rotate-90")} />
        </button>
        {aside && <span className="flex shrink-0 items-center gap-2 text-xs text-faint tabular-nums">{aside}</span>}
      </div>
      {open && children}
    </div>
  );
}

/** Output, a command, a diff. With a max-h-… it scrolls, also by keyboard. */
export function Well({ kind = "code", className, ...props }: ComponentProps<"div"> & { kind?: "code" | "text" }) {
  return (
    <div
      tabIndex={className?.includes("max-h-") ? 0 : undefined}
      {...props}
      className={cx(
        "overflow-auto rounded-md border bg-well px-3 py-2 wrap-anywhere",
        kind === "code" && "font-mono text-xs whitespace-pre-wrap",
        className,
      )}
    />
  );
}

interface YourTurnProps extends ComponentProps<"section"> {
  title: string;
  icon?: LucideIcon;
  hint?: ReactNode;
  /** At the right of the title: a badge, a clock. */
  aside?: ReactNode;
}

// It may come to where the person is about to press something else.
const UNREAD_MS = 500;

/** Whatever waits for the person. It never takes the focus, and at first no press. */
export function YourTurn({ title, icon: Icon = Hand, hint, aside, className, children, ...props }: YourTurnProps) {
  const unread = !useElapsed(UNREAD_MS);
  return (
    <section
      inert={unread}
      aria-label={title}
      {...props}
      className={cx("your-turn flex flex-col gap-3 p-3.5", className)}
    >
      <div className="flex items-start gap-2">
        <Icon className="mt-0.5 text-attention" />
        <div className="min-w-0 flex-1 wrap-anywhere">
          <h2 className="font-semibold">{title}</h2>
          {hint && <div className="mt-0.5 text-xs text-soft">{hint}</div>}
        </div>
        {aside}
      </div>
      {children}
    </section>
  );
}

export interface Column<Item> {
  title: string;
  cell(item: Item): ReactNode;
  /** Numbers stand at the right. */
  numeric?: boolean;
}

interface TableProps<Item> {
  label: string;
  columns: Column<Item>[];
  items: readonly Item[];
  className?: string;
}

export function Table<Item>({ label, columns, items, className }: TableProps<Item>) {
  const cell = (column: Column<Item>) =>
    cx("px-3 py-2 first:pl-5 last:pr-5", column.numeric ? "text-right whitespace-nowrap tabular-nums" : "text-left");
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
    <section aria-label={label} tabIndex={0} className={cx("overflow-x-auto rounded-lg -outline-offset-2", className)}>
      <table className="w-full">
        <thead>
          <tr>
            {columns.map((column) => (
              <th key={column.title} scope="col" className={cx(cell(column), "text-xs font-medium text-faint")}>
                {column.title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {items.map((item, index) => (
            <tr key={index} className="border-t">
              {columns.map((column) => (
                <td key={column.title} className={cell(column)}>
                  {column.cell(item)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}

interface PagerProps {
  /** Counted from 1. */
  page: number;
  pages: number;
  onChange(page: number): void;
  /** What is paged: "page", "slide". */
  noun?: string;
  className?: string;
  /** In place of "2 / 7". */
  children?: ReactNode;
}

export function Pager({ page, pages, onChange, noun = "page", className, children }: PagerProps) {
  return (
    <div className={cx("flex items-center gap-1", className)}>
      <IconButton
        icon={ChevronLeft}
        size="small"
        label={`Previous ${noun}`}
        disabled={page <= 1}
        onClick={() => onChange(page - 1)}
      />
      <span className="text-xs whitespace-nowrap text-faint tabular-nums">{children ?? `${page} / ${pages}`}</span>
      <IconButton
        icon={ChevronRight}
        size="small"
        label={`Next ${noun}`}
        disabled={page >= pages}
        onClick={() => onChange(page + 1)}
      />
    </div>
  );
}
