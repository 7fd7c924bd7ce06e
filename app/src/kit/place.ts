const GAP = 6;
const MARGIN = 8;

interface Size {
  width: number;
  height: number;
}

export interface Placing {
  above?: boolean;
  /** Which of its edges lies at the same edge of the anchor. */
  align?: "start" | "end";
}

/** Where a floating box goes: under its anchor, or above when asked or when there is no room; inside the window. */
export function place(
  anchor: { left: number; right: number; top: number; bottom: number },
  box: Size,
  window: Size,
  { above, align }: Placing = {},
) {
  const fitsBelow = anchor.bottom + GAP + box.height <= window.height - MARGIN;
  const left = align === "end" ? anchor.right - box.width : anchor.left;
  return {
    left: Math.max(MARGIN, Math.min(left, window.width - box.width - MARGIN)),
    top: above || !fitsBelow ? Math.max(MARGIN, anchor.top - box.height - GAP) : anchor.bottom + GAP,
  };
}
