import { useState } from "react";
import { Button, cx } from "@/kit";

const FOLDED_LINES = 14;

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
const kindOf = (line: string) => LOOKS.find(([start]) => line.startsWith(start));

export function DiffCounts({ diff }: { diff: string }) {
  const count = (sign: string) => linesOf(diff).filter((line) => kindOf(line)?.[0] === sign).length;
  return (
    <span>
      <span className="text-accent">+{count("+")}</span> <span className="text-danger">−{count("-")}</span>
    </span>
  );
}

export function Diff({ diff }: { diff: string }) {
  const [whole, setWhole] = useState(false);
  const lines = linesOf(diff);
  return (
    <div className="overflow-hidden rounded-md border bg-well">
      <div className="py-1.5 font-mono text-xs whitespace-pre-wrap wrap-anywhere">
        {lines.slice(0, whole ? undefined : FOLDED_LINES).map((line, index) => (
          <div key={index} className={cx("min-h-4.5 px-3", kindOf(line)?.[1] ?? "text-soft")}>
            {line}
          </div>
        ))}
      </div>
      {lines.length > FOLDED_LINES && (
        <Button kind="quiet" size="small" aria-expanded={whole} onClick={() => setWhole(!whole)} className="mb-1 ml-1">
          {whole ? "collapse" : `show all ${lines.length} lines`}
        </Button>
      )}
    </div>
  );
}
