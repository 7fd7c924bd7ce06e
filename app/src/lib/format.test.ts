import { expect, test } from "vitest";
import { cut, DAY_MS, failureText, fileSize, HOUR_MS, initials, inWords, MINUTE_MS, shortAge, timeAgo } from "./format";

const now = Date.parse("2026-03-12T12:00:00Z");

test.each([
  [-HOUR_MS, "now", "just now"],
  [29_000, "now", "just now"],
  [MINUTE_MS, "1m", "1 minute ago"],
  [59.6 * MINUTE_MS, "1h", "59 minutes ago"],
  [23.6 * HOUR_MS, "1d", "23 hours ago"],
  [6 * DAY_MS, "6d", "6 days ago"],
  [10 * DAY_MS, "Mar 2", "10 days ago"],
])("%d ms ago is %s, or %s", (elapsed, short, long) => {
  const time = new Date(now - elapsed).toISOString();
  expect([shortAge(time, now), timeAgo(time, now)]).toEqual([short, long]);
});

test("a time that can't be read has no age", () => expect(shortAge("soon", now)).toBe(""));

test.each([
  ["Mira Okafor", "MO"],
  ["mira.okafor@example.org", "MO"],
  ["_mira", "M"],
  ["𝒜da Lo Ve", "𝒜L"],
  [" ", "?"],
])("the initials of %j are %s", (name, want) => expect(initials(name)).toBe(want));

test("sizes, lists and cuts", () => {
  expect([1023, 1024, 1.25 * 1024 ** 2].map(fileSize)).toEqual(["1023 B", "1 KB", "1.3 MB"]);
  expect([[], ["a"], ["a", "b", "c"]].map(inWords)).toEqual(["", "a", "a, b and c"]);
  expect([cut("𝒜𝒜𝒜", 2), cut("ab", 2)]).toEqual(["𝒜𝒜…", "ab"]);
});

test.each([
  ['401 Unauthorized: {"error":{"message":"Wrong \\"key\\"","code":7}}.', '401 Unauthorized: Wrong "key"'],
  ['500: {"error":{"code":7}}', '500: {"error":{"code":7}}'],
  ['400: {"error":"cut o…', "400: cut o…"],
])("the failure %s", (text, expected) => expect(failureText(text)).toBe(expected));
