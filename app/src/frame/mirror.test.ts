import { expect, test } from "vitest";
import { mirrorTo } from "./mirror";

const nextTask = () => new Promise((resolve) => setTimeout(resolve));

function mirror() {
  const batches: unknown[] = [];
  const refusals: (() => void)[] = [];
  const change = mirrorTo((changes) => {
    batches.push(changes);
    return new Promise((_, reject) => refusals.push(reject));
  });
  return { batches, refusals, change };
}

test("one task's changes go together, and only those of mirrored keys", async () => {
  const { batches, change } = mirror();
  for (const key of ["theme", "kovowenlo.a", "kovowenlo.", "palvo.stageWidth.v2"]) change(key, "1");
  change("kovowenlo.b", null);
  await nextTask();
  expect(batches).toEqual([{ theme: "1", "kovowenlo.a": "1", "kovowenlo.b": null }]);
});

test("a failed batch goes with the next change, and never brings an old value back", async () => {
  const { batches, refusals, change } = mirror();
  change("theme", "light");
  change("kovowenlo.a", "1");
  await nextTask();
  change("theme", "dark");
  await nextTask();
  refusals[0]?.();
  await nextTask();
  expect(batches).toHaveLength(2);

  change("kovowenlo.b", "2");
  await nextTask();
  expect(batches[2]).toEqual({ theme: "dark", "kovowenlo.a": "1", "kovowenlo.b": "2" });
});
