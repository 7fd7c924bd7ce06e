import { expect, test } from "vitest";
import { opensInTask } from "./links";

test.each([
  ["https://example.org/logins-explained", true],
  ["https://oauth.example.org", true],
  ["https://example.org/a/login?next=1", false],
  ["https://eu.auth.example.org", false],
  ["https://accounts.google.com/x", false],
  ["http://[::1]:3000", false],
  ["http://page.example/agent", false],
  ["mailto:a@example.org", false],
])("%s", (address, inTask) => {
  expect(opensInTask(address, "http://page.example")).toBe(inTask);
});
