// What an unfolded step shows.
import { useState } from "react";
import type { Media } from "@/api/task/stepMedia";
import { CopyButton, cx, Well } from "@/kit";
import type { ToolEntry } from "../../run/entries";
import { connectionTool } from "../../wording/names";
import { toolLabel } from "../../wording/status";
import { Diff } from "./Diff";

export function StepBody({ step }: { step: ToolEntry }) {
  const { tool, args, result, diff } = step;
  const input = args && Object.keys(args).length > 0 ? JSON.stringify(args, null, 2) : step.detail;
  const failed = step.status === "failed";
  return (
    <>
      {step.media?.map((media) => (
        <StepMedia key={media.url} {...media} />
      ))}
      {input && (
        <Text
          label={connectionTool(tool) ? `Input · ${toolLabel(tool)}` : "Input"}
          copy="Copy the input"
          text={input}
        />
      )}
      {diff && <Diff diff={diff} />}
      {!diff && result && <Text label={failed ? "Error" : "Output"} copy="Copy the output" text={result} />}
    </>
  );
}

function Text({ label, copy, text }: { label: string; copy: string; text: string }) {
  return (
    <div className="relative">
      <p className="mb-1 truncate text-xs text-faint">{label}</p>
      <Well className="max-h-60 pr-9">{text}</Well>
      <CopyButton text={text} label={copy} className="absolute top-6.5 right-1" />
    </div>
  );
}

function StepMedia({ type, url }: Media) {
  const [full, setFull] = useState(false);
  if (!type.startsWith("image/")) {
    const Player = type.startsWith("video/") ? "video" : "audio";
    return <Player controls preload="metadata" src={url} className="max-h-80 max-w-full self-start rounded-md" />;
  }
  return (
    <button
      type="button"
      title={full ? "Show smaller" : "Show at full size"}
      onClick={() => setFull(!full)}
      className={cx(
        "max-w-full self-start overflow-auto rounded-md border",
        full ? "cursor-zoom-out" : "cursor-zoom-in",
      )}
    >
      <img src={url} alt="What this step showed" loading="lazy" className={full ? "max-w-none" : "max-h-80"} />
    </button>
  );
}
