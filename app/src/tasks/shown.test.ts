import { expect, test } from "vitest";
import { HOUR_MS, MINUTE_MS } from "@/lib/format";
import { deleteQuestion, nextRunLabel } from "./shown";

const now = Date.parse("2026-03-12T09:00:00Z");

test.each([
  [-HOUR_MS, "Next run in under a minute"],
  [MINUTE_MS, "Next run in under a minute"],
  [59 * MINUTE_MS, "Next run in 59 min"],
  [59.6 * MINUTE_MS, "Next run in 1 h, at 9:59 AM"],
  [11.6 * HOUR_MS, "Next run Thu, Mar 12 at 8:36 PM"],
])("%d ms ahead: %s", (ahead, want) => {
  expect(nextRunLabel(new Date(now + ahead).toISOString(), now).replace(/\s/g, " ")).toBe(want);
});

test("without a time a task is just scheduled", () => expect(nextRunLabel(undefined, now)).toBe("Scheduled"));

test("the question cuts a long title and names each schedule that goes", () => {
  const morning = { name: "Morning news", prompt: "Sum it up" };
  const scans = { prompt: "File the scans.\nThen say so." };
  expect(deleteQuestion("x".repeat(41), [])).toBe(`Delete “${"x".repeat(40)}…”? This cannot be undone.`);
  expect(deleteQuestion("x", undefined)).toContain("Any schedules that it has are removed too.");
  expect(deleteQuestion("x", [morning])).toContain("Its schedule “Morning news” is removed too.");
  expect(deleteQuestion("x", [morning, scans])).toContain(
    "Its schedules “Morning news” and “File the scans.” are removed too.",
  );
});
