// A document that the server converts first: to a PDF, a page or a picture.
import { type ReactNode, useState } from "react";
import { hasStatus } from "@/api/request";
import { type FileRef, renderFile } from "@/api/task/files";
import { Button, Loading } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { pictureAddress, useReading } from "./hooks";
import { Failure, NotShown, Scroller, Toolbar, type ViewerProps } from "./parts";
import { PdfViewer } from "./pdf";
import { conversionNote, converterLabel } from "./wording";

interface ConvertedProps extends ViewerProps {
  via?: string;
  /** To the page's own drawing of the document. */
  wayBack?: ReactNode;
}

export function Converted(props: ConvertedProps) {
  const [via, setVia] = useState(props.via);
  return <Conversion key={via} {...props} via={via} onChoose={setVia} />;
}

async function convert(file: FileRef, via: string | undefined, signal: AbortSignal) {
  const { content, ...made } = await renderFile(file, via, signal);
  if (content.type.startsWith("text/html")) return { ...made, kind: "page", source: await content.text() };
  const kind = content.type.startsWith("application/pdf") ? "pdf" : "picture";
  return { ...made, kind, source: await pictureAddress(content, signal) };
}

function Conversion({ file, via, wayBack, onChoose }: ConvertedProps & { onChoose(via: string): void }) {
  const { data, error } = useReading((signal) => convert(file, via, signal));
  const name = baseName(file.path);

  function content() {
    if (hasStatus(error, 413, 422)) return <NotShown file={file} reason={error.message} />;
    if (error) return <Failure>{errorText(error)}</Failure>;
    if (!data)
      return <Loading>{`Preparing ${name} to show here… a first conversion can take a little while.`}</Loading>;
    if (data.kind === "pdf") return <PdfViewer address={data.source} name={name} />;
    if (data.kind === "page") {
      return <iframe title={name} sandbox="" srcDoc={data.source} className="min-h-0 flex-1 bg-paper scheme-light" />;
    }
    return (
      <Scroller label={name} className="p-4">
        <img src={data.source} alt={`The preview saved inside ${name}`} className="mx-auto max-w-full" />
      </Scroller>
    );
  }

  return (
    <>
      {(data || wayBack) && (
        <Toolbar>
          <p className="flex-1 basis-48 py-1 text-faint">
            {data && conversionNote(file.path, data.via, data.kind === "pdf")}
          </p>
          {wayBack}
          {data?.alternatives.map((other) => (
            <Button key={other} kind="quiet" size="small" onClick={() => onChoose(other)}>
              {converterLabel(file.path, other)}
            </Button>
          ))}
        </Toolbar>
      )}
      {content()}
    </>
  );
}
