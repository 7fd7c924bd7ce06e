import { expect, test } from "vitest";
import type { CatalogEntry } from "@/api/connections";
import { entryHolds, entryPasses, TOPICS } from "./catalogue";
import { applyStates, endFullCheck, markChanged, noStates, type States, startCheck } from "./states";
import { argumentsIn, testLine } from "./wording";

const connected = (...names: string[]) => names.map((name) => ({ name, status: "connected" }));
const told = ({ byName }: States) => [...byName.values()].map(({ name, status }) => `${name} ${status}`).sort();

test("a late answer does not undo switching off or removing", () => {
  let states = startCheck(applyStates(noStates, connected("a", "b", "gone"), 0), true);
  const check = states.counter;
  states = markChanged(markChanged(states, "a", { name: "a", status: "off" }), "b");
  expect(told(endFullCheck(states, connected("a", "b", "c"), check))).toEqual(["a off", "c connected"]);
});

test("of two checks of all servers, only the newer counts", () => {
  const older = startCheck(noStates, true);
  const both = startCheck(older, true);
  expect(endFullCheck(both, connected("a"), older.counter)).toBe(both);
  expect(endFullCheck(both, undefined, both.counter).fullCheck).toBe(0);
});

test("a topic keeps what has one of its longer words; a search is one piece", () => {
  const entry = (description: string) => ({ id: "x", name: "X", category: "", description }) as CatalogEntry;
  const development = TOPICS.find(({ label }) => label === "Development");
  expect(entryPasses(entry("Deploys sites"), "", development)).toBe(true);
  expect(entryPasses(entry("Social posts"), "", development)).toBe(false);
  expect(entryHolds(entry("Deploys sites"), " x DEPLOYS ")).toBe(true);
  expect(entryHolds(entry("Deploys sites"), "sites deploys")).toBe(false);
});

test.each([
  [{ ok: true, tools: [..."abcdefg"] }, "working — 7 tools: a, b, c, d, e, f…"],
  [{ unauthorized: true, error: "401" }, "sign-in required"],
  [{ error: "" }, "failed: unknown"],
  [{ unsent: true, error: "the check could not be run" }, "failed"],
])("the line of test %#", (result, line) => expect(testLine({ ok: false, tools: [], ms: 1, ...result })).toBe(line));

test.each([
  [" -y  @acme/server ", ["-y", "@acme/server"]],
  [`"/home/ada/My Documents" '/b c' --in="d e" ""`, ["/home/ada/My Documents", "/b c", "--in=d e", ""]],
  ["/home/ada/My\\ Documents \\d+", ["/home/ada/My Documents", "\\d+"]],
  [`it's {"a":1} '{"a": 1}'`, ["it's", '{"a":1}', '{"a": 1}']],
])("the arguments in %s", (text, words) => expect(argumentsIn(text)).toEqual(words));
