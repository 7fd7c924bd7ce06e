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

test("each part has the links and footnotes that it names, which are written once, at the end", () => {
  const links = Array.from({ length: 2000 }, (_, at) => `[1.${at}]: https://example.org/compare/${at}`);
  const note = "[^a]: The first line\nand the second.\n\n    Its other paragraph.";
  const named = `See [Home], [1.7] and this.[^a]\n\n${paragraph}`;
  const parts = partsOf(`${named.repeat(12)}${note}\n\n[home]: https://example.org\n${links.join("\n")}\n`);
  expect(parts.length).toBeGreaterThan(1);
  expect(parts.some(isTooLong)).toBe(false);
  for (const part of parts) {
    expect(part).toContain(note);
    expect(part).toContain("\n[home]: https://example.org");
    expect(part).toContain("\n[1.7]: https://example.org/compare/7");
    expect(part).not.toContain("[1.8]:");
  }
  expect(partsOf(`${paragraph.repeat(12)}[Ann]: Good morning, everybody.`).at(-1)).toContain("[Ann]: Good");
});

test("what has no place to cut is one part, and drawn unless it is endless", () => {
  expect(partsOf("a".repeat(30_000))).toHaveLength(1);
  expect(partsOf("| a | b |\n".repeat(8_000)).map(isTooLong)).toEqual([false]);
  expect(partsOf("| a | b |\n".repeat(20_000)).map(isTooLong)).toEqual([true]);
});
