import { expect, test } from "vitest";
import { isTooLong, partsOf } from "./parts";

const paragraph = `${"word ".repeat(1000)}\n\n`;

test("a long text is cut between its paragraphs, and nothing of it is lost", () => {
  const code = `\`\`\`\n${paragraph.repeat(5)}\`\`\`\n\n`;
  const item = `- one\n\n  ${paragraph}`;
  const content = paragraph.repeat(5) + code + item.repeat(5) + paragraph.repeat(5);
  const parts = partsOf(content);
  expect(parts.length).toBeGreaterThan(3);
  expect(parts.join("\n")).toBe(content);
  for (const part of parts) {
    expect((part.match(/^```/gm) ?? []).length % 2).toBe(0);
    expect(part).toMatch(/^(word|- one|```)/);
  }
});

test("each part knows the links that are written once, at the end", () => {
  const parts = partsOf(`${paragraph.repeat(12)}\n[home]: https://example.org\n`);
  expect(parts.length).toBeGreaterThan(1);
  for (const part of parts) expect(part).toContain("\n[home]: https://example.org");
});

test("what has no place to cut is one part, and too long to be drawn", () => {
  expect(partsOf("a".repeat(30_000))).toHaveLength(1);
  expect(partsOf("| a | b |\n".repeat(20_000)).map(isTooLong)).toEqual([true]);
});
