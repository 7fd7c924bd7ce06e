import { expect, test } from "vitest";
import { newestOnly, parseFrame, retryDelayMs } from "./browserStream";

const frame = (length: number, rest: string) => new Uint8Array([0, 0, 0, length, ...Buffer.from(rest)]).buffer;

test("a frame is its header and its picture", async () => {
  const parsed = parseFrame(frame(11, '{"tab":"a"}JPEG'));
  expect(parsed?.header).toEqual({ tab: "a" });
  expect(await parsed?.jpeg.text()).toBe("JPEG");
});

test.each([
  [2, "{}"],
  [0, "{}JPEG"],
  [7, "{}JPEG"],
  [3, "{}JPEG"],
])("a frame with the length %i before %s is dropped", (length, rest) => {
  expect(parseFrame(frame(length, rest))).toBeUndefined();
});

test("of what comes during the work, only the newest is worked on, also after a failure", async () => {
  const seen: number[] = [];
  const take = newestOnly(async (item: number) => {
    seen.push(item);
    throw new Error("no picture");
  });
  await Promise.all([0, 1, 2, 3, 4, 5].map(take));
  expect(seen).toEqual([0, 5]);
});

test("tries come ever later", () => {
  expect([1, 2, 3, 4, 5, 2000].map(retryDelayMs)).toEqual([600, 1200, 2400, 4800, 5000, 5000]);
});
