import { Minus, MoveHorizontal, Plus } from "lucide-react";
import type { PDFDocumentProxy } from "pdfjs-dist";
import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { IconButton, Loading, TextInput } from "@/kit";
import { useReading, useViewSize } from "../hooks";
import { Failure, Scroller, Toolbar } from "../parts";
import { clamp, percent, stepAbove, stepBelow } from "../zoom";
import { openDocument, pageSize, whyNotDrawn } from "./document";
import { GAP_PX, layOut, type Placed, PX_PER_POINT, pageAt, type Size, samePlace, ZOOM_STEPS } from "./layout";
import { Painter } from "./painter";
import "./pages.css";

const SIZES_AT_ONCE = 25;
const REDRAW_DELAY_MS = 150;

const NotDrawn = ({ what, error }: { what: string; error: unknown }) => (
  <Failure>
    {what} could not be drawn: {whyNotDrawn(error)}. “Open in its app” above still opens it.
  </Failure>
);

export default function PdfViewer({ address, name }: { address: string; name: string }) {
  const { data, error } = useReading(async (signal) => {
    const pdf = await openDocument(address, signal);
    return { pdf, first: await pageSize(pdf, 1) };
  });
  if (error) return <NotDrawn what={name} error={error} />;
  return data ? <Pages {...data} name={name} /> : <Loading>{`Drawing ${name}…`}</Loading>;
}

/** All pages have the first one's size until their own is known. */
function useSizes(pdf: PDFDocumentProxy, first: Size): Size[] {
  const [sizes, setSizes] = useState(() => Array<Size>(pdf.numPages).fill(first));

  useReading(async (signal) => {
    const differs = ({ width, height }: Size) =>
      Math.max(Math.abs(width - first.width), Math.abs(height - first.height)) > 0.5;
    for (let start = 1; start < pdf.numPages && !signal.aborted; start += SIZES_AT_ONCE) {
      const length = Math.min(SIZES_AT_ONCE, pdf.numPages - start);
      const batch = await Promise.all(
        Array.from({ length }, (_, index) => pageSize(pdf, start + index + 1).catch(() => first)),
      );
      if (batch.some(differs)) setSizes((old) => old.toSpliced(start, length, ...batch));
    }
  });

  return sizes;
}

function Pages({ pdf, first, name }: { pdf: PDFDocumentProxy; first: Size; name: string }) {
  const { ref, element: view, width, height } = useViewSize();
  const [boxes, setBoxes] = useState<HTMLElement | null>(null);
  const [wanted, setWanted] = useState<number | "fit">("fit");
  const [current, setCurrent] = useState(0);
  const [failed, setFailed] = useState<{ index: number; error: unknown }>();
  const sizes = useSizes(pdf, first);
  const { zoom, pages } = useMemo(() => layOut(sizes, wanted, width), [sizes, wanted, width]);
  const painter = useMemo(
    () => view && boxes && new Painter(pdf, view, boxes, (index, error) => setFailed({ index, error })),
    [pdf, view, boxes],
  );
  // Noted while scrolling: once the pages have shrunk, the browser has already moved the view.
  const last = useRef({ pages, top: 0 });

  useLayoutEffect(() => {
    const top = samePlace(last.current.top, last.current.pages, pages);
    last.current = { pages, top };
    view?.scrollTo({ top });
  }, [view, pages]);

  useEffect(() => {
    const timer = setTimeout(() => painter?.start(pages), REDRAW_DELAY_MS);
    return () => {
      clearTimeout(timer);
      painter?.pause();
    };
  }, [painter, pages]);

  function onScroll() {
    last.current.top = view?.scrollTop ?? 0;
    setCurrent(pageAt(pages, last.current.top + height / 3));
    painter?.catchUp();
  }

  const jump = (number: number) => view?.scrollTo({ top: (pages[number - 1]?.top ?? 0) - GAP_PX });
  const [smaller, larger] = [stepBelow(ZOOM_STEPS, zoom), stepAbove(ZOOM_STEPS, zoom)];
  return (
    <>
      <Toolbar>
        <PageNumber current={current + 1} count={pages.length} onJump={jump} />
        <IconButton
          icon={Minus}
          size="small"
          label="Zoom out"
          disabled={!smaller}
          onClick={() => setWanted(smaller ?? zoom)}
        />
        <span aria-live="polite" className="w-10 text-center">
          {percent(zoom)}
        </span>
        <IconButton
          icon={Plus}
          size="small"
          label="Zoom in"
          disabled={!larger}
          onClick={() => setWanted(larger ?? zoom)}
        />
        <IconButton
          icon={MoveHorizontal}
          size="small"
          label="Fit to width"
          title="Fit the pages to the panel's width"
          aria-pressed={wanted === "fit"}
          onClick={() => setWanted("fit")}
        />
      </Toolbar>
      {failed && <NotDrawn what={`Page ${failed.index + 1} of ${name}`} error={failed.error} />}
      <Scroller ref={ref} label={name} onScroll={onScroll} className="overflow-y-scroll bg-well">
        <div
          ref={setBoxes}
          data-foreign
          className="flex w-max min-w-full flex-col items-center"
          style={{ gap: GAP_PX, padding: GAP_PX }}
        >
          <Boxes pages={pages} />
        </div>
      </Scroller>
    </>
  );
}

const Boxes = memo(function Boxes({ pages }: { pages: Placed[] }) {
  return pages.map(({ width, height, zoom }, index) => (
    <div
      key={index}
      className="pdf-page relative bg-paper shadow-card ring ring-line"
      style={{ width, height, "--scale-factor": zoom * PX_PER_POINT } as CSSProperties}
    />
  ));
});

function PageNumber({ current, count, onJump }: { current: number; count: number; onJump(number: number): void }) {
  const [typed, setTyped] = useState<string>();

  function jump() {
    const number = Number.parseInt(typed ?? "", 10);
    if (!Number.isNaN(number)) onJump(clamp(number, 1, count));
    setTyped(undefined);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Enter") jump();
    if (event.key !== "Escape" || typed === undefined) return;
    event.preventDefault();
    setTyped(undefined);
  }

  return (
    <div className="mr-auto flex items-center gap-1.5">
      Page
      <TextInput
        aria-label={`Page number, 1 to ${count}`}
        inputMode="numeric"
        value={typed ?? current}
        onChange={(event) => setTyped(event.target.value)}
        onFocus={(event) => event.target.select()}
        onBlur={jump}
        onKeyDown={onKeyDown}
        className="min-h-7 w-13 px-1 py-0 text-center"
      />
      of {count}
    </div>
  );
}
