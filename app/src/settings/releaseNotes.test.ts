import { expect, test } from "vitest";
import { releaseNotes } from "./releaseNotes";

test("marks, links, pictures and tags go", () => {
  expect(
    releaseNotes("## **New**\r\n\n  - A [link](https://x) and `code`\n![shot](a.png)\n<b>-5</b> __less__\n#7"),
  ).toEqual([
    { kind: "heading", text: "New" },
    { kind: "item", text: "A link and code" },
    { kind: "text", text: "-5 less" },
    { kind: "text", text: "#7" },
  ]);
});

test.each([
  [40, 40, "line"],
  [50, 41, "…"],
])("of %d lines, %d are shown and the last is %s", (given, shown, last) => {
  const lines = releaseNotes("line\n".repeat(given));
  expect([lines.length, lines.at(-1)?.text]).toEqual([shown, last]);
});
