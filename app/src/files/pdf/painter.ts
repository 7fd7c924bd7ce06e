// Draws the pages near the view into their boxes, one at a time, and lets far ones go.
import { type PDFDocumentProxy, type PDFPageProxy, type RenderTask, TextLayer } from "pdfjs-dist/legacy/build/pdf.mjs";
import { nearPages, type Placed, PX_PER_POINT, pixelRatio } from "./layout";

const MOST_DRAWN = 10;

interface Drawn {
  zoom: number;
  page?: PDFPageProxy;
  canvas?: HTMLCanvasElement;
  text?: HTMLElement;
}

export class Painter {
  private readonly drawn = new Map<number, Drawn>();
  private pages: Placed[] = [];
  private generation = 0;
  private working = false;
  private task?: RenderTask;

  /** `boxes` has one child for each page, and `view` scrolls it. */
  constructor(
    private readonly pdf: PDFDocumentProxy,
    private readonly view: HTMLElement,
    private readonly boxes: HTMLElement,
    private readonly onFailure: (index: number, error: unknown) => void,
  ) {}

  /** Ends what is being drawn; nothing more is until `start`. */
  pause() {
    this.generation++;
    this.pages = [];
    this.task?.cancel();
  }

  start(pages: Placed[]) {
    this.pages = pages;
    this.catchUp();
  }

  async catchUp() {
    if (this.working) return;
    this.working = true;
    for (;;) {
      const near = nearPages(this.pages, this.view.scrollTop, this.view.clientHeight);
      const index = near.find((other) => this.drawn.get(other)?.zoom !== this.pages[other]?.zoom);
      const placed = this.pages[index ?? -1];
      if (index === undefined || !placed) break;
      this.releaseFar(near, index);
      await this.draw(index, placed);
    }
    this.working = false;
  }

  private releaseFar(near: number[], next: number) {
    const excess = new Set([...this.drawn.keys(), next]).size - Math.max(MOST_DRAWN, near.length);
    const far = [...this.drawn].filter(([index]) => !near.includes(index));
    far.sort(([a], [b]) => Math.abs(b - next) - Math.abs(a - next));
    for (const [index, { page, canvas, text }] of far.slice(0, Math.max(0, excess))) {
      discard(canvas);
      text?.remove();
      page?.cleanup();
      this.drawn.delete(index);
    }
  }

  private async draw(index: number, placed: Placed) {
    const { generation } = this;
    const box = this.boxes.children[index];
    const old = this.drawn.get(index);
    // A new canvas, so that the old picture stays until this one is whole.
    const canvas = document.createElement("canvas");
    try {
      const page = await this.pdf.getPage(index + 1);
      if (generation !== this.generation) return;
      const viewport = page.getViewport({ scale: PX_PER_POINT * placed.zoom * pixelRatio(placed, devicePixelRatio) });
      canvas.width = Math.max(1, viewport.width);
      canvas.height = Math.max(1, viewport.height);
      this.task = page.render({ canvas, viewport });
      await this.task.promise;
      discard(old?.canvas);
      box?.prepend(canvas);
      this.drawn.set(index, { zoom: placed.zoom, page, canvas, text: old?.text ?? addText(page, box) });
    } catch (error) {
      discard(canvas);
      if (generation !== this.generation) return;
      this.drawn.set(index, { ...old, zoom: placed.zoom });
      this.onFailure(index, error);
    }
  }
}

/** WebKit frees a canvas's memory late, unless it is emptied. */
function discard(canvas?: HTMLCanvasElement) {
  if (!canvas) return;
  canvas.width = 0;
  canvas.remove();
}

function addText(page: PDFPageProxy, box?: Element): HTMLElement {
  const container = document.createElement("div");
  container.className = "pdf-text";
  container.style.setProperty("--user-unit", String(page.userUnit));
  box?.append(container);
  const viewport = page.getViewport({ scale: PX_PER_POINT });
  const layer = new TextLayer({ textContentSource: page.streamTextContent(), container, viewport });
  layer.render().catch(() => {}); // the page can still be read
  // The library sizes it with round(), which Safari 17 lacks.
  const [left = 0, bottom = 0, right = 0, top = 0] = page.view;
  container.style.width = `calc(var(--total-scale-factor) * ${right - left}px)`;
  container.style.height = `calc(var(--total-scale-factor) * ${top - bottom}px)`;
  return container;
}
