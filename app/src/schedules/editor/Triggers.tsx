// The fields of the triggers that are no clock, and the choice of a folder.
import { useMutation, useQuery } from "@tanstack/react-query";
import { Folder } from "lucide-react";
import type { ReactNode } from "react";
import { renewWebhookSecret, schedulesQuery } from "@/api/schedules";
import { Banner, Button, Field, notify, TextInput } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { thisComputer, webview } from "@/lib/native";
import { HooksProblem, WebhookBox } from "../WebhookBox";
import type { DraftProps } from "./draft";
import type { EditorOptions } from "./opening";

interface FolderFieldProps {
  label: string;
  value: string;
  onChange(path: string): void;
  placeholder: string;
  /** Beside the chooser's button, while no folder is chosen. */
  unset: string;
  choose: string;
  children?: ReactNode;
}

/** Typed, where the window has no chooser. */
export function FolderField({ label, value, onChange, placeholder, unset, choose, children }: FolderFieldProps) {
  const select = webview.selectWorkingDirectory;
  if (!select) {
    return (
      <TextInput
        mono
        aria-label={label}
        {...{ value, placeholder }}
        onChange={(event) => onChange(event.target.value)}
      />
    );
  }
  const pick = () =>
    select().then(
      (path) => path && onChange(path),
      (error) => notify(errorText(error)),
    );
  return (
    <div className="flex min-h-8 items-center gap-2">
      <Folder className="text-soft" />
      <span title={value} className="truncate">
        {baseName(value) || unset}
      </span>
      <Button size="small" onClick={pick}>
        {choose}
      </Button>
      {children}
    </div>
  );
}

export function Watch({ draft, change, note }: DraftProps & { note?: string }) {
  return (
    <Field group kind="beside" label="Watch">
      <FolderField
        label="Folder to watch"
        value={draft.watch}
        onChange={(watch) => change({ watch })}
        placeholder={draft.folder ? `${draft.folder} (its folder)` : "Its folder"}
        unset={`Its folder (${baseName(draft.folder) || "Desktop"})`}
        choose="Choose…"
      >
        {draft.watch && (
          <Button kind="quiet" size="small" onClick={() => change({ watch: "" })}>
            Use its folder
          </Button>
        )}
      </FolderField>
      <div className="mt-1.5 grid gap-1.5 text-xs text-faint">
        <p className="text-soft">Runs after files are added or changed, at most every 5 minutes.</p>
        <p>
          The run is told which files changed. Files already there don’t count, and neither do hidden files, partial
          downloads or the run’s own changes. Kovo Wenlo looks every 30 seconds and waits until changes settle.
        </p>
        {note && <Banner tone="attention">{note}</Banner>}
      </div>
    </Field>
  );
}

export function WebhookAddress({ edit, created }: EditorOptions) {
  const list = useQuery(schedulesQuery).data;
  const renewal = useMutation({ mutationFn: renewWebhookSecret });
  const listed = list?.schedules.find(({ id }) => id === edit?.id);
  const webhook = renewal.data?.webhook ?? listed?.webhook ?? edit?.webhook;
  return (
    <Field group kind="beside" label="Address">
      <div className="grid grid-cols-1 gap-2">
        <HooksProblem hooks={list?.hooks} />
        {created && <Banner tone="accent">Created. Call this address to run it.</Banner>}
        {edit && webhook ? (
          <WebhookBox webhook={webhook}>
            <Button kind="quiet" size="small" busy={renewal.isPending} onClick={() => renewal.mutate(edit.id)}>
              Regenerate secret
            </Button>
          </WebhookBox>
        ) : (
          <p className="pt-1.5 text-soft">
            {edit ? "Save" : "Create it"} to get its address: a URL on {thisComputer} that runs the task when a script
            or app sends it a POST.
          </p>
        )}
        {renewal.error && <Banner>{errorText(renewal.error)}</Banner>}
        <p className="text-xs text-faint">
          Only programs on {thisComputer} can call it, never web pages. A JSON or text body (up to 64 KB) is given to
          the run as data. Anyone who has the URL can start this task, so keep it private; Regenerate secret makes the
          old one stop working.
        </p>
      </div>
    </Field>
  );
}
