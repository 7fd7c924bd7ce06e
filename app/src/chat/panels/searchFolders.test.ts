import { expect, test } from "vitest";
import { foldersOfStep } from "./searchFolders";

test.each([
  [{ cwd: "site", path: "src/a.ts", to: "b.ts", paths: ["/c", "docs/d.md"] }, ["site", "src", "docs"]],
  [{ command: `cd "my app" && make; (cd -- 'out dir') || cd logs\ncd ..` }, ["my app", "out dir", "logs", ".."]],
  [{ command: "cd - ; cd $HOME; cd `pwd`; cd .; cd /; echo cd away; abcd x" }, []],
])("%j works in %j", (args, folders) => expect(foldersOfStep(args)).toEqual(folders));
