import { expect, test } from "vitest";
import { appAddress } from "./app/appAddress";
import { withAncestors } from "./paths";
import { stillShown } from "./place";
import { parseTable, separatorOf } from "./table";

test.each([
  ['a,"b, ""c""",d', [["a", 'b, "c"', "d"]]],
  ['a\r\n\r\n"b\nc"\rd,\n', [["a"], ["b\nc"], ["d", ""]]],
  ['5" nail,2\n"never closed', [['5" nail', "2"], ["never closed"]]],
  ["\n\n", []],
])("%j as a table", (text, rows) => expect(parseTable(text, ",")).toEqual({ rows, continues: false }));

test.each([
  ["Datum;Betrag\n1.12.;-69,00\n", ";"],
  ["1,5;2,5\n3,5;4,5\n", ";"],
  ["Konto 7\n\nDatum;Text\n1.12.;Miete, Strom\n", ";"],
  ['name,note\na,"x; y"\nb,x; y\n', ","],
  ["a\nb\n", ","],
])("%j is cut at %j", (text, separator) => expect(separatorOf(text)).toBe(separator));

test("a table continues only when a row is left out", () => {
  expect(parseTable("a\r\n".repeat(500), ",").continues).toBe(false);
  const { rows, continues } = parseTable("a\n".repeat(501), ",");
  expect([rows.length, continues]).toEqual([500, true]);
});

test("changed files mark their folders, and those outside mark nothing", () => {
  const paths = ["/books/a/b/c.txt", ".\\d//e.txt", "/bookshop/f", "../g", "/books/h/../../i"];
  expect([...withAncestors("/books/", paths)]).toEqual(["a", "a/b", "a/b/c.txt", "d", "d/e.txt"]);
});

test.each([
  [["b", "c"], "b"],
  [["a", "c"], "c"],
  [["a"], "a"],
  [[], undefined],
])("b of a, b is followed in %j by %s", (now, next) => expect(stillShown("b", ["a", "b"], now)).toBe(next));

test.each([
  ["http://127.0.0.1:5173/a?b", "127.0.0.1", "http://localhost:5173/a?b"],
  ["http://2130706433:80/", "127.0.0.1", "http://localhost/"],
  ["http://0.0.0.0:8000", "127.0.0.1", "http://localhost:8000/"],
  ["http://localhost:3000", "localhost", "http://127.0.0.1:3000/"],
  ["http://[::1]:5173/", "127.0.0.1", "http://localhost:5173/"],
  ["http://192.168.0.2:5173/", "127.0.0.1", undefined],
  ["javascript:alert(1)", "127.0.0.1", undefined],
])("%s in a window on %s", (address, own, shown) => expect(appAddress(address, own)).toBe(shown));
