// The one renderer of Markdown. What it is given comes from a model or a stranger's file: no HTML of it is markup,
// and nothing is fetched from another host unless the person asks.
import { Component, memo, type ReactNode, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import remarkGfm from "remark-gfm";
import { defaultComponents, Streamdown, type StreamdownProps } from "streamdown/core";
import { cx } from "@/kit";
import { createStore, useStore } from "@/lib/store";
import { CodeBlock } from "./CodeBlock";
import { remarkCitations } from "./citations";
import { Code, type FileLinks, FilesContext, Link, Picture, Table, Tick } from "./elements";
import { nestsTooMuch } from "./emphasis";
import { remarkLists } from "./lists";
import { padsTooMuch } from "./padding";
import { isTooLong, partsOf } from "./parts";

export interface MarkdownProps extends FileLinks {
  content: string;
  isStreaming?: boolean;
  size?: "sm" | "lg";
  className?: string;
}

// Streamdown's own components bring a look of their own.
const plainTags = Object.fromEntries(Object.keys(defaultComponents).map((tag) => [tag, tag]));
const components = { ...plainTags, a: Link, img: Picture, pre: CodeBlock, code: Code, table: Table, input: Tick };

type Plugins = Pick<StreamdownProps, "remarkPlugins" | "rehypePlugins">;
const remarkPlugins = [remarkGfm, remarkLists, remarkCitations];
const withoutMath: Plugins = { remarkPlugins, rehypePlugins: [] };
const withMath = createStore<Plugins | undefined>(undefined);

async function loadMath() {
  const { remark = [], rehype } = await import("./math");
  withMath.update((loaded) => loaded ?? { remarkPlugins: [...remarkPlugins, ...remark], rehypePlugins: rehype });
}

/** Else the first formula of an answer would have all of it drawn anew. */
export const preloadMath = () => void loadMath().catch(() => {}); // the formula tries again, and tells

function usePlugins(content: string): Plugins {
  const [loadedBefore] = useState(() => withMath.get());
  const needsMath = content.includes("$$");
  useEffect(() => {
    if (needsMath) loadMath().catch((error) => console.warn("Failed to load mathematics:", error));
  }, [needsMath]);
  return useStore(withMath, (plugins) => loadedBefore ?? ((needsMath && plugins) || withoutMath));
}

const SCALES = { sm: "text-sm", base: "text-base", lg: "text-lg" };
const UNFINISHED = { linkMode: "text-only" } as const;

export const Markdown = memo(function Markdown({ content, isStreaming = false, size, ...props }: MarkdownProps) {
  const { workspace, producedFiles, onOpenFile, onlyProduced } = props;
  const files = useMemo(
    () => ({ workspace, producedFiles, onOpenFile, onlyProduced }),
    [workspace, producedFiles, onOpenFile, onlyProduced],
  );
  const plugins = usePlugins(content);
  const [hasStreamed] = useState(isStreaming); // then it is drawn already, and would shrink at its end
  const parts = useMemo(() => (hasStreamed ? [content] : partsOf(content)), [hasStreamed, content]);
  const [shown, setShown] = useState(1);
  return (
    <div className={cx("min-w-0 wrap-break-word", SCALES[size ?? "base"], props.className)}>
      <FilesContext value={files}>
        {parts
          .slice(0, shown)
          .map((part, index) =>
            !hasStreamed && isTooLong(part) ? (
              <AsWritten key={index}>{part}</AsWritten>
            ) : (
              <Part key={index} content={part} isStreaming={isStreaming} plugins={plugins} />
            ),
          )}
      </FilesContext>
      {shown < parts.length && <Continued key={shown} onSeen={() => setShown(shown + 1)} />}
    </div>
  );
});

const Part = memo(function Part({ content, isStreaming, plugins }: Attempt & { plugins: Plugins }) {
  return (
    <RawOnFailure content={content} isStreaming={isStreaming}>
      <Streamdown
        key={String(plugins === withoutMath)}
        {...plugins}
        components={components}
        mode={isStreaming ? "streaming" : "static"}
        isAnimating={isStreaming}
        parseIncompleteMarkdown={isStreaming}
        remend={UNFINISHED}
        className="prose space-y-0 text-[length:inherit] leading-[inherit]"
      >
        {content}
      </Streamdown>
    </RawOnFailure>
  );
});

/** Below the parts that are drawn. */
function Continued({ onSeen }: { onSeen(): void }) {
  const end = useRef<HTMLParagraphElement>(null);
  const onVisible = useEffectEvent(onSeen);
  useEffect(() => {
    const watcher = new IntersectionObserver((seen) => seen.at(-1)?.isIntersecting && onVisible());
    if (end.current) watcher.observe(end.current);
    return () => watcher.disconnect();
  }, []);
  return (
    <p ref={end} className="py-4 text-faint">
      The text goes on…
    </p>
  );
}

const AsWritten = ({ children }: { children: string }) => <p className="whitespace-pre-wrap">{children}</p>;

interface Attempt {
  content: string;
  isStreaming: boolean;
}

class RawOnFailure extends Component<Attempt & { children: ReactNode }, Attempt & { failed: boolean }> {
  state = { content: "", isStreaming: false, failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  static getDerivedStateFromProps({ content, isStreaming }: Attempt, last: Attempt) {
    return content === last.content && isStreaming === last.isStreaming
      ? null
      : {
          content,
          isStreaming,
          failed: padsTooMuch(content) || nestsTooMuch(content),
        };
  }

  componentDidCatch(error: unknown) {
    console.error("StreamingMarkdownContent: caught rendering error", error);
  }

  render() {
    return this.state.failed ? <AsWritten>{this.props.content}</AsWritten> : this.props.children;
  }
}
