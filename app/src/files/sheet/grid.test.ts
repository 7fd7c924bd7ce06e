import { expect, test } from "vitest";
import { columnLetters, frozenCount, Grid, rowsInView } from "./grid";

const grid = new Grid({
  name: "Sums",
  rowCount: 1000,
  colCount: 4,
  colWidths: [50, 0, 60, 70],
  rowHeight: 20,
  rows: [
    {
      r: 1,
      cells: [
        { c: 1, t: "A long heading" },
        { c: 4, t: "x" },
      ],
    },
  ],
  merges: [[2, 1, 600, 3]],
  gridlines: true,
  styles: [{}],
});

test("columns are lettered", () =>
  expect([1, 26, 27, 702, 703].map(columnLetters)).toEqual(["A", "Z", "AA", "ZZ", "AAA"]));

test("frozen rows that take over 40 % of the view scroll with the rest", () => {
  expect([frozenCount(grid.rows, 8, 400), frozenCount(grid.rows, 9, 400)]).toEqual([8, 0]);
});

test("a merged area whose first row is out of view is still drawn, without its hidden column", () => {
  const drawn = rowsInView(grid.rows, 0, 10_000, 400);
  expect([drawn[0]?.number, drawn.at(-1)?.number]).toEqual([480, 540]);
  const areas = drawn
    .slice(0, 2)
    .map((row) => grid.areas(row, drawn).map(({ r, c, rows, columns }) => [r, c, rows.length, columns.length]));
  expect(areas).toEqual([
    [
      [2, 1, 61, 2],
      [480, 4, 1, 1],
    ],
    [[481, 4, 1, 1]],
  ]);
});

test("text flows up to the next text", () => {
  const [first] = grid.rows.slice(0, 1).flatMap((row) => grid.areas(row, grid.rows));
  expect(first && grid.textWidth(first)).toBe(110);
});
