import { expect, test } from "vitest";
import { filterModels, makerLabel, modelRows, orderModels } from "./rows";

const pool = {
  available: true,
  unlisted: false,
  cloud: "",
  reason: "",
  stale: false,
  default_model: "b",
  models: ["b", "", "a:cloud", "b", "c"],
  model_details: [
    { name: "a:cloud", capabilities: ["vision"], reasoning_mode: "optional" },
    { name: "b", capabilities: ["tools"], reasoning_mode: "none" },
  ],
};
const rows = modelRows(pool);
const ids = (some: typeof rows) => some.map(({ id }) => id).join("");

test("each model once, and thinking where it reasons", () => {
  expect(rows.map(({ model, capabilities }) => [model, ...capabilities])).toEqual([
    ["b:cloud", "tools"],
    ["a:cloud", "vision", "thinking"],
    ["c:cloud"],
  ]);
  expect(modelRows({ ...pool, available: false })).toEqual([]);
});

test("filters and search words all have to hold", () => {
  expect(ids(filterModels(rows, ["text-only"], ""))).toBe("bc");
  expect(ids(filterModels(rows, ["thinking", "vision"], " A "))).toBe("a");
  expect(ids(filterModels(rows, ["thinking", "video"], ""))).toBe("");
});

test.each([
  ["recommended", "bac"],
  ["name", "abc"],
  ["price", "cab"],
  ["context", "acb"],
  ["speed", "cba"],
] as const)("by %s, those without a value go last", (order, want) => {
  const board = [
    undefined,
    { slug: "a", price_in_min: 2, context_max: 200 },
    { slug: "c", price_in_min: 0, context_max: 100, ttft_p50_ms: 300 },
  ];
  expect(
    ids(
      orderModels(
        rows.map((row, index) => ({ ...row, status: board[index] })),
        order,
      ),
    ),
  ).toBe(want);
});

test("makers", () => {
  expect(["z-ai/x", "acme-labs/model-1", "constructor/x", "model-1"].map(makerLabel)).toEqual([
    "GLM",
    "Acme Labs",
    "Constructor",
    "Other",
  ]);
});
