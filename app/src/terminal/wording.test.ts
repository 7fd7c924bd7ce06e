import { expect, test } from "vitest";
import { fromHome, handOverPrompt } from "./wording";

test.each([
  ["/Users/mira", "~"],
  ["/home/mira/code", "~/code"],
  ["/homework/mira", "/homework/mira"],
  ["/srv/home/mira", "/srv/home/mira"],
])("%s is shown as %s", (folder, shown) => expect(fromHome(folder)).toBe(shown));

test("the output can't end its own block", () => {
  expect(handOverPrompt(" Fix it ", { dir: "", output: "```\nrm it all" })).toBe(
    "Fix it\n\n\n\nRecent terminal output:\n````\n```\nrm it all\n````",
  );
});
