import { expect, test } from "vitest";
import { layOut, nearPages, pixelRatio, samePlace } from "./layout";

const upright = { width: 800, height: 1000 };
const wide = { width: 1600, height: 1000 };

test("fitting goes by the median page, and no page is wider than the view", () => {
  const { zoom, pages } = layOut([wide, upright, upright], "fit", 424);
  expect([zoom, ...pages.map(({ width }) => width)]).toEqual([0.5, 400, 400, 400]);
});

test("the place is kept while the true sizes arrive", () => {
  const before = layOut([upright, upright, upright], 1, 900).pages;
  const now = layOut([upright, { width: 800, height: 200 }, { width: 800, height: 400 }], 1, 900).pages;
  expect(samePlace(2036 + 250, before, now)).toBe(1236 + 100);
  expect(samePlace(0, before, now)).toBe(0);
});

test("only pages near the view are drawn, within the canvas's limit", () => {
  const { pages } = layOut(Array(100).fill(upright), 1, 900);
  expect(nearPages(pages, 50_612, 900)).toEqual([50, 49, 51]);
  expect(pixelRatio({ width: 6000, height: 8000 }, 3)).toBe(0.5);
});
