import { useState } from "react";
import { Button, cx } from "@/kit";

const FOLDED_LINES = 14;
const LAST_LINES = 4;
const LONGEST_LINE = 1000;

// The first that fits.
const LOOKS: [start: string, look: string][] = [
  ["+++", "text-faint"],
  ["---", "text-faint"],
  ["@@", "text-info"],
  ["+", "bg-accent-wash text-accent"],
  ["-", "bg-danger-wash text-danger"],
  ["...", "text-faint italic"],
];

const linesOf = (diff: string) => diff.trimEnd().split("\n");
/** A minified file is one line, and would never fold. */
const cutLine = (line: string) => line.match(new RegExp(`.{1,${LONGEST_LINE}}`, "gsu")) ?? [""];
const kindOf = (line: string) => LOOKS.find(([start]) => line.startsWith(start));

export function DiffCounts({ diff }: { diff: string }) {
  const count = (sign: string) => linesOf(diff).filter((line) => kindOf(line)?.[0] === sign).length;
  return (
    <span>
      <span className="text-accent">+{count("+")}</span> <span className="text-danger">−{count("-")}</span>
    </span>
  );
}

export const Diff = ({ diff }: { diff: string }) => (
  <div className="overflow-hidden rounded-md border bg-well py-1.5">
    <Lines text={diff} marked />
  </div>
);

/** Folded when there are many, but the last ones always show: that is where a text hides what it is about. */
export function Lines({ text, marked = false }: { text: string; marked?: boolean }) {
  const [whole, setWhole] = useState(false);
  const lines = linesOf(text).flatMap(cutLine);
  const folds = lines.length > FOLDED_LINES;
  const draw = (some: string[]) =>
    some.map((line, index) => (
      <div key={index} className={cx("min-h-4.5 px-3", (marked && kindOf(line)?.[1]) || "text-soft")}>
        {line}
      </div>
    ));
  const toggle = folds && (
    <Button kind="quiet" size="small" aria-expanded={whole} onClick={() => setWhole(!whole)} className="my-1 ml-1">
      {whole ? "collapse" : `show all ${lines.length} lines`}
    </Button>
  );
  return (
    <div className="font-mono text-xs whitespace-pre-wrap wrap-anywhere">
      {draw(folds && !whole ? lines.slice(0, FOLDED_LINES - LAST_LINES) : lines)}
      {toggle}
      {folds && !whole && draw(lines.slice(-LAST_LINES))}
    </div>
  );
}
