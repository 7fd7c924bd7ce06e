import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import remarkGfm from "remark-gfm";
import { Streamdown } from "streamdown/core";
import { expect, test } from "vitest";
import { remarkNumbers } from "./numbers";

const drawn = (content: string) =>
  renderToStaticMarkup(
    createElement(
      Streamdown,
      { remarkPlugins: [remarkGfm, remarkNumbers], rehypePlugins: [], mode: "static" },
      content,
    ),
  );

test.each([
  ["915551234.", "915551234. "],
  ["0815) is the `code`", "0815) is the code"],
  ["> 2019. Snow\n> 2021. Rain", "2019. Snow 2021. Rain"],
  ["4711.\n\n    code", "4711. code"],
])("a line that begins with a long number is text: %j", (content, text) => {
  const html = drawn(content);
  expect(html).not.toContain("<ol");
  expect(
    html
      .replace(/<[^>]*>|\s+/g, " ")
      .replace(/ +/g, " ")
      .trim(),
  ).toBe(text.trim());
});

test("other lists stay, and have room for their numbers", () => {
  expect(drawn("1. a\n2. b")).toMatch(/<ol[^>]*>/);
  expect(drawn("1. a\n2. b")).not.toContain("padding");
  expect(drawn("99. a\n100. b")).toContain("padding-inline-start:3em");
});
