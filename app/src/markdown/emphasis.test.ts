import { expect, test } from "vitest";
import { nestsTooMuch } from "./emphasis";

const nested = (open: string, close: string, depth: number) => open.repeat(depth) + close.repeat(depth);

test.each([
  ["words nested in words", nested("*a ", "b* ", 2500), true],
  ["the same with points", nested("**a.", "b**.", 2500), true],
  ["two kinds in turn", nested("*a _b ", "c* d_ ", 1000), true],
  ["one long run", `${"*".repeat(8000)}a${"*".repeat(8000)}`, true],
  ["endings that nothing began", "a_ ".repeat(30_000), true],
  ["a long list with bold words", "- **a**: b\n".repeat(3000), false],
  ["beginnings that nothing ends", "*args, **more, ".repeat(5000), false],
  ["many paragraphs", `${nested("*a ", "b* ", 50)}\n\n`.repeat(300), false],
])("nestsTooMuch: %s", (_, content, expected) => {
  expect(nestsTooMuch(content)).toBe(expected);
});
