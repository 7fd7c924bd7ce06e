import { expect, test } from "vitest";
import { padsTooMuch } from "./padding";

const head = (columns: number) => `${"|a".repeat(columns)}|\n${"|-".repeat(columns)}|\n`;
const short = (rows: number) => "a\n".repeat(rows);

test.each([
  ["short rows under a wide head", head(300) + short(300), true],
  ["the same in a quotation", (head(300) + short(300)).replace(/^/gm, "> "), true],
  ["the same after a row that looks like a narrow rule", `${head(300)}|-|\n${short(300)}`, true],
  ["many small tables of that kind", `${head(50)}${short(50)}\n`.repeat(50), true],
  ["a large table that is full", head(3) + "a|a|a\n".repeat(30_000), false],
  ["text after a table", `${head(300)}\n${short(300)}`, false],
  ["text after a table in code", `\`\`\`\n${head(300)}\`\`\`\n${short(300)}`, false],
  ["code with many bars", `${"a || ".repeat(300)}\n${short(300)}`, false],
])("padsTooMuch: %s", (_, content, expected) => {
  expect(padsTooMuch(content)).toBe(expected);
});
