// Empty, loading and failed.
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from "lucide-react";
import { Component, type ErrorInfo, type ReactNode } from "react";
import { errorText } from "@/lib/format";
import { useElapsed } from "@/lib/useDelay";
import { Button } from "./Button";
import { Skeleton, Tile } from "./Status";
import { cx, type Tone, toneWash } from "./tone";

const LOADING_DELAY_MS = 150;
const toneIcons = { neutral: Info, info: Info, accent: CircleCheck, attention: TriangleAlert, danger: CircleAlert };

interface BannerProps {
  tone?: Tone;
  icon?: LucideIcon;
  title?: ReactNode;
  /** The way on: a small button or two. */
  action?: ReactNode;
  className?: string;
  children?: ReactNode;
}

export function Banner({ tone = "danger", icon: Icon = toneIcons[tone], title, action, ...props }: BannerProps) {
  return (
    <div
      role={tone === "danger" ? "alert" : undefined}
      className={cx("flex flex-wrap items-center gap-x-2 rounded-md px-2.5 py-0.5", toneWash[tone], props.className)}
    >
      <div className="flex min-w-0 flex-1 basis-40 gap-2 py-1.25 text-xs">
        <Icon className="mt-0.5 size-3.5" />
        <div className="min-w-0 wrap-anywhere">
          {title && <p className="font-semibold">{title}</p>}
          {props.children}
        </div>
      </div>
      {action && <div className="-mr-1.5 ml-auto flex items-center gap-1 py-0.5">{action}</div>}
    </div>
  );
}

/** What was wrong with the files that a list was read from. */
export function Diagnostics({ lines = [] }: { lines?: string[] }) {
  return lines.map((line, index) => (
    <Banner key={index} tone="attention">
      {line}
    </Banner>
  ));
}

interface EmptyProps {
  icon: LucideIcon;
  title: ReactNode;
  /** What fills it. */
  action?: ReactNode;
  className?: string;
  children?: ReactNode;
}

export function Empty({ icon, title, action, className, children }: EmptyProps) {
  return (
    <div className={cx("flex flex-col items-center justify-center px-6 py-12 text-center", className)}>
      <Tile icon={icon} />
      <p className="mt-3 max-w-full font-medium wrap-anywhere">{title}</p>
      {children && <div className="mt-1 max-w-sm text-soft wrap-anywhere">{children}</div>}
      {action && <div className="mt-4 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  );
}

/** Nothing at first, so that a quick answer does not flicker; then the text, or a skeleton. */
export function Loading({ children }: { children?: ReactNode }) {
  if (!useElapsed(LOADING_DELAY_MS)) return null;
  if (typeof children === "string") return <p className="px-6 py-12 text-center text-faint">{children}</p>;
  return children ?? <Skeleton className="h-24" />;
}

interface LoadedProps<Data> {
  query: { data: Data | undefined; error: unknown; isFetching: boolean; refetch(): unknown };
  loading?: ReactNode;
  /** In place of the error's own words. */
  failure?: ReactNode;
  /** Drawn when the data is an empty list. */
  empty?: ReactNode;
  children(data: Data): ReactNode;
}

/** What was loaded once stays while it is fetched again, and when that fails. */
export function Loaded<Data>({ query, loading, failure, empty, children }: LoadedProps<Data>) {
  if (query.data !== undefined) {
    return empty && Array.isArray(query.data) && query.data.length === 0 ? empty : children(query.data);
  }
  if (!query.error) return <Loading>{loading}</Loading>;
  const retry = (
    <Button kind="quiet" size="small" busy={query.isFetching} onClick={() => query.refetch()}>
      Try again
    </Button>
  );
  return <Banner action={retry}>{failure ?? errorText(query.error)}</Banner>;
}

interface ErrorBoundaryProps {
  /** In place of the words for a whole page. */
  fallback?(error: unknown, retry: () => void): ReactNode;
  children: ReactNode;
}

export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed?: { error: unknown } }> {
  state: { failed?: { error: unknown } } = {};

  static getDerivedStateFromError = (error: unknown) => ({ failed: { error } });

  componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error("page crashed", error, componentStack);
  }

  retry = () => this.setState({ failed: undefined });

  render() {
    const { failed } = this.state;
    if (!failed) return this.props.children;
    if (this.props.fallback) return this.props.fallback(failed.error, this.retry);
    return (
      <div role="alert" className="grid flex-1 place-items-center overflow-auto">
        <Empty
          icon={CircleAlert}
          title="This page hit an error"
          action={<Button onClick={this.retry}>Try again</Button>}
        >
          <p className="mb-2 font-mono text-xs text-danger">{errorText(failed.error, String(failed.error))}</p>
          The rest of the app is unaffected — switch pages from the sidebar, or try this one again.
        </Empty>
      </div>
    );
  }
}
