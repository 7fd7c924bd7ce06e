import { type KeyboardEvent, type MouseEvent, type UIEvent, useLayoutEffect, useRef, type WheelEvent } from "react";
import { type Store, useStore } from "@/lib/store";
import { AT_BOTTOM_PX, follows, type ScrollInput, wheelPixels } from "./follow";

const placeOf = (box: HTMLElement) => ({
  top: box.scrollTop,
  distance: Math.max(0, box.scrollHeight - box.scrollTop - box.clientHeight),
});

const sizeOf = (box: HTMLElement) => `${box.scrollHeight} ${box.clientHeight}`;

/** Keeps a box with one child scrolled to its end, until the person scrolls away. Spread the result on the box. */
export function useFollowing(following: Store<boolean>, enabled: boolean) {
  const ref = useRef<HTMLDivElement>(null);
  const lastTop = useRef(0);
  const lastSize = useRef("");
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
      // Content that shrinks moves the view up too, and this hears of it before the observer does.
      const resized = sizeOf(box) !== lastSize.current;
      note({ kind: "scroll", moved: resized ? 0 : box.scrollTop - lastTop.current });
      lastTop.current = box.scrollTop;
    },
    // What the person unfolds must stay under the pointer.
    onClickCapture({ target, currentTarget: box }: MouseEvent<HTMLElement>) {
      if (!(target as Element).closest("[aria-expanded=false]:not([aria-haspopup])")) return;
      following.set(false);
      // A short transcript fills its box before and after, so the observer hears nothing.
      requestAnimationFrame(() => box.scrollHeight <= box.clientHeight && following.set(true));
    },
  };
}
