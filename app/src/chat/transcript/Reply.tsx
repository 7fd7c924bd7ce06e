import { useMemo, useRef, useState } from "react";
import { CopyButton, Disclosure } from "@/kit";
import { Markdown } from "@/markdown";
import { useOpenFile } from "../panels/useOpenFile";
import { type EntryOf, isThinking } from "../run/entries";
import { allFiles } from "../run/files";
import { useTaskState } from "../run/useTask";

type ReplyEntry = EntryOf<"assistant">;

const A_MOMENT_MS = 2000;

export function Reply({ entry, last }: { entry: ReplyEntry; last: boolean }) {
  const streaming = useTaskState((state) => last && state.run !== undefined);
  const folder = useTaskState((state) => state.filesRoot ?? state.folder);
  const files = useTaskState((state) => state.files);
  const produced = useMemo(() => allFiles(files), [files]);
  const openFile = useOpenFile();
  const body = useRef<HTMLDivElement>(null);

  return (
    <div className="flex flex-col gap-2 empty:hidden">
      {entry.thinking.trim() && <Thinking entry={entry} />}
      {entry.text.trim() && (
        <div ref={body} className="group relative">
          <Markdown
            content={entry.text}
            isStreaming={streaming}
            workspace={folder}
            producedFiles={produced}
            onOpenFile={openFile}
          />
          {!streaming && (
            <div
              data-not-copied
              className={
                last
                  ? "mt-1 -ml-1.5"
                  : "absolute right-0 -bottom-3 rounded-md bg-sheet opacity-0 transition group-hover:opacity-100 focus-within:opacity-100"
              }
            >
              <CopyButton
                text={entry.text}
                rich={() => ({ element: body.current, without: "[data-not-copied]" })}
                label="Copy this reply"
              />
            </div>
          )}
        </div>
      )}
    </div>
  );
}

function thinkingTitle({ thinkingStart, thinkingEnd }: ReplyEntry): string {
  if (thinkingStart === undefined) return "Thoughts";
  if (thinkingEnd === undefined) return "Thinking...";
  const time = thinkingEnd - thinkingStart;
  return time < A_MOMENT_MS ? "Thought for a moment" : `Thought for ${(time / 1000).toFixed(1)} seconds`;
}

function Thinking({ entry }: { entry: ReplyEntry }) {
  const [open, setOpen] = useState(false);
  const thinking = isThinking(entry);
  const thoughts = (
    <Markdown
      content={entry.thinking}
      isStreaming={thinking}
      size="sm"
      className="shrink-0 border-l border-line-strong pl-3 [&_.prose]:text-soft"
    />
  );
  return (
    <div>
      <Disclosure open={open} onToggle={setOpen} summary={<span className="text-faint">{thinkingTitle(entry)}</span>}>
        {thoughts}
      </Disclosure>
      {thinking && !open && <div className="flex max-h-48 flex-col justify-end overflow-hidden">{thoughts}</div>}
    </div>
  );
}
