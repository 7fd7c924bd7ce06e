// Dragging tasks and groups about the sidebar.
import { type DragEvent, useRef, useState } from "react";
import { createStore, useStore } from "@/lib/store";

type Kind = "task" | "group";

const dataType = (kind: Kind) => `application/x-kovowenlo-${kind}`;

export const dragging = createStore<Kind | undefined>(undefined);

export function draggable(kind: Kind, id: string, name: string) {
  return {
    draggable: true,
    onDragStart(event: DragEvent) {
      event.dataTransfer.setData(dataType(kind), id);
      event.dataTransfer.setData("text/plain", name);
      event.dataTransfer.effectAllowed = "move";
      // Later: a browser gives the drag up when the page moves under it at its start.
      const showing = setTimeout(() => dragging.set(kind));
      const ended = new AbortController();
      function end() {
        ended.abort();
        clearTimeout(showing);
        // Later again: a zone that is there only for the drag must still hear of its drop.
        setTimeout(() => dragging.set(undefined));
      }
      for (const name of ["drop", "dragend"])
        window.addEventListener(name, end, { capture: true, signal: ended.signal });
    },
  };
}

/** Spread the result on the zone; it has data-over while something that it takes is held over it. */
export function useDropZone(takes: Partial<Record<Kind, (id: string) => void>>) {
  // Entering a child comes before leaving its parent, so the two are counted.
  const depth = useRef(0);
  const [over, setOver] = useState(false);
  const going = useStore(dragging, Boolean);

  const whenTaken = (handle: (event: DragEvent, kind: Kind) => void) => (event: DragEvent) => {
    const kind = (["task", "group"] as const).find(
      (kind) => takes[kind] && event.dataTransfer.types.includes(dataType(kind)),
    );
    if (!kind) return;
    event.preventDefault();
    event.stopPropagation();
    handle(event, kind);
  };

  function setDepth(to: number) {
    depth.current = Math.max(0, to);
    setOver(to > 0);
  }

  return {
    "data-over": (over && going) || undefined,
    onDragEnter: whenTaken(() => setDepth(depth.current + 1)),
    onDragLeave: whenTaken(() => setDepth(depth.current - 1)),
    onDragOver: whenTaken((event) => {
      event.dataTransfer.dropEffect = "move";
    }),
    onDrop: whenTaken((event, kind) => {
      setDepth(0);
      takes[kind]?.(event.dataTransfer.getData(dataType(kind)));
    }),
  };
}

export const zoneLook = "rounded-md data-over:bg-accent-wash data-over:inset-ring data-over:inset-ring-accent";
