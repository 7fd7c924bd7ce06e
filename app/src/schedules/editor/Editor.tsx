// The dialog in which an automation is made or changed.
import { useMutation, useQuery } from "@tanstack/react-query";
import { TriangleAlert } from "lucide-react";
import { useRef, useState } from "react";
import { createSchedule, updateSchedule } from "@/api/schedules";
import { defaultFolderQuery } from "@/api/task/runs";
import { Banner, Button, cx, Dialog, Field, Segmented, Select, TextArea, TextInput } from "@/kit";
import { errorText, SECOND_MS } from "@/lib/format";
import { keyHint, useShortcut } from "@/lib/keys";
import { thisComputer } from "@/lib/native";
import { prefs } from "@/lib/prefs";
import { useSettled } from "@/lib/useDelay";
import { useNow } from "@/lib/useNow";
import { ModelChooser, useModelStatus } from "@/models";
import { modeOf, modes, triggers } from "../automation";
import { Access, accessSummary } from "./Access";
import { changes, creation, type Draft, type DraftProps, draftOf, newDraft, offeredModel, problemOf } from "./draft";
import { EachRun } from "./EachRun";
import { writeForm } from "./form";
import { closeEditor, type EditorOptions, editorRequest, openEditor } from "./opening";
import { FolderField, Watch, WebhookAddress } from "./Triggers";
import { When } from "./When";

const TYPING_MS = 350;

function firstDraft(options: EditorOptions) {
  if (options.edit) return draftOf(options.edit, new Date());
  const defaults = { model: prefs.agentModel.get().trim(), folder: prefs.agentWorkspace.get().trim() };
  return newDraft(options, defaults, new Date());
}

async function save(draft: Draft, stored: EditorOptions["edit"]) {
  const schedule = writeForm(draft.form, new Date(), stored);
  const problem = problemOf(draft, schedule);
  if (problem) throw new Error(problem);

  const opening = editorRequest.get();
  const body = stored ? changes(stored, draft, schedule.text) : undefined;
  if (body && Object.keys(body).length === 0) return closeEditor();
  const saved = await (stored && body
    ? updateSchedule(stored.id, body)
    : createSchedule(creation(draft, schedule.text)));

  if (editorRequest.get() !== opening) return; // closed meanwhile, or opened on something else
  if ((body ?? draft).trigger === "webhook") openEditor({ edit: saved, created: true });
  else closeEditor();
}

// Brings what is new into sight: the dialog is often taller than the window.
// A dialog that is just opening is not laid out before the next frame.
function reveal(element: HTMLElement | null) {
  requestAnimationFrame(() => element?.scrollIntoView({ block: "nearest" }));
}

export default function Editor({ options }: { options: EditorOptions }) {
  const stored = options.edit;
  const [first] = useState(() => firstDraft(options));
  const [typed, setTyped] = useState(first);
  const { rows, defaultModel } = useModelStatus();
  const offered = rows.map(({ model }) => model);
  const draft = stored ? typed : { ...typed, model: offeredModel(typed.model, offered, defaultModel) };
  const change = (fields: Partial<Draft>) => setTyped((before) => ({ ...before, ...fields }));

  const now = new Date(useNow(15 * SECOND_MS));
  const written = writeForm(draft.form, now, stored);
  const folder = useSettled(draft.folder.trim(), TYPING_MS);
  const defaultFolder = useQuery({ ...defaultFolderQuery, enabled: !folder }).data;
  const access = useRef<HTMLDivElement>(null);

  const saving = useMutation({ mutationFn: () => save(draft, stored) });
  const submit = () => saving.isPending || saving.mutate();
  useShortcut("Mod+Enter", submit);

  const incomplete =
    !draft.prompt.trim() ||
    (draft.trigger === "schedule" && !!written.problem) ||
    (draft.context === "task" && !draft.task);
  const [action, acting] = stored ? ["Save", "Saving…"] : ["Create", "Creating…"];

  function showAccess() {
    access.current?.scrollIntoView({ block: "nearest", behavior: "smooth" });
    access.current?.querySelector<HTMLElement>(":checked")?.focus({ preventScroll: true });
  }

  return (
    <Dialog
      size="wide"
      title={stored ? "Edit scheduled task" : "New scheduled task"}
      onClose={closeEditor}
      unsaved={typed !== first}
      note={`Runs on ${thisComputer} while Kovo Wenlo is open · ${keyHint("Mod+Enter")} to ${action.toLowerCase()}`}
      footer={
        <>
          <Button onClick={closeEditor}>Cancel</Button>
          <Button kind="primary" busy={saving.isPending} disabled={incomplete} onClick={submit}>
            {saving.isPending ? acting : action}
          </Button>
        </>
      }
    >
      <Field kind="beside" label="Name">
        <TextInput
          maxLength={80}
          placeholder="Optional, e.g. Morning tech news"
          value={draft.name}
          onChange={(event) => change({ name: event.target.value })}
        />
      </Field>
      <Instructions {...{ draft, change }} onAccess={showAccess} />
      <Field group kind="beside" label="Folder">
        <FolderField
          label="Folder"
          value={draft.folder}
          onChange={(folder) => change({ folder })}
          placeholder={defaultFolder ?? "/path/to/a/folder"}
          unset="Desktop (default)"
          choose="Change…"
        />
      </Field>
      <Access ref={access} folder={folder || defaultFolder} {...{ draft, change }} />
      <hr />
      <Field
        group
        kind="beside"
        label="Trigger"
        hint={draft.trigger === "manual" && "Runs only when you choose Run now."}
      >
        <Segmented
          label="Trigger"
          options={triggers}
          value={draft.trigger}
          onChange={(trigger) => change({ trigger })}
        />
      </Field>
      {draft.trigger === "schedule" && (
        <When form={draft.form} onChange={(form) => change({ form })} {...{ written, stored, now }} />
      )}
      {draft.trigger === "webhook" && (
        <div ref={options.created ? reveal : undefined}>
          <WebhookAddress {...options} />
        </div>
      )}
      {draft.trigger === "folder" && <Watch {...{ draft, change }} note={stored?.folder?.note} />}
      <hr />
      <EachRun {...{ draft, change, stored }} />
      {saving.error && (
        <div key={saving.submittedAt} ref={reveal}>
          <Banner>{errorText(saving.error, "That did not work. Try again.")}</Banner>
        </div>
      )}
    </Dialog>
  );
}

const cursorToEnd = (area: HTMLTextAreaElement | null) => area?.setSelectionRange(area.textLength, area.textLength);

function Instructions({ draft, change, onAccess }: DraftProps & { onAccess(): void }) {
  const mode = modeOf(draft.mode);
  return (
    <Field group kind="beside" label="Instructions">
      <TextArea
        ref={cursorToEnd}
        data-autofocus
        aria-label="Instructions"
        rows={4}
        maxLength={8000}
        placeholder="Summarise the day's top technology news, with a link to each source"
        value={draft.prompt}
        onChange={(event) => change({ prompt: event.target.value })}
      />
      <div className="my-2 flex flex-wrap gap-1.5">
        <Select
          label="Permissions"
          size="small"
          options={modes}
          width={320}
          value={mode.value}
          onChange={(mode) => change({ mode })}
        />
        <ModelChooser
          kind="plain"
          size="small"
          emptyLabel="Default model"
          value={draft.model}
          onChange={(model) => change({ model })}
        />
        <Button kind="quiet" size="small" onClick={onAccess}>
          {accessSummary(draft)}
        </Button>
      </div>
      <p className={cx("flex gap-1.5 text-xs", mode.risky ? "text-attention" : "text-faint")}>
        {mode.risky && <TriangleAlert className="mt-0.5 size-3.5" />}
        {mode.note}
      </p>
    </Field>
  );
}
