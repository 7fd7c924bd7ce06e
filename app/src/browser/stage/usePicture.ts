// The watched tab's picture on its canvas. Pictures pass React by: there are up to sixty a second.
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { BrowserClient, Picture } from "@/api/task/browser";
import { fit, type Size } from "./geometry";

const REPORT_DELAY_MS = 120;
const SMALLEST_AREA_PX = 50;

/** `box` is the canvas's size; `page` the size of what it shows, undefined until there is a picture. */
export function usePicture(client: BrowserClient, canvas: RefObject<HTMLCanvasElement | null>, tab?: string) {
  const [box, setBox] = useState<Size>({ w: 0, h: 0 });
  const [page, setPage] = useState<Size>();
  const shown = useRef<Picture>(undefined);
  // A tab's first picture may come before the state that names the tab, and a still page sends no second one.
  const early = useRef<Picture>(undefined);

  const show = useEffectEvent((picture?: Picture) => {
    replace(shown, picture);
    draw(canvas.current, picture);
    const size = picture && { w: picture.header.w, h: picture.header.h };
    setPage((before) => (before?.w === size?.w && before?.h === size?.h ? before : size));
  });
  const onFrame = useEffectEvent((picture: Picture) => {
    if (picture.header.tab === tab) show(picture);
    else replace(early, picture);
  });

  useEffect(() => {
    const leave = client.onFrame(onFrame);
    return () => {
      leave();
      replace(shown);
      replace(early);
    };
  }, [client]);

  useEffect(() => {
    const first = early.current?.header.tab === tab ? early.current : undefined;
    if (first) early.current = undefined;
    show(first);
  }, [tab]);

  useEffect(() => {
    const area = canvas.current;
    if (!area) return;
    const sizes = new ResizeObserver(() => {
      draw(area, shown.current);
      setBox(sizeOf(area));
    });
    sizes.observe(area);
    return () => sizes.disconnect();
  }, [canvas]);

  useEffect(() => {
    if (Math.min(box.w, box.h) < SMALLEST_AREA_PX) return;
    const timer = setTimeout(() => client.setPanel(viewportOf(box)), REPORT_DELAY_MS);
    return () => clearTimeout(timer);
  }, [client, box]);

  return { box, page };
}

function replace(kept: RefObject<Picture | undefined>, picture?: Picture) {
  kept.current?.image.close();
  kept.current = picture;
}

const sizeOf = (area: HTMLElement): Size => ({ w: area.clientWidth, h: area.clientHeight });

const viewportOf = ({ w, h }: Size) => ({
  width: w,
  height: h,
  scale: Math.min(2, devicePixelRatio),
  mobile: false,
  screenWidth: screen.width,
  screenHeight: screen.height,
});

function draw(canvas: HTMLCanvasElement | null, picture?: Picture) {
  const context = canvas?.getContext("2d");
  if (!canvas || !context) return;
  const box = sizeOf(canvas);
  const [width, height] = [Math.round(box.w * devicePixelRatio), Math.round(box.h * devicePixelRatio)];
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  context.clearRect(0, 0, width, height);
  if (!picture) return;
  const { x, y, w, h } = fit({ w: width, h: height }, picture.header);
  context.imageSmoothingQuality = "high";
  context.drawImage(picture.image, x, y, w, h);
}
