import { expect, test } from "vitest";
import { withCitations } from "./citations";
import { decoded, isSafeLink, namedFile, pictureKind } from "./files";

test.each([
  ["report.pdf", "new/report.pdf"],
  ["docs/report.pdf", "docs/report.pdf"],
  [' "./docs/report.pdf", ', "docs/report.pdf"],
  ["<b/c.TS>", "a/b/c.TS"],
  ["unknown.csv", "unknown.csv"],
  ["`b/c.TS:648`", "a/b/c.TS"],
  ["b/c.TS:12:7", "a/b/c.TS"],
  ["b/c.TS:12-20.", "a/b/c.TS"],
  ["https://example.org/report.pdf", undefined],
  ["mailto:a@b.md", undefined],
  ["../report.pdf", undefined],
  ["my report.pdf", "new/my report.pdf"],
  ["cat report.pdf", undefined],
  ["-o.txt", undefined],
  ["docs.md/", undefined],
  [".env", undefined],
  ["console.error", undefined],
  [`${"a".repeat(237)}.txt`, undefined],
])("the file that %j names", (text, path) => {
  expect(namedFile(text, ["docs/report.pdf", "a/b/c.TS", "new/my report.pdf", "new/report.pdf"])).toBe(path);
});

test.each([
  ["data:image/png;base64,AAAA", "data"],
  ["HTTPS://example.org/a.png", "remote"],
  ["charts/a%20b.png", "local"],
  ["/home/me/a.png", "local"],
  ["//example.org/a.png", undefined],
  ["a/%2e%2e/b.png", undefined],
  ["data:text/html,x", undefined],
  ["javascript:alert(1)", undefined],
  ["", undefined],
])("the picture at %j", (source, kind) => {
  expect(pictureKind(source)).toBe(kind);
});

test("a file's name may have signs that mean something in an address", () => {
  expect(decoded("Q%26A%20%231.png")).toBe("Q&A #1.png");
  expect(decoded("100%.png")).toBe("100%.png");
});

test("only links that leave the application are followed", () => {
  const safe = ["https://example.org", "mailto:a@example.org"];
  const others = ["javascript:alert(1)", " javascript:x", "data:text/html,x", "file:///etc", "/api/signout", "//a.b"];
  expect([...safe, ...others].filter(isSafeLink)).toEqual(safe);
});

test("citations become numbers, and neighbours of one source become one", () => {
  expect(withCitations("a【1†L2-L3】【1†source】【12†x】 b【1†y】 【no】")).toBe("a[1][12] b[1] 【no】");
});
