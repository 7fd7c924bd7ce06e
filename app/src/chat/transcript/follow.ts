// Whether the transcript keeps scrolling to new output.

export type ScrollInput =
  { kind: "wheel"; pixels: number } | { kind: "key"; key: string; shift: boolean } | { kind: "scroll"; moved: number };

export interface Place {
  top: number;
  /** To the bottom. */
  distance: number;
}

export const AT_BOTTOM_PX = 2;
const LINE_PX = 16;
const UP_KEYS = ["PageUp", "ArrowUp", "Home"];

export const wheelPixels = (delta: number, mode: number, visibleHeight: number) =>
  delta * ([1, LINE_PX, visibleHeight][mode] ?? 1);

export function follows(following: boolean, input: ScrollInput, { top, distance }: Place): boolean {
  switch (input.kind) {
    case "wheel":
      if (input.pixels < 0) return following && top <= 0;
      return following || (input.pixels > 0 && distance - input.pixels <= AT_BOTTOM_PX);
    case "key":
      if (UP_KEYS.includes(input.key) || (input.key === " " && input.shift)) return following && top <= 0;
      return following || input.key === "End";
    case "scroll":
      // Also what dragging the scroll bar comes to.
      return distance <= AT_BOTTOM_PX || (following && input.moved >= -0.5);
  }
}
