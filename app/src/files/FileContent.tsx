// Chooses a file's viewer by its name.
import { useQuery } from "@tanstack/react-query";
import { type ComponentType, lazy, type ReactNode, useState } from "react";
import { addressOf, confirmFile, convertersQuery } from "@/api/task/files";
import { Button, Loading } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { type FileKind, knownKind } from "@/lib/paths";
import { Converted } from "./Converted";
import { useReading } from "./hooks";
import { Picture, Player } from "./Media";
import { Failure, type LayoutProps, NotShown, type ViewerProps } from "./parts";
import { PdfViewer } from "./pdf";
import { TextFile } from "./TextFile";

const Workbook = lazy(() => import("./sheet/Workbook"));
const WordViewer = lazy(() => import("./word/WordViewer"));
const DeckView = lazy(() => import("./slides/DeckView"));

export function FileContent({ file }: ViewerProps) {
  const kind = knownKind(file.path) ?? "text";
  const confirmed = (viewer: ReactNode) => <Confirmed file={file}>{viewer}</Confirmed>;
  const viewers: Record<FileKind, ReactNode> = {
    image: <Picture file={file} />,
    audio: <Player file={file} Tag="audio" />,
    video: <Player file={file} Tag="video" />,
    markdown: <TextFile file={file} />,
    html: <TextFile file={file} />,
    table: <TextFile file={file} />,
    text: <TextFile file={file} />,
    pdf: confirmed(<PdfViewer address={addressOf(file)} name={baseName(file.path)} />),
    sheet: confirmed(<Workbook file={file} />),
    doc: confirmed(<LaidOut file={file} Viewer={WordViewer} back="Quick view" />),
    slides: confirmed(<LaidOut file={file} Viewer={DeckView} back="Slides and notes" />),
    convert: <Converted file={file} />,
    external: <NotShown file={file} />,
  };
  return viewers[kind];
}

/** Keeps a file that is missing from being called damaged. */
function Confirmed({ file, children }: ViewerProps & { children: ReactNode }) {
  const { data: found, error } = useReading((signal) => confirmFile(file, signal).then(() => true));
  if (error) return <Failure>{errorText(error)}</Failure>;
  return found ? children : <Loading />;
}

interface LaidOutProps extends ViewerProps {
  Viewer: ComponentType<LayoutProps>;
  back: string;
}

/** By the page itself, or exactly by LibreOffice. */
function LaidOut({ file, Viewer, back }: LaidOutProps) {
  const [exact, setExact] = useState(false);
  const { data: converters } = useQuery(convertersQuery);
  if (exact) {
    const wayBack = (
      <Button kind="quiet" size="small" onClick={() => setExact(false)}>
        {back}
      </Button>
    );
    return <Converted file={file} via="libreoffice" wayBack={wayBack} />;
  }
  return <Viewer file={file} onExactLayout={converters?.libreoffice ? () => setExact(true) : undefined} />;
}
