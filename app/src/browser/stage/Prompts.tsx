// What a page asks of the person. It covers that page only: the chat beside it stays free.
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { type Tab, uploadForPage } from "@/api/task/browser";
import { Button, Spinner, TextInput } from "@/kit";
import { errorText } from "@/lib/format";
import { isComposing } from "@/lib/keys";
import { webview } from "@/lib/native";
import { focusUnlessWriting, useBrowser } from "../useBrowser";
import { hostOf } from "../wording";

interface PromptProps {
  label: string;
  title: string;
  buttons: ReactNode;
  onCancel(): void;
  onSubmit?(): void;
  children: ReactNode;
}

function Prompt({ label, title, buttons, onCancel, onSubmit, children }: PromptProps) {
  return (
    <div
      role="dialog"
      aria-label={label}
      className="absolute inset-0 z-10 flex items-start justify-center bg-scrim p-4"
    >
      <form
        onSubmit={(event) => {
          event.preventDefault();
          onSubmit?.();
        }}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || isComposing(event)) return;
          event.preventDefault();
          onCancel();
        }}
        className="floating flex max-h-full w-full max-w-sm flex-col gap-3 overflow-y-auto p-4 *:shrink-0"
      >
        <h2 className="font-semibold wrap-anywhere">{title}</h2>
        {children}
        <div className="flex justify-end gap-2">{buttons}</div>
      </form>
    </div>
  );
}

export function PageDialog({ tab, dialog }: { tab: Tab; dialog: NonNullable<Tab["dialog"]> }) {
  const { send, focusPage } = useBrowser();
  const [text, setText] = useState(dialog.defaultPrompt);
  const host = hostOf(tab.url);
  const leaving = dialog.type === "beforeunload";
  const asks = dialog.type === "prompt";

  function answer(accept: boolean) {
    send({ type: "dialog", tab: tab.id, accept, text: asks ? text : undefined });
    if (document.activeElement?.closest("[data-browser]")) focusPage();
  }

  const buttons = (
    <>
      {dialog.type !== "alert" && <Button onClick={() => answer(false)}>{leaving ? "Stay" : "Cancel"}</Button>}
      <Button ref={asks ? undefined : focusUnlessWriting} kind="primary" type="submit">
        {leaving ? "Leave" : "OK"}
      </Button>
    </>
  );
  return (
    <Prompt
      label={`${host || "The page"} says`}
      title={leaving ? "Leave this page?" : `${host || "This page"} says`}
      buttons={buttons}
      onCancel={() => answer(false)}
      onSubmit={() => answer(true)}
    >
      <p className="whitespace-pre-wrap text-soft wrap-anywhere">
        {leaving ? "Changes you made may not be saved." : dialog.message}
      </p>
      {asks && (
        <TextInput
          ref={focusUnlessWriting}
          aria-label="Answer"
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      )}
    </Prompt>
  );
}

export function FileChooser({ tab, multiple }: { tab: string; multiple: boolean }) {
  const { send, tell, focusPage } = useBrowser();
  const [uploading, setUploading] = useState(false);
  const asked = useRef(false);

  /** The page gets an answer whatever happens: it would wait for ever. */
  async function answer(chosen: string[] | Promise<string[]>) {
    const paths = await Promise.resolve(chosen).catch((error) => {
      tell(errorText(error, "The files could not be uploaded."));
      return [];
    });
    send({ type: "files", tab, paths });
    focusPage();
  }

  const askSystem = useEffectEvent(() => webview.selectUploadFiles && answer(webview.selectUploadFiles(multiple)));
  useEffect(() => {
    if (!asked.current) askSystem();
    asked.current = true;
  }, []);

  function upload(files: File[]) {
    setUploading(true);
    answer(files.length > 0 ? uploadForPage(files) : []);
  }

  if (webview.selectUploadFiles) return null;
  const title = `The page asks for ${multiple ? "files" : "a file"}.`;
  const cancel = () => answer([]);
  const buttons = uploading ? <Spinner label="Uploading" /> : <Button onClick={cancel}>Cancel</Button>;
  return (
    <Prompt label={title} title={title} buttons={buttons} onCancel={cancel}>
      <input
        ref={focusUnlessWriting}
        type="file"
        aria-label="Choose files for the page"
        multiple={multiple}
        disabled={uploading}
        onChange={({ target }) => upload([...(target.files ?? [])])}
        className="text-soft file:mr-3 file:h-8 file:rounded-md file:bg-chosen file:px-3 file:font-medium file:text-ink"
      />
    </Prompt>
  );
}
