import { expect, test } from "vitest";
import { actionLabel } from "./actions";

test.each([
  ["type", "typed 12 characters", "Typed 12 characters"],
  ["click", "x2 at 10,20", "Double-clicked"],
  ["click", "right at -10, 20", "Right-clicked"],
  ["click", "left at 10,20", "Clicked"],
  ["scroll", "0, -300", "Scrolled up"],
  ["scroll", "-5,5", "Scrolled down"],
  ["scroll", "-6,5", "Scrolled left"],
  ["scroll", "", "Scrolled"],
  ["move", "1,2", "Moved the pointer"],
  ["open_app-window", "", "Open app window"],
])("%s, %s", (action, detail, text) => expect(actionLabel({ action, detail })).toBe(text));
