import { expect, test } from "vitest";
import type { Skill } from "@/api/skills";
import { grouped, matching, noFilters } from "./listing";
import { importText, isValidName, suggestedName, tokenText, usageText } from "./wording";

const now = Date.parse("2026-03-31T12:00:00Z");
const plain = { description: "", origin: "yours", enabled: true, editable: true, deletable: true };
const skill = (name: string, more: Partial<Skill> = {}): Skill => ({
  ...plain,
  name,
  tokens: 0,
  uses: 0,
  usesWeek: 0,
  ...more,
});
const names = (skills: Skill[]) => skills.map(({ name }) => name).join(" ");

test.each([
  ["Write the weekly digest of merged pull requests", "weekly-digest-merged"],
  ["Sums up Q3's figures, then mails!", "sums-figures-mails"],
  [`${"a".repeat(63)} more`, "a".repeat(63)],
  ["if it is", ""],
])("the name for %s", (description, name) => expect(suggestedName(description)).toBe(name));

test.each(["", "Digest", "a--b", "-a", "a_b", "a".repeat(65)])("“%s” is no name", (name) => {
  expect(isValidName(name)).toBe(false);
});

test("use and size in words", () => {
  const usage = (more: Partial<Skill>) => usageText(skill("a", more), now);
  expect(usage({ enabled: false, usesWeek: 2 })).toBe("off");
  expect(usage({ usesWeek: 1 })).toBe("1 use this week");
  expect(usage({ lastUsed: "2026-03-01T12:00:00Z" })).toBe("never used");
  expect(usage({ lastUsed: "2026-03-01T12:00:00Z", uses: 3 })).toBe("unused · 4 weeks");
  expect([-1, 999, 1250, 10_400].map(tokenText)).toEqual(["~0", "~999", "~1.3k", "~10k"]);
});

test("a name that fits the search comes before a description that does", () => {
  const skills = [
    skill("a", { description: "pdf forms" }),
    skill("pdf-10", { description: "forms" }),
    skill("pdf-9", { description: "forms", origin: "builtin" }),
    skill("pdf-forms", { enabled: false }),
    skill("z"),
  ];
  expect(names(matching(skills, { ...noFilters, search: " PDF forms" }))).toBe("pdf-forms pdf-9 pdf-10 a");
  expect(names(matching(skills, { ...noFilters, search: "built-in" }))).toBe("pdf-9");
  expect(names(matching(skills, { search: "pdf", state: "on", origin: "yours" }))).toBe("pdf-10 a");
});

test("six count as recently used, and groups are cut in their order", () => {
  const used = [1, 2, 3, 4, 5, 6, 7].map((day) => skill(`u${day}`, { lastUsed: `2026-03-0${day}T00:00:00Z` }));
  const all = [...used, skill("p", { origin: "project" }), skill("x"), skill("off", { enabled: false })];
  expect(grouped(all, 8).map(({ title, count, skills }) => `${title} ${count}: ${names(skills)}`)).toEqual([
    "Recently used 6: u7 u6 u5 u4 u3 u2",
    "This project 1: p",
    "Switched on 2: u1",
  ]);
});

test("what an import did", () => {
  const nothing = { source: "pi", sourceDir: "", imported: [], renamed: {}, existing: [], failures: [] };
  expect(importText(nothing)).toBe("Nothing to import from pi.");
  const failures = [{ name: "e", error: "too large" }];
  expect(
    importText({ ...nothing, imported: ["a", "b-pi"], renamed: { b: "b-pi" }, existing: ["c", "d"], failures }),
  ).toBe("imported a · imported b as b-pi · already identical: c, d · e failed: too large");
});
