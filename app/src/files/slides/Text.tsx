import type { CSSProperties } from "react";
import { type Paragraph, px, type Run, type TextBody } from "./model";

const JUSTIFIED = { top: "flex-start", middle: "center", bottom: "flex-end" };

function fontStack(name = ""): string {
  let others = 'Calibri, Carlito, "Helvetica Neue", Arial, sans-serif';
  if (/mono|courier|consolas|menlo/i.test(name)) others = 'Menlo, "Courier New", monospace';
  else if (/times|georgia|garamond|cambria|(?<!sans[ -]?)serif|book|palatino/i.test(name))
    others = '"Times New Roman", serif';
  return name ? `${JSON.stringify(name)}, ${others}` : others;
}

const runStyle = ({ size, baseline = 0, ...run }: Run): CSSProperties => ({
  fontSize: `${baseline ? size * 0.7 : size}pt`,
  verticalAlign: baseline ? (baseline > 0 ? "super" : "sub") : undefined,
  fontFamily: fontStack(run.font),
  fontWeight: run.bold ? 700 : 400,
  fontStyle: run.italic ? "italic" : undefined,
  textDecoration: [run.underline && "underline", run.strike && "line-through"].filter(Boolean).join(" "),
  color: run.colour,
});

export function Text({ body, style }: { body: TextBody; style?: CSSProperties }) {
  const { top, right, bottom, left } = body.insets;
  const own: CSSProperties = {
    padding: [top, right, bottom, left].map((inset) => `${px(inset)}px`).join(" "),
    justifyContent: JUSTIFIED[body.anchor],
    whiteSpace: body.wrap ? "pre-wrap" : "pre",
    writingMode: body.vertical ? "vertical-rl" : undefined,
  };
  return (
    <div className="flex flex-col wrap-break-word" style={{ ...own, ...style }}>
      {body.paragraphs.map((paragraph, index) => (
        <Lines key={index} paragraph={paragraph} />
      ))}
    </div>
  );
}

function Lines({ paragraph }: { paragraph: Paragraph }) {
  const { runs, bullet, indent, lineSpacing } = paragraph;
  const first = runs.find(({ text }) => text !== "");
  const style: CSSProperties = {
    textAlign: paragraph.alignment,
    paddingInlineStart: px(paragraph.marginLeft),
    textIndent: px(indent),
    marginBlock: `${paragraph.spaceBefore}pt ${paragraph.spaceAfter}pt`,
    lineHeight: lineSpacing > 0 ? lineSpacing * 1.2 : `${-lineSpacing}pt`,
    fontSize: `${first?.size ?? paragraph.size}pt`,
  };
  const bulletStyle: CSSProperties | undefined = bullet && {
    color: bullet.colour ?? first?.colour,
    fontFamily: fontStack(bullet.font ?? first?.font),
    fontSize: `${bullet.scale}em`,
    ...(indent < 0 ? { minWidth: px(-indent) } : { marginRight: "0.4em" }),
  };
  return (
    <p style={style}>
      {bullet && (
        <span className="inline-block text-left indent-0" style={bulletStyle}>
          {bullet.text}
        </span>
      )}
      {runs.map((run, index) => (
        <span key={index} style={runStyle(run)}>
          {run.lineBreak ? "\n" : run.text}
        </span>
      ))}
      {!first && "\u200b"}
    </p>
  );
}
