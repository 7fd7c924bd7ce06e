// The pieces that every viewer is put together from.
import { ArrowUpRight, FileQuestion } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { type FileRef, openInItsApp } from "@/api/task/files";
import { Banner, Button, cx, Empty, notify } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { whyNotShown } from "./wording";

export interface ViewerProps {
  file: FileRef;
}

export const notifyFailure = (error: unknown) => notify(errorText(error), "error");

export function OpenInItsApp({ file, kind }: ViewerProps & { kind: "quiet" | "plain" }) {
  function open() {
    if (file.workspace) openInItsApp(file).catch(notifyFailure);
    else notify("this conversation has no folder yet, so the file cannot be opened", "error");
  }
  const title = "Open it in the application your computer uses for this kind of file";
  return (
    <Button kind={kind} size="small" title={title} onClick={open}>
      Open in its app
      <ArrowUpRight className="size-3.5" />
    </Button>
  );
}

export interface LayoutProps extends ViewerProps {
  /** Has LibreOffice draw the document, where it is installed. */
  onExactLayout?(): void;
}

export function ExactLayout({ kind, onClick }: { kind: "quiet" | "plain"; onClick: LayoutProps["onExactLayout"] }) {
  if (!onClick) return null;
  const title = "Show LibreOffice's PDF of it: charts and effects drawn exactly";
  return (
    <Button kind={kind} size="small" title={title} onClick={onClick}>
      Exact layout
    </Button>
  );
}

/** In place of a file that the panel can't draw. */
export function NotShown({ file, reason, onExactLayout }: LayoutProps & { reason?: string }) {
  return (
    <Empty
      icon={FileQuestion}
      title={baseName(file.path)}
      action={
        <>
          <ExactLayout kind="plain" onClick={onExactLayout} />
          <OpenInItsApp file={file} kind="plain" />
        </>
      }
      className="flex-1"
    >
      <p>{whyNotShown(file.path)}</p>
      {reason && <p className="mt-2 text-xs text-faint">{reason}</p>}
    </Empty>
  );
}

export function Failure({ children }: { children: ReactNode }) {
  return <Banner className="m-3">{children}</Banner>;
}

export function Toolbar({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-9 shrink-0 flex-wrap items-center gap-1 border-b py-0.5 pr-2.5 pl-4 text-xs text-soft tabular-nums">
      {children}
    </div>
  );
}

export function Note({ children }: { children: ReactNode }) {
  return <p className="shrink-0 px-4 py-2 text-xs text-faint">{children}</p>;
}

/** Fills the rest of the panel and scrolls, also by keyboard. */
export function Scroller({ label, className, ...props }: ComponentProps<"section"> & { label: string }) {
  const look = cx("min-h-0 flex-1 overflow-auto -outline-offset-2 [overflow-anchor:none]", className);
  // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
  return <section aria-label={label} tabIndex={0} {...props} className={look} />;
}

export interface PlainCell {
  text: string;
  span?: number;
}

/** The first row is the header. */
export function PlainTable({ label, rows: [header = [], ...rows] }: { label: string; rows: PlainCell[][] }) {
  const cells = (row: PlainCell[], Cell: "th" | "td") =>
    row.map(({ text, span }, index) => (
      <Cell key={index} colSpan={span} className="border-b px-3 py-1.5 align-top first:pl-4">
        <div className="w-max max-w-80 whitespace-pre-wrap wrap-anywhere">{text}</div>
      </Cell>
    ));
  return (
    <Scroller label={label}>
      <table className="min-w-full border-separate border-spacing-0 text-left tabular-nums">
        <thead className="sticky top-0 bg-well text-xs">
          <tr>{cells(header, "th")}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>{cells(row, "td")}</tr>
          ))}
        </tbody>
      </table>
    </Scroller>
  );
}
