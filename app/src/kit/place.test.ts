import { expect, test } from "vitest";
import { place } from "./place";

test.each([
  ["below", 100, 100, {}, { left: 100, top: 136 }],
  ["above when asked", 100, 300, { above: true }, { left: 100, top: 94 }],
  ["above when there is no room", 100, 500, {}, { left: 100, top: 294 }],
  ["never over the top", 100, 50, { above: true }, { left: 100, top: 8 }],
  ["inside the right edge", 780, 100, {}, { left: 568, top: 136 }],
  ["inside the left edge", 20, 100, { align: "end" as const }, { left: 8, top: 136 }],
])("%s", (_, left, top, placing, want) => {
  const anchor = { left, top, right: left + 30, bottom: top + 30 };
  expect(place(anchor, { width: 224, height: 200 }, { width: 800, height: 600 }, placing)).toEqual(want);
});
