import { Portal } from "@headlessui/react";
import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useState,
} from "react";
import { useShortcut } from "@/lib/keys";
import { FieldContext } from "./Field";
import { type Placing, place } from "./place";
import { cx } from "./tone";

export type Anchor = HTMLElement | { x: number; y: number };

export interface FloatingProps extends Placing, Omit<ComponentProps<"div">, "ref"> {
  anchor: Anchor;
  width?: number;
  onClose(): void;
}

const FOCUSABLE = ":is(input, textarea, button, a[href], [tabindex]):not(:disabled)";

/**
 * A box above the page, at an element or a point, for as long as it is drawn. It takes the focus (what has
 * data-autofocus, else its first control) and gives it back; Escape, a press outside and leaving it close it.
 */
export function Floating({ anchor, width = 224, above, align, onClose, className, ...props }: FloatingProps) {
  const [box, setBox] = useState<HTMLDivElement | null>(null);
  const close = useEffectEvent(onClose);
  useShortcut("Escape", onClose);

  // The box lies at the end of the document: tabbing out of it has to lead back to where it was opened.
  function leaveByTab(event: KeyboardEvent) {
    if (event.key !== "Tab" || event.defaultPrevented || !box?.contains(event.target as Node)) return;
    const controls = [...box.querySelectorAll(FOCUSABLE)];
    if (controls.length > 0 && event.target !== controls.at(event.shiftKey ? 0 : -1)) return;
    event.preventDefault();
    onClose();
  }

  useEffect(() => (box ? keepPlaced(box, anchor, { above, align }) : undefined), [box, anchor, above, align]);
  useEffect(() => (box ? holdFocus(box, anchor) : undefined), [box, anchor]);

  useEffect(() => {
    if (!box) return;
    function closeIfOutside({ target }: Event) {
      if (!(target instanceof Element) || target.closest("[data-floating]")) return;
      if (!(anchor instanceof Element && anchor.contains(target))) close();
    }
    document.addEventListener("mousedown", closeIfOutside, true);
    document.addEventListener("focusin", closeIfOutside);
    return () => {
      document.removeEventListener("mousedown", closeIfOutside, true);
      document.removeEventListener("focusin", closeIfOutside);
    };
  }, [box, anchor]);

  return (
    <Portal>
      <FieldContext value={{}}>
        <div
          {...{ tabIndex: -1, onKeyDown: leaveByTab, ...props }}
          ref={setBox}
          data-floating
          style={{ width, left: -9999 }}
          className={cx(
            "floating fixed z-50 max-h-[calc(100vh-16px)] max-w-[calc(100vw-16px)] overflow-y-auto outline-none",
            className,
          )}
        />
      </FieldContext>
    </Portal>
  );
}

function keepPlaced(box: HTMLElement, anchor: Anchor, placing: Placing) {
  function move() {
    const at = anchor instanceof Element ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y);
    const size = { width: box.offsetWidth, height: box.offsetHeight };
    const { left, top } = place(at, size, { width: innerWidth, height: innerHeight }, placing);
    Object.assign(box.style, { left: `${left}px`, top: `${top}px` });
  }
  move();
  const sizes = new ResizeObserver(move);
  sizes.observe(box);
  window.addEventListener("resize", move);
  window.addEventListener("scroll", move, true);
  return () => {
    sizes.disconnect();
    window.removeEventListener("resize", move);
    window.removeEventListener("scroll", move, true);
  };
}

function holdFocus(box: HTMLElement, anchor: Anchor) {
  // WebKit gives a clicked button no focus, so the anchor counts before what had it.
  const before = anchor instanceof HTMLElement ? anchor : document.activeElement;
  const lost = () => document.activeElement === document.body;
  function enter() {
    const first = box.querySelector<HTMLElement>("[data-autofocus]") ?? box.querySelector<HTMLElement>(FOCUSABLE);
    (first ?? box).focus({ preventScroll: true });
  }
  enter();
  // Content that is swapped takes the focus with it.
  const changes = new MutationObserver(() => lost() && enter());
  changes.observe(box, { childList: true, subtree: true });
  return () => {
    changes.disconnect();
    if (before instanceof HTMLElement && (lost() || box.contains(document.activeElement))) before.focus();
  };
}

/** To spread on the button that opens something. */
export interface OpenerProps {
  onClick(event: MouseEvent<HTMLElement>): void;
  "aria-haspopup": "dialog" | "menu" | "listbox";
  "aria-expanded": boolean;
}

export function useOpener(popup: OpenerProps["aria-haspopup"]) {
  const [anchor, setAnchor] = useState<HTMLElement>();
  const opener: OpenerProps = {
    onClick: (event) => setAnchor(anchor ? undefined : event.currentTarget),
    "aria-haspopup": popup,
    "aria-expanded": !!anchor,
  };
  return { anchor, opener, open: setAnchor, close: () => setAnchor(undefined) };
}

interface PopoverProps extends Placing {
  label: string;
  button(props: OpenerProps): ReactNode;
  width?: number;
  children: ReactNode | ((close: () => void) => ReactNode);
}

export function Popover({ label, button, width = 320, children, ...placing }: PopoverProps) {
  const { anchor, opener, close } = useOpener("dialog");
  return (
    <>
      {button(opener)}
      {anchor && (
        <Floating role="dialog" aria-label={label} {...{ anchor, width, ...placing }} onClose={close} className="p-3">
          {typeof children === "function" ? children(close) : children}
        </Floating>
      )}
    </>
  );
}
