import { expect, test } from "vitest";
import { characterBullet, newNumbering, numberText } from "./bullets";
import { fromHex, modified, toCss } from "./colour";
import { outlineOf } from "./outline";
import { resolveTarget } from "./package";

test.each([
  ["4472C4", "lumMod", 0.75, "#2f5597"],
  ["000000", "lumOff", 0.5, "#808080"],
  ["ff0000", "satMod", 0, "#808080"],
  ["0000ff", "tint", 0.4, "#9999ff"],
  ["ffffff", "shade", 0.2, "#333333"],
  ["red", "alpha", 0.33333, "rgba(0, 0, 0, 0.333)"],
])("%s with %s %d", (hex, modifier, by, css) => expect(toCss(modified(fromHex(hex), modifier, by))).toBe(css));

test.each([
  ["arabicPeriod", 3, "3."],
  ["alphaLcParenR", 27, "aa)"],
  ["romanUcParenBoth", 1994, "(MCMXCIV)"],
  ["arabic1Minus", 1, "- 1 -"],
])("%s %d", (scheme, number, text) => expect(numberText(scheme, number)).toBe(text));

test("a level goes on counting after deeper ones, which begin again; a plain paragraph ends the count", () => {
  const count = newNumbering();
  expect([0, 1, 1, 0, 1].map((level) => count(level, 1))).toEqual([1, 1, 2, 2, 1]);
  count(0);
  expect(count(0, 5)).toBe(5);
});

test("the signs of symbol fonts become common ones", () => {
  expect(["§", "\uf0fc", "?"].map((sign) => characterBullet(sign, "Wingdings"))).toEqual([
    { text: "▪" },
    { text: "✓" },
    { text: "•" },
  ]);
});

test.each([
  ["../media/./a.png", "ppt/media/a.png"],
  ["/ppt/b.xml", "ppt/b.xml"],
])("%s from a slide", (target, path) => expect(resolveTarget("ppt/slides/slide1.xml", target)).toBe(path));

test("an arc goes on from the current point, in the box's scale", () => {
  const steps = [
    { command: "moveTo", values: [10, 5] },
    { command: "arcTo", values: [5, 5, 0, 21_600_000] },
  ];
  const path = outlineOf({ steps, w: 10, h: 10 }, 100, 20).replace(/\d+\.\d+/g, (number) => Number(number).toFixed());
  expect(path).toBe("M100,10 A50,10 0 0 1 0,10 A50,10 0 0 1 100,10");
});
