import { AudioLines, Pencil } from "lucide-react";
import { type KeyboardEvent, Suspense, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Badge, Button, CopyButton, cx, IconButton, TextArea } from "@/kit";
import { counted } from "@/lib/format";
import { isComposing } from "@/lib/keys";
import { Markdown } from "@/markdown";
import { OriginLine, splitRunHeading } from "@/schedules";
import { type EntryOf, messagesAfter } from "../run/entries";
import { useRunning, useTask, useTaskState } from "../run/useTask";

const FOLDED_LENGTH = 280;
const FOLDED_LINES = 4;

export function UserMessage({ entry }: { entry: EntryOf<"user"> }) {
  const running = useRunning();
  const [editing, setEditing] = useState(false);
  const editButton = useRef<HTMLButtonElement>(null);

  function cancel() {
    flushSync(() => setEditing(false));
    editButton.current?.focus();
  }

  if (editing) return <Editor entry={entry} onCancel={cancel} />;
  return (
    <div className="group flex flex-row-reverse items-end gap-1 not-first:mt-3">
      <div className="flex min-w-0 flex-col items-end gap-1.5">
        <Attached entry={entry} />
        <Bubble text={entry.text} />
      </div>
      <div className="mb-1 flex shrink-0 opacity-0 transition group-focus-within:opacity-100 group-hover:opacity-100">
        <CopyButton text={entry.text} label="Copy this message" />
        <IconButton
          ref={editButton}
          icon={Pencil}
          size="small"
          label="Edit this message"
          title={running ? "Wait for the current task to finish" : "Edit and re-send from here"}
          disabled={running}
          onClick={() => setEditing(true)}
        />
      </div>
    </div>
  );
}

function Attached({ entry: { attachments } }: { entry: EntryOf<"user"> }) {
  if (attachments.length === 0) return null;
  return (
    <div className="flex flex-wrap items-end justify-end gap-1.5">
      {attachments.map(({ kind, dataURL, filename }, index) =>
        kind === "image" ? (
          <img
            key={index}
            src={dataURL}
            alt={`Attachment ${index + 1}`}
            className="size-20 rounded-md border object-cover"
          />
        ) : (
          <Badge key={index} icon={AudioLines}>
            {filename}
          </Badge>
        ),
      )}
    </div>
  );
}

function Bubble({ text }: { text: string }) {
  const [unfolded, setUnfolded] = useState(false);
  const { origin, body } = splitRunHeading(text);
  const long = origin && (body.length > FOLDED_LENGTH || body.split("\n").length > FOLDED_LINES);
  return (
    <div className="max-w-full rounded-lg bg-chosen px-3.5 py-2">
      <Suspense>{origin && <OriginLine origin={origin} />}</Suspense>
      <Markdown
        content={body}
        size="sm"
        className={cx("[&_p]:whitespace-pre-wrap", long && !unfolded && "max-h-35 overflow-hidden")}
      />
      {long && (
        <Button
          kind="quiet"
          size="small"
          aria-expanded={unfolded}
          onClick={() => setUnfolded(!unfolded)}
          className="-ml-2.5"
        >
          {unfolded ? "Show less" : "Show the full instructions"}
        </Button>
      )}
    </div>
  );
}

function Editor({ entry, onCancel }: { entry: EntryOf<"user">; onCancel(): void }) {
  const task = useTask();
  const running = useRunning();
  const rewinding = useTaskState((state) => state.rewinding);
  const deleted = useTaskState((state) => messagesAfter(state.entries, entry.id));
  const [text, setText] = useState(entry.text);
  const field = useRef<HTMLTextAreaElement>(null);
  const send = () => task.rewind(entry.id, text.trim());

  useEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(entry.text.length, entry.text.length);
  }, [entry.text]);

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (event.key === "Escape") onCancel();
    else if (event.key === "Enter" && !event.shiftKey) send();
    else return;
    event.preventDefault();
  }

  return (
    <div className="flex flex-col gap-2 not-first:mt-3">
      <TextArea
        ref={field}
        grows
        rows={1}
        aria-label="Your message"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        className="max-h-43"
      />
      <div className="flex flex-wrap items-center justify-end gap-2">
        <p className="mr-auto text-xs text-soft">
          Sending rewinds the conversation to this point
          {deleted > 0 && (
            <>
              {" and "}
              <strong>deletes the {deleted === 1 ? "message" : counted(deleted, "message")} below</strong>
            </>
          )}
          . Files that have changed since stay as they are.
        </p>
        <Button size="small" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="small" kind="primary" busy={rewinding} disabled={running || !text.trim()} onClick={send}>
          Send
        </Button>
      </div>
    </div>
  );
}
