// An HTML file as a live page, loaded again whenever a file beside it changes.
import { useQuery } from "@tanstack/react-query";
import { ArrowUpRight, Code, Eye, RotateCw } from "lucide-react";
import { useState } from "react";
import { createPortal } from "react-dom";
import { type FileRef, openInBrowser, openInItsApp, openPreview, previewStampQuery } from "@/api/task/files";
import type { PreviewResponse } from "@/api/wire";
import { Banner, Button, IconButton, Loading } from "@/kit";
import { errorText } from "@/lib/format";
import { useReading } from "./hooks";
import { Failure, notifyFailure, type ViewerProps } from "./parts";
import { TextFile } from "./TextFile";

/** Its buttons go into `controls`, a place in the panel's bar. */
export function PagePreview({ file, controls }: ViewerProps & { controls: HTMLElement | null }) {
  const { data: preview, error } = useReading((signal) => openPreview(file, signal));
  const [reloads, setReloads] = useState(0);
  const [asSource, setAsSource] = useState(false);

  const buttons = (
    <>
      <IconButton icon={RotateCw} size="small" label="Reload the page" onClick={() => setReloads(reloads + 1)} />
      <IconButton
        icon={asSource ? Eye : Code}
        size="small"
        label={asSource ? "Back to the rendered page" : "Show the source"}
        onClick={() => setAsSource(!asSource)}
      />
      <IconButton
        icon={ArrowUpRight}
        size="small"
        label="Open in your browser"
        disabled={!preview}
        onClick={() => preview && openInBrowser(preview.url).catch(notifyFailure)}
      />
    </>
  );

  function content() {
    if (asSource) return <TextFile key={reloads} file={file} />;
    if (error) return <Failure>{errorText(error)}</Failure>;
    return preview ? <LiveFrame key={reloads} preview={preview} file={file} /> : <Loading />;
  }

  return (
    <>
      {controls && createPortal(buttons, controls)}
      {content()}
    </>
  );
}

function LiveFrame({ preview, file }: { preview: PreviewResponse; file: FileRef }) {
  const { data: stamp, isFetched } = useQuery(previewStampQuery(preview.id, file.path));
  // Only after the first stamp, or a change between the two would never show.
  if (!isFetched) return <Loading />;
  const openFile = (
    <Button kind="quiet" size="small" onClick={() => openInItsApp(file).catch(notifyFailure)}>
      Open the file in your browser
    </Button>
  );
  return (
    <>
      {stamp?.lacksWeb && (
        <Banner tone="attention" action={openFile} className="m-2">
          Parts of this page are missing: they come from the web, and a page that is shown here has no network.
        </Banner>
      )}
      <iframe
        key={stamp?.modified}
        src={preview.url}
        title={`Preview of ${file.path}`}
        sandbox="allow-scripts allow-forms allow-popups allow-modals allow-same-origin"
        className="min-h-0 flex-1 bg-paper scheme-light"
      />
    </>
  );
}
