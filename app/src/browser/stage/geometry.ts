// Between the page's pixels and the panel's: the picture is drawn contained in its box, in the middle.

export interface Size {
  w: number;
  h: number;
}

export interface Point {
  x: number;
  y: number;
}

export type Rect = Point & Size;

const MARGIN_PX = 4;
const GAP_PX = 2;
const ENOUGH_ROOM_PX = 160;
const LOWEST_POPUP_PX = 80;

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** Where the picture is drawn. */
export function fit(box: Size, page: Size): Rect & { scale: number } {
  if (Math.min(box.w, box.h, page.w, page.h) <= 0) return { x: 0, y: 0, w: box.w, h: box.h, scale: 1 };
  const scale = Math.min(box.w / page.w, box.h / page.h);
  const [w, h] = [page.w * scale, page.h * scale];
  return { x: (box.w - w) / 2, y: (box.h - h) / 2, w, h, scale };
}

/** Undefined outside the picture. */
export function toPage(point: Point, box: Size, page: Size): Point | undefined {
  const drawn = fit(box, page);
  const [x, y] = [point.x - drawn.x, point.y - drawn.y];
  return x < 0 || y < 0 || x > drawn.w || y > drawn.h ? undefined : nearestOnPage(point, box, page);
}

export function nearestOnPage(point: Point, box: Size, page: Size): Point {
  const drawn = fit(box, page);
  return {
    x: clamp((point.x - drawn.x) / drawn.w, 0, 1) * page.w,
    y: clamp((point.y - drawn.y) / drawn.h, 0, 1) * page.h,
  };
}

export function fromPage(point: Point, box: Size, page: Size): Point {
  const { x, y, scale } = fit(box, page);
  return { x: x + point.x * scale, y: y + point.y * scale };
}

/** The place of a picker, at the page's element that opened it. */
export function placePopup(element: Rect, wanted: Size, box: Size, page: Size): Rect {
  const { scale } = fit(box, page);
  const { x, y: top } = fromPage(element, box, page);
  const bottom = top + element.h * scale;
  const w = Math.min(Math.max(element.w * scale, wanted.w), box.w - 2 * MARGIN_PX);
  const below = box.h - bottom - MARGIN_PX;
  const above = top - MARGIN_PX;
  const opensUp = below < Math.min(wanted.h, ENOUGH_ROOM_PX) && above > below;
  const h = Math.max(LOWEST_POPUP_PX, Math.min(wanted.h, opensUp ? above : below));
  const y = opensUp ? top - GAP_PX - h : bottom + GAP_PX;
  return { x: clamp(x, MARGIN_PX, box.w - w - MARGIN_PX), y: clamp(y, 0, box.h - h), w, h };
}
