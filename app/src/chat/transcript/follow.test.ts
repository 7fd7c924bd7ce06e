import { expect, test } from "vitest";
import { follows, type ScrollInput } from "./follow";

test.each<[boolean, ScrollInput, number, number, boolean]>([
  [true, { kind: "wheel", pixels: -10 }, 100, 0, false],
  [true, { kind: "wheel", pixels: -10 }, 0, 0, true],
  [false, { kind: "wheel", pixels: 48 }, 100, 50, true],
  [false, { kind: "wheel", pixels: 47 }, 100, 50, false],
  [true, { kind: "key", key: " ", shift: true }, 100, 0, false],
  [false, { kind: "key", key: "End", shift: false }, 100, 500, true],
  [true, { kind: "scroll", moved: -1 }, 100, 50, false],
  [true, { kind: "scroll", moved: 0 }, 100, 50, true],
  [true, { kind: "scroll", moved: -80 }, 100, 0, true],
])("following %s, %j at %i with %i to go", (following, input, top, distance, expected) => {
  expect(follows(following, input, { top, distance })).toBe(expected);
});
