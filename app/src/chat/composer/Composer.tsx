import { ArrowUp, Square } from "lucide-react";
import { type ClipboardEvent, type DragEvent, type KeyboardEvent, useEffect, useRef } from "react";
import { Banner, notify, TextArea } from "@/kit";
import { isComposing } from "@/lib/keys";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { useTourShowing } from "@/lib/tour";
import { waitsForPerson } from "../run/state";
import { useRunning, useTask, useTaskState } from "../run/useTask";
import { AddMenu, AttachmentChips, useAttaching } from "./Attaching";
import { capabilityProblem, filesIn, kindOf, needsOf, sizeProblem } from "./attachments";
import { EffortPicker, ModelPicker, ModePicker, useModel } from "./Pickers";
import { CommandHint, SlashMenu, useSlashMenu } from "./SlashMenu";
import { interject, type Listener, listenerOf } from "./sending";
import { UsageMeter } from "./UsageMeter";

const ASIDES: Partial<Record<Listener, { placeholder: string; label: string; title: string }>> = {
  "hand-back": {
    placeholder: "Answer the task — sending it hands back",
    label: "Send and hand back",
    title: "Send your answer and hand back to the task",
  },
  permission: {
    placeholder: "Answer instead — sending it says Not now",
    label: "Send instead",
    title: "Send your answer instead of allowing the permission",
  },
};

export function Composer({ shown, runsElsewhere }: { shown: boolean; runsElsewhere: boolean }) {
  const task = useTask();
  const draft = useStore(task.draft);
  const running = useRunning();
  const listener = useTaskState(listenerOf);
  const model = useModel();
  const attaching = useAttaching(model.senses);
  const field = useField(!useTourShowing() && shown);

  const text = draft.text.trim();
  const unreadable = model.row && capabilityProblem(needsOf(draft.attachments), model.senses, true);
  const problem = unreadable || sizeProblem(draft.attachments);
  const obstacle = runsElsewhere ? "This task is still working; send when it finishes" : problem;
  const start = (prompt: string) => !obstacle && task.start({ ...draft, text: prompt }, draft);
  const slash = useSlashMenu(draft.text, start);

  function send() {
    if (!text || !model.row) return;
    task.following.set(true);
    if (running) return interject(task, text);
    const prompt = slash.promptFor(text);
    if (prompt) start(prompt);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || slash.takesKey(event) || event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  }

  function takeFiles(event: ClipboardEvent | DragEvent) {
    const files = filesIn(event.nativeEvent);
    if (!files) return;
    event.preventDefault();
    files.then((found) => {
      const media = found?.filter(kindOf) ?? [];
      if (media.length > 0) attaching.add(media);
      if (event.type === "drop" && media.length !== found?.length)
        notify("Only images, video and audio can be attached. Name other files instead.");
    });
  }

  const aside = listener && ASIDES[listener];
  const warning = problem || attaching.refusal;
  return (
    <div
      role="group"
      aria-label="Composer"
      onDragOver={(event) => event.preventDefault()}
      onDrop={takeFiles}
      className="relative rounded-xl border border-line-strong bg-card shadow-lifted transition has-[textarea:focus]:border-edge"
    >
      <SlashMenu menu={slash} />
      <div className="flex flex-col gap-2 px-3 pt-3 empty:hidden">
        <AttachmentChips />
        {warning && <Banner>{warning}</Banner>}
        <CommandHint entries={slash.entries} text={draft.text} />
        {running && !listener && text && (
          <p role="status" className="text-xs text-soft">
            Stop it first, or send when it has finished.
          </p>
        )}
      </div>
      <div className="px-4 pt-3">
        <TextArea
          ref={field}
          kind="bare"
          grows
          rows={1}
          aria-label="Message"
          placeholder={aside?.placeholder ?? "Describe a task for this folder"}
          {...slash.field}
          value={draft.text}
          onChange={(event) => task.type(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={takeFiles}
          className="max-h-30 text-base"
        />
      </div>
      <div className="flex items-center p-2 pt-3 @max-md:[&>.button-small]:px-1.5">
        <AddMenu attaching={attaching} senses={model.senses} />
        <ModePicker />
        <span className="ml-auto" />
        <UsageMeter model={model.row?.id ?? ""} />
        <ModelPicker model={model} />
        <EffortPicker model={model} />
        {running && !(aside && text) ? (
          <RoundButton
            stops
            label="Stop"
            title="Stop the run"
            onClick={() => {
              task.stop();
              field.current?.focus();
            }}
          />
        ) : (
          <RoundButton
            label={aside?.label ?? "Run"}
            title={aside?.title ?? (obstacle || "Run the task")}
            disabled={!aside && (!text || !model.row || obstacle !== "")}
            onClick={() => {
              send();
              field.current?.focus();
            }}
          />
        )}
      </div>
    </div>
  );
}

/** The message field: it has the focus when the task comes into view, and gets what other pages hand over. */
function useField(shown: boolean) {
  const task = useTask();
  const field = useRef<HTMLTextAreaElement>(null);
  const handedOver = useStore(prefs.pendingPrompt);
  const proposals = useStore(task.proposals);
  const waiting = useTaskState(waitsForPerson);
  const running = useRunning();
  const begun = useTaskState((state) => state.entries.length > 0);

  useEffect(() => {
    if (!shown || !handedOver || begun) return; // ChatPage opens a new task for it
    task.propose(handedOver);
    prefs.pendingPrompt.remove();
  }, [task, shown, handedOver, begun]);

  // Also at each text that is proposed. Once more in the next frame: a dialog from which it came gives the focus back.
  useEffect(() => {
    if (!shown) return;
    field.current?.focus();
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [shown, proposals]);

  // A card that was answered, or a Retry that was pressed, goes and takes the focus with it.
  useEffect(() => {
    if (shown && document.activeElement === document.body) field.current?.focus();
  }, [shown, waiting, running]);

  useEffect(() => {
    if (begun) prefs.tipsDone.set(true);
  }, [begun]);

  return field;
}

interface RoundButtonProps {
  label: string;
  title: string;
  stops?: boolean;
  disabled?: boolean;
  onClick(): void;
}

function RoundButton({ label, stops, ...props }: RoundButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      {...props}
      className="ml-1.5 grid size-8 shrink-0 place-items-center rounded-full bg-ink text-sheet transition enabled:hover:bg-soft disabled:bg-chosen disabled:text-faint"
    >
      {stops ? <Square className="size-3 fill-current" /> : <ArrowUp className="stroke-[2.25]" />}
    </button>
  );
}
