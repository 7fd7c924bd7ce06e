import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import remarkGfm from "remark-gfm";
import { Streamdown } from "streamdown/core";
import { expect, test } from "vitest";
import { remarkLists } from "./lists";

const drawn = (content: string) =>
  renderToStaticMarkup(
    createElement(Streamdown, { remarkPlugins: [remarkGfm, remarkLists], rehypePlugins: [], mode: "static" }, content),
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

test("a long number below a list is text too, and what follows is a list again", () => {
  const html = drawn("1. a\n2. b\n\n2024. It rained.\n\n3. c");
  expect(html.match(/<ol[^>]*>/g)).toHaveLength(2);
  expect(html).toMatch(/2024. It rained.*<ol[^>]* start="3"/s);
});

test("other lists stay, with the numbers that were written and room for them", () => {
  expect(drawn("1. a\n2. b")).toMatch(/<ol[^>]*>/);
  expect(drawn("1. a\n2. b")).not.toMatch(/padding|value/);
  expect(drawn("1. a\n1. b")).not.toContain("value");
  expect(drawn("1. a\n2. b\n4. d")).toMatch(/value="4"[^>]*><span[^>]*>d/);
  expect(drawn("2. a\n1. b\n0. c")).toMatch(/start="2".*value="1"[^>]*><span[^>]*>b.*value="0"[^>]*><span[^>]*>c/s);
  expect(drawn("99. a\n100. b")).toContain("padding-inline-start:3em");
});

test("what has no parts gets none", () => {
  const text = { type: "inlineMath", value: "x" };
  remarkLists()({ type: "root", children: [text] }, "$x$");
  expect(text).not.toHaveProperty("children");
});
