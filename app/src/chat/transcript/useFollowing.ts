import {
  type KeyboardEvent,
  type MouseEvent,
  type UIEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  type WheelEvent,
} from "react";
import { type Store, useStore } from "@/lib/store";
import { AT_BOTTOM_PX, follows, type ScrollInput, wheelPixels } from "./follow";

const placeOf = (box: HTMLElement) => ({
  top: box.scrollTop,
  distance: Math.max(0, box.scrollHeight - box.scrollTop - box.clientHeight),
});

const sizeOf = (box: HTMLElement) => `${box.scrollHeight} ${box.clientHeight}`;

const MOMENTUM_MS = 1500;

/** Whether a pointer is down that went down on an element, or a finger has just let it roll on. */
function useHeldPointer() {
  const until = useRef(0);
  useEffect(() => {
    const release = () => (until.current = 0);
    const roll = () => (until.current = Date.now() + MOMENTUM_MS);
    // The release of a scroll bar is not always told.
    const look = (event: PointerEvent) => event.pointerType === "mouse" && event.buttons === 0 && release();
    const listeners = new AbortController();
    window.addEventListener("pointerup", look, listeners);
    window.addEventListener("pointermove", look, listeners);
    window.addEventListener("touchend", roll, listeners);
    return () => listeners.abort();
  }, []);
  return {
    press: () => {
      until.current = Number.POSITIVE_INFINITY;
    },
    isHeld: () => Date.now() < until.current,
  };
}

/** Keeps a box with one child scrolled to its end, until the person scrolls away. Spread the result on the box. */
export function useFollowing(following: Store<boolean>, enabled: boolean) {
  const ref = useRef<HTMLDivElement>(null);
  const lastTop = useRef(0);
  const lastSize = useRef("");
  const held = useHeldPointer();
  const wanted = useStore(following);

  useLayoutEffect(() => {
    const box = ref.current;
    if (!enabled || !box?.firstElementChild) return;
    const sizes = new ResizeObserver(() => {
      if (box.clientHeight === 0) return; // hidden
      if (following.get()) box.scrollTop = box.scrollHeight;
      // Also where the end has come to the person: what they had unfolded is folded again.
      else if (placeOf(box).distance <= AT_BOTTOM_PX) following.set(true);
      if (following.get()) lastTop.current = box.scrollTop;
      lastSize.current = sizeOf(box);
    });
    sizes.observe(box);
    sizes.observe(box.firstElementChild);
    return () => sizes.disconnect();
  }, [following, enabled]);

  useLayoutEffect(() => {
    if (enabled && wanted && ref.current) ref.current.scrollTop = ref.current.scrollHeight;
  }, [wanted, enabled]);

  function note(input: ScrollInput) {
    if (ref.current) following.set(follows(following.get(), input, placeOf(ref.current)));
  }

  return {
    ref,
    onWheel({ deltaY, deltaMode, currentTarget }: WheelEvent<HTMLElement>) {
      note({ kind: "wheel", pixels: wheelPixels(deltaY, deltaMode, currentTarget.clientHeight) });
    },
    onKeyDown({ key, shiftKey, target, currentTarget }: KeyboardEvent<HTMLElement>) {
      const inBox = currentTarget.contains(target as Node) && !(target as Element).matches("input, textarea");
      if (inBox) note({ kind: "key", key, shift: shiftKey });
    },
    onScroll({ currentTarget: box }: UIEvent<HTMLElement>) {
      // Content that shrinks moves the view up too, and this hears of it before the observer does. And WebKit tells of
      // places where the view was a moment ago. So only what the person holds is theirs: the scroll bar, or the page
      // on a touch screen. Wheel and keys have handlers of their own.
      const theirs = held.isHeld() && sizeOf(box) === lastSize.current;
      note({ kind: "scroll", moved: theirs ? box.scrollTop - lastTop.current : 0 });
      lastTop.current = box.scrollTop;
    },
    onPointerDown: held.press,
    // What the person unfolds must stay under the pointer.
    onClickCapture({ target, currentTarget: box }: MouseEvent<HTMLElement>) {
      if (!(target as Element).closest("[aria-expanded=false]:not([aria-haspopup])")) return;
      following.set(false);
      // A short transcript fills its box before and after, so the observer hears nothing.
      requestAnimationFrame(() => box.scrollHeight <= box.clientHeight && following.set(true));
    },
  };
}
