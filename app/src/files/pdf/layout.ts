// Where the pages of a PDF lie, in CSS pixels.
import { clamp } from "../zoom";

export const PX_PER_POINT = 96 / 72;
export const GAP_PX = 12;
export const ZOOM_STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4];
const MOST_CANVAS_PIXELS = 12_000_000;

export interface Size {
  width: number;
  height: number;
}

export interface Placed extends Size {
  top: number;
  zoom: number;
}

export function layOut(sizes: Size[], wanted: number | "fit", viewWidth: number) {
  const room = Math.max(1, viewWidth - 2 * GAP_PX);
  const median = sizes.map(({ width }) => width).sort((a, b) => a - b)[Math.floor(sizes.length / 2)] ?? room;
  const zoom = wanted === "fit" ? clamp(room / median, Math.min(...ZOOM_STEPS), Math.max(...ZOOM_STEPS)) : wanted;
  let top = GAP_PX;
  const pages = sizes.map(({ width, height }): Placed => {
    const own = wanted === "fit" ? Math.min(zoom, room / width) : zoom;
    const page = { top, zoom: own, width: width * own, height: height * own };
    top += page.height + GAP_PX;
    return page;
  });
  return { zoom, pages };
}

export const pageAt = (pages: Placed[], y: number) =>
  Math.max(
    0,
    pages.findLastIndex(({ top }) => top - GAP_PX <= y),
  );

/** The same fraction into the same page, in another layout. */
export function samePlace(y: number, before: Placed[], now: Placed[]): number {
  const index = pageAt(before, y);
  const [from, to] = [before[index], now[index]];
  if (!from || !to) return y;
  const into = y - from.top;
  return to.top + (into < 0 ? into : (into / from.height) * to.height);
}

/** The indexes of the pages within a view's height of what is visible, the nearest to the current page first. */
export function nearPages(pages: Placed[], scrollTop: number, viewHeight: number): number[] {
  const current = pageAt(pages, scrollTop + viewHeight / 3);
  return pages
    .flatMap(({ top, height }, index) =>
      top + height >= scrollTop - viewHeight && top <= scrollTop + 2 * viewHeight ? index : [],
    )
    .sort((a, b) => Math.abs(a - current) - Math.abs(b - current));
}

export const pixelRatio = ({ width, height }: Size, deviceRatio: number) =>
  Math.min(clamp(deviceRatio, 1, 2), Math.sqrt(MOST_CANVAS_PIXELS / (width * height)));
