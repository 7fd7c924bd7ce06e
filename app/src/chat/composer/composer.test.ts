import { expect, test } from "vitest";
import { attachmentsOf, frameTimes } from "./attachments";
import { effortChoices, modeChoices, offeredMode, thinkOf, validEffort } from "./choices";
import { matching, slashEntries } from "./slash";

test("modes keep their order whatever the server's is, and a run can't be switched to Bypass", () => {
  const offered = ["new", "plan", "bypassPermissions", "default"];
  expect(modeChoices("plan", true, offered).map(({ label }) => label)).toEqual(["Ask first", "Plan only", "new"]);
  expect(offeredMode("dontAsk", offered)).toBe("acceptEdits");
});

test.each([
  ["optional", [], "Auto On None", "on", true],
  ["optional", ["xhigh"], "Auto Extra high None", "none", false],
  ["optional", ["low"], "Auto Low None", "on", undefined],
  ["always", ["low"], "Auto Low", "low", "low"],
  ["always", ["low"], "Auto Low", "none", undefined],
  ["always", [], "", "on", undefined],
  ["none", ["low"], "", "low", undefined],
])("reasoning %s %j offers %j, and sends %s as %s", (mode, efforts, labels, stored, think) => {
  const reasoning = { mode, efforts };
  expect(
    effortChoices(reasoning)
      .map(({ label }) => label)
      .join(" "),
  ).toBe(labels);
  expect(thinkOf(validEffort(stored, reasoning), reasoning)).toBe(think);
});

test("the slash menu lists each name once, those that begin with the query first", () => {
  const named = (...names: string[]) => names.map((name) => ({ name }));
  const entries = slashEntries(named("pack", "compact", ""), named("pack", "Pace", "unpack"), true);
  expect(matching(entries, "PAC").map(({ name, kind }) => `${kind} ${name}`)).toEqual([
    "command pack",
    "skill Pace",
    "action compact",
    "skill unpack",
  ]);
});

test("a video gives a frame a second, eight at most", () => {
  expect(frameTimes(3)).toEqual([0.5, 1.5, 2.5]);
  expect([0.2, 20, 0, Number.POSITIVE_INFINITY].map((seconds) => frameTimes(seconds).length)).toEqual([1, 8, 0, 0]);
});

test("what the model can't read is not attached", async () => {
  const files = ["image/png", "audio/wav", "text/plain"].map((type) => ({ filename: type, dataURL: `data:${type},` }));
  expect(await attachmentsOf(files, { vision: true, audio: false })).toMatchObject({
    attachments: [{ filename: "image/png", kind: "image" }],
    beyond: [{ filename: "audio/wav" }],
  });
});
