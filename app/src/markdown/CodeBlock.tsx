import { type CSSProperties, isValidElement, memo, type ReactNode, useEffect, useState } from "react";
import { useIsCodeFenceIncomplete } from "streamdown/core";
import { CopyButton } from "@/kit";
import { useStore } from "@/lib/store";
import { isDark } from "@/lib/theme";
import type { Drawing } from "./diagram";
import { type Line, useHighlighted } from "./highlight";
import { FOREGROUND } from "./themes";

/** Stands for `pre`, whose one child is the `code`. */
export function CodeBlock({ children }: { children?: ReactNode }) {
  const props = isValidElement<{ className?: string; children?: string }>(children) ? children.props : {};
  const language = /language-(\S+)/.exec(props.className ?? "")?.[1] ?? "";
  const code = String(props.children ?? "").replace(/\n$/, "");
  const unfinished = useIsCodeFenceIncomplete();
  return language === "mermaid" && !unfinished ? <Diagram code={code} /> : <Listing code={code} language={language} />;
}

export function Listing({ code, language, copyLabel }: { code: string; language: string; copyLabel?: string }) {
  const dark = useStore(isDark);
  const lines = useHighlighted(code, language);
  return (
    <div className="not-prose my-3 overflow-hidden rounded-md border bg-code">
      <div data-not-copied className="flex h-8 items-center justify-between border-b pr-0.5 pl-3 select-none">
        <span className="truncate font-mono text-xs text-faint">{language}</span>
        <CopyButton text={code} label={copyLabel} worded />
      </div>
      <pre
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
        tabIndex={0}
        data-foreign
        style={{ color: FOREGROUND[dark ? "dark" : "light"] }}
        className="overflow-x-auto px-3 py-2.5 font-mono text-xs -outline-offset-2"
      >
        {lines.map((line, index) => (
          <CodeLine key={index} line={line} dark={dark} />
        ))}
      </pre>
    </div>
  );
}

const CodeLine = memo(function CodeLine({ line, dark }: { line: Line | string; dark: boolean }) {
  if (typeof line === "string") return `${line}\n`;
  const spans = line.tokens.map((token, index) => {
    const style: CSSProperties = {
      color: dark ? token.dark : token.light,
      fontWeight: token.bold ? 600 : undefined,
      fontStyle: token.italic ? "italic" : undefined,
    };
    return (
      <span key={index} style={style}>
        {token.text}
      </span>
    );
  });
  return [spans, "\n"];
});

function Diagram({ code }: { code: string }) {
  const dark = useStore(isDark);
  const [drawing, setDrawing] = useState<Drawing>();

  useEffect(() => {
    let wanted = true;
    import("./diagram")
      .then(({ draw }) => draw(code, dark))
      .catch(() => undefined) // the text shows instead
      .then((drawn) => wanted && setDrawing(drawn));
    return () => {
      wanted = false;
    };
  }, [code, dark]);

  if (!drawing) return <Listing code={code} language="mermaid" />;
  return (
    <div className="not-prose my-3 rounded-md border bg-well p-3">
      <img {...drawing} alt={`Diagram: ${code}`} className="mx-auto h-auto max-w-full" />
    </div>
  );
}
