// The person's mouse and wheel over the picture, told to the page.
import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import type { MouseInput } from "@/api/task/browser";
import { modifiersOf } from "../keys";
import { nearestOnPage, type Point, type Size, toPage } from "./geometry";

const BUTTONS = ["left", "middle", "right", "back", "forward"];
const LINE_PX = 16;

interface PointerOptions {
  box: Size;
  /** Undefined while there is no picture. */
  page?: Size;
  /** False keeps the press from the page. */
  onPress(): boolean;
  send(mouse: MouseInput): void;
}

export function usePointer(canvas: RefObject<HTMLCanvasElement | null>, { box, page, onPress, send }: PointerOptions) {
  const pressed = useRef<string>(undefined);
  /** A move or a turn of the wheel, until the next animation frame or the next event of another kind. */
  const waiting = useRef<MouseInput>(undefined);

  function inBox({ clientX, clientY }: MouseEvent): Point {
    const { left = 0, top = 0 } = canvas.current?.getBoundingClientRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  }

  const onPage = (event: MouseEvent) => page && toPage(inBox(event), box, page);
  const stateOf = (event: MouseEvent) => ({ buttons: event.buttons, modifiers: modifiersOf(event) });

  const flush = useEffectEvent(() => {
    if (waiting.current) send(waiting.current);
    waiting.current = undefined;
  });

  const gather = useEffectEvent((mouse: MouseInput) => {
    if (waiting.current?.type !== mouse.type || waiting.current?.modifiers !== mouse.modifiers) flush();
    const before = waiting.current;
    if (!before) requestAnimationFrame(flush);
    const sum = (delta: "deltaX" | "deltaY") => (before?.[delta] ?? 0) + (mouse[delta] ?? 0);
    waiting.current = { ...mouse, deltaX: sum("deltaX"), deltaY: sum("deltaY") };
  });

  const onDown = useEffectEvent((event: MouseEvent) => {
    event.preventDefault(); // or the canvas would take the focus from the typing area
    const point = onPress() && onPage(event);
    if (!point) return;
    flush();
    pressed.current = BUTTONS[event.button] ?? "left";
    const clickCount = Math.max(1, event.detail);
    send({ type: "mousePressed", ...point, ...stateOf(event), button: pressed.current, clickCount });
  });

  const onUp = useEffectEvent((event: MouseEvent) => {
    const button = pressed.current;
    pressed.current = undefined;
    if (!button || !page) return;
    flush();
    const clickCount = event.target === canvas.current && onPage(event) ? Math.max(1, event.detail) : 1;
    send({ type: "mouseReleased", ...nearestOnPage(inBox(event), box, page), ...stateOf(event), button, clickCount });
  });

  const onMove = useEffectEvent((event: MouseEvent) => {
    const point = onPage(event);
    if (point) gather({ type: "mouseMoved", ...point, ...stateOf(event) });
  });

  const onWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    const point = onPage(event);
    const unit = [1, LINE_PX, box.h][event.deltaMode] ?? 1;
    const deltas = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit };
    if (point) gather({ type: "mouseWheel", ...point, ...deltas, modifiers: modifiersOf(event) });
  });

  // Not React's listeners: its wheel listener is passive, and could not keep the window from scrolling.
  useEffect(() => {
    const stop = new AbortController();
    const options = { signal: stop.signal, passive: false };
    canvas.current?.addEventListener("mousedown", onDown, options);
    canvas.current?.addEventListener("mousemove", onMove, options);
    canvas.current?.addEventListener("wheel", onWheel, options);
    window.addEventListener("mouseup", onUp, options);
    return () => stop.abort();
  }, [canvas]);
}
