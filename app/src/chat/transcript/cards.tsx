// The small entries of a transcript.
import { AudioLines, FileText, Globe, ImageIcon, type LucideIcon, MessageCircleQuestion } from "lucide-react";
import { Banner, Button, CopyButton, Tile } from "@/kit";
import { baseName, clockTime, counted, failureText } from "@/lib/format";
import { extensionOf, type FileKind, knownKind } from "@/lib/paths";
import { useOpenFile } from "../panels/useOpenFile";
import type { EntryOf } from "../run/entries";
import { useTask, useTaskState } from "../run/useTask";
import { Mark, Thread } from "./steps/Bead";

export function Notice({ entry }: { entry: EntryOf<"notice"> }) {
  return <p className="text-xs whitespace-pre-wrap text-faint wrap-anywhere">{entry.text}</p>;
}

export function Failure({ entry: { text, unsent }, last }: { entry: EntryOf<"error">; last: boolean }) {
  const task = useTask();
  const offersWayOn = useTaskState((state) => last && !state.run);
  const attempted = useTaskState((state) => state.attempted);
  return (
    <div className="flex flex-col gap-2">
      <Banner action={<CopyButton text={text} label="Copy the error" />}>
        <p className="whitespace-pre-wrap">{failureText(text)}</p>
      </Banner>
      {offersWayOn && (
        <div className="flex gap-2">
          {(unsent || attempted) && (
            <Button size="small" onClick={() => (unsent ? task.start(unsent, unsent) : task.resume())}>
              Retry
            </Button>
          )}
          {!unsent && (
            <Button size="small" onClick={() => task.start({ text: "Continue.", attachments: [] })}>
              Continue
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

export function Answers({ entry: { answers, at } }: { entry: EntryOf<"answers"> }) {
  return (
    <Thread>
      <li>
        <Mark status="done" icon={MessageCircleQuestion} />
        <p className="flex h-7 items-center justify-between gap-2">
          You answered {counted(answers.length, "question")}
          <span className="text-xs text-faint tabular-nums">{clockTime(at)}</span>
        </p>
        <dl className="wrap-anywhere">
          {answers.map(({ question, selected, skipped }, index) => (
            <div key={index} className="flex flex-wrap items-baseline gap-x-1.5 gap-y-1 py-0.5">
              <dt className="text-soft">{question}</dt>
              {skipped && <dd className="text-faint">Skipped — you left it to Palvo</dd>}
              {selected.map((text, index) => (
                <dd key={index} className="rounded-sm bg-chosen px-1.5 py-px text-xs font-medium">
                  {text}
                </dd>
              ))}
            </div>
          ))}
        </dl>
      </li>
    </Thread>
  );
}

const FILE_ICONS: Partial<Record<FileKind, LucideIcon>> = { image: ImageIcon, audio: AudioLines, html: Globe };

export function Artifact({ entry: { path, caption } }: { entry: EntryOf<"artifact"> }) {
  const openFile = useOpenFile();
  const facts = [extensionOf(path).toUpperCase(), path].filter(Boolean).join(" · ");
  return (
    <button
      type="button"
      title={`Open ${path}`}
      onClick={() => openFile(path)}
      className="card flex items-center gap-3 p-3 text-left transition enabled:hover:border-edge"
    >
      <Tile icon={FILE_ICONS[knownKind(path) ?? "text"] ?? FileText} />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-semibold">{baseName(path)}</span>
        <span className="block truncate text-xs text-faint">{facts}</span>
        {caption && <span className="mt-0.5 block text-soft wrap-anywhere">{caption}</span>}
      </span>
      <span className="px-1 text-xs font-medium text-soft">Open</span>
    </button>
  );
}
