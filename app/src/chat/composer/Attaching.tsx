import { AudioLines, ImagePlus, Plus, X } from "lucide-react";
import { useRef } from "react";
import { IconButton, Menu, MenuItem, notify } from "@/kit";
import { errorText } from "@/lib/format";
import { webview } from "@/lib/native";
import { useStore } from "@/lib/store";
import { useMoment } from "@/lib/useDelay";
import type { Attachment } from "../run/entries";
import { useRunning, useTask } from "../run/useTask";
import { attachmentsOf, capabilityProblem, type MediaFile, needsOf, readFiles, type Senses } from "./attachments";

const REFUSAL_SHOWN_MS = 8000;
const ADD = "Add images, video or audio";

export function useAttaching(senses: Senses) {
  const task = useTask();
  const [refusal, setRefusal] = useMoment<string>(REFUSAL_SHOWN_MS);

  async function add(files: MediaFile[] | null) {
    const { attachments, beyond, unreadable } = await attachmentsOf(files ?? [], senses);
    task.draft.update((draft) => ({ ...draft, attachments: [...draft.attachments, ...attachments] }));
    task.proposals.update((count) => count + 1); // for the focus, which a picker has taken
    for (const { filename } of unreadable) notify(`Could not read frames from ${filename}.`);
    setRefusal(capabilityProblem(needsOf(beyond), senses, false));
  }

  return { refusal, add, addFiles: (files: FileList) => readFiles(files).then(add) };
}

export function AddMenu({ attaching, senses }: { attaching: ReturnType<typeof useAttaching>; senses: Senses }) {
  const running = useRunning();
  const input = useRef<HTMLInputElement>(null);
  const possible = !running && (senses.vision || senses.audio);
  const whyNot = running
    ? "Add them with your next message."
    : capabilityProblem({ vision: true, audio: true }, senses, false);

  function choose() {
    const select = webview.selectMediaFiles ?? webview.selectMultipleFiles;
    if (select) select().then(attaching.add, (error) => notify(errorText(error)));
    else input.current?.click();
  }

  return (
    <>
      <Menu
        label="Add"
        above
        width={280}
        button={(opener) => <IconButton {...opener} icon={Plus} size="small" label="Add" title={ADD} />}
      >
        <MenuItem icon={ImagePlus} disabled={!possible} hint={!possible && whyNot} onClick={choose}>
          {ADD}
        </MenuItem>
      </Menu>
      <input
        ref={input}
        hidden
        multiple
        type="file"
        accept={[senses.vision && "image/*,video/*", senses.audio && "audio/*"].filter(Boolean).join()}
        onChange={({ target }) => {
          if (target.files) attaching.addFiles(target.files);
          target.value = ""; // or the same file could not be chosen again
        }}
      />
    </>
  );
}

export function AttachmentChips() {
  const { draft } = useTask();
  const attachments = useStore(draft, ({ attachments }) => attachments);
  const remove = (gone: Attachment) =>
    draft.update((old) => ({ ...old, attachments: attachments.filter((kept) => kept !== gone) }));
  if (attachments.length === 0) return null;
  return (
    <ul aria-label="Attachments" className="flex max-h-28 flex-wrap gap-1.5 overflow-y-auto">
      {attachments.map((attachment, index) => {
        const { kind, dataURL, filename } = attachment;
        return (
          <li
            key={index}
            title={filename}
            className="flex h-12 max-w-56 items-center gap-0.5 rounded-md border bg-well p-1 pr-0.5"
          >
            {kind === "image" ? (
              <img src={dataURL} alt={filename} className="h-full w-12 rounded-sm object-cover" />
            ) : (
              <>
                <AudioLines className="mx-1.5 text-soft" />
                <span className="truncate text-xs">{filename}</span>
              </>
            )}
            <IconButton icon={X} size="small" label={`Remove ${filename}`} onClick={() => remove(attachment)} />
          </li>
        );
      })}
    </ul>
  );
}
