// A presentation, drawn by the page itself: each slide with its notes.
import { Presentation } from "lucide-react";
import { useState } from "react";
import { type FileRef, readDocument } from "@/api/task/files";
import { Banner, Button, Empty, ErrorBoundary, Loading } from "@/kit";
import { baseName, counted, errorText } from "@/lib/format";
import { extensionOf } from "@/lib/paths";
import { Archive } from "../archive";
import { pictureAddress, useReading, useViewSize } from "../hooks";
import { ExactLayout, type LayoutProps, NotShown, Scroller, Toolbar } from "../parts";
import { Drawing, Media } from "./Drawing";
import { mediaOf, readDeck } from "./deck";
import { type Deck, PICTURE_TYPES, px, type Slide } from "./model";
import { Package } from "./package";

async function read(file: FileRef, signal: AbortSignal) {
  const archive = await Archive.open(await readDocument(file, signal));
  const deck = await readDeck(new Package(archive), signal);
  const media = new Map<string, string>();
  for (const path of mediaOf(deck)) {
    const bytes = await archive.bytes(path).catch(() => undefined); // its place stays empty
    const type = PICTURE_TYPES.get(extensionOf(path)) ?? "application/octet-stream";
    if (bytes) media.set(path, await pictureAddress(new Blob([bytes], { type }), signal));
  }
  return { deck, media };
}

export default function DeckView({ file, onExactLayout }: LayoutProps) {
  const { data, error } = useReading((signal) => read(file, signal));
  const view = useViewSize();
  const [withNotes, setWithNotes] = useState(true);
  const name = baseName(file.path);
  if (error) return <NotShown {...{ file, onExactLayout }} reason={errorText(error, "it could not be read")} />;
  if (!data) return <Loading>{`Reading ${name}…`}</Loading>;
  const { deck, media } = data;
  if (deck.slides.length === 0) return <Empty icon={Presentation} title="This deck has no slides." />;
  const scale = Math.max(0.05, (view.width - 24) / px(deck.width));
  const wayOut = onExactLayout ? "“Exact layout” shows it." : "“Open in its app” shows it.";
  return (
    <Media value={media}>
      <Toolbar>
        <span className="mr-auto">{counted(deck.slides.length, "slide")}</span>
        {deck.slides.some(({ notes }) => notes.length > 0) && (
          <Button
            kind="quiet"
            size="small"
            aria-pressed={withNotes}
            title={withNotes ? "Hide the speaker notes" : "Show the speaker notes"}
            onClick={() => setWithNotes(!withNotes)}
          >
            Notes
          </Button>
        )}
        <ExactLayout kind="quiet" onClick={onExactLayout} />
      </Toolbar>
      <Scroller ref={view.ref} label={name} className="space-y-5 overflow-y-scroll bg-well p-3">
        {deck.slides.map((slide) => (
          <SlideView key={slide.number} {...{ deck, slide, scale, withNotes, wayOut }} />
        ))}
      </Scroller>
    </Media>
  );
}

interface SlideProps {
  deck: Deck;
  slide: Slide;
  scale: number;
  withNotes: boolean;
  /** Where to see what is not drawn. */
  wayOut: string;
}

const Unreadable = ({ reason }: { reason: string }) => <Banner>This slide could not be read: {reason}.</Banner>;

function SlideView({ deck, slide, scale, withNotes, wayOut }: SlideProps) {
  const [width, height] = [px(deck.width), px(deck.height)];
  return (
    <article aria-label={`Slide ${slide.number}`} className="space-y-1.5">
      <h2 className="text-xs font-medium text-soft tabular-nums">
        Slide {slide.number} {slide.hidden && <span className="font-normal text-faint">· hidden in the show</span>}
      </h2>
      {slide.missing.length > 0 && (
        <p className="text-xs text-faint">
          Not drawn here: {slide.missing.join(", ")}. {wayOut}
        </p>
      )}
      {slide.error ? (
        <Unreadable reason={slide.error} />
      ) : (
        <ErrorBoundary fallback={(error) => <Unreadable reason={errorText(error)} />}>
          <div
            data-foreign
            className="overflow-hidden bg-paper ring ring-line [content-visibility:auto]"
            style={{ width: width * scale, height: height * scale }}
          >
            <div className="origin-top-left" style={{ width, height, scale }}>
              <Drawing slide={slide} />
            </div>
          </div>
        </ErrorBoundary>
      )}
      {withNotes && slide.notes.length > 0 && (
        <div className="pt-1 whitespace-pre-wrap text-soft wrap-anywhere">
          <h3 className="text-xs text-faint">Notes</h3>
          {slide.notes.join("\n")}
        </div>
      )}
    </article>
  );
}
