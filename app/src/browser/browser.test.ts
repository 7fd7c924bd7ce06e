import { expect, test } from "vitest";
import { keyInputOf, type Pressed, shortcutOf } from "./keys";
import { fit, nearestOnPage, placePopup, toPage } from "./stage/geometry";
import { firstHighlight, listHeight, moved } from "./stage/options";
import { downloadSize, titleOf } from "./wording";

function pressed(keys: string, more: Partial<Pressed> = {}): Pressed {
  const key = keys.split("+").at(-1) ?? "";
  const [altKey, ctrlKey, metaKey, shiftKey] = ["Alt", "Control", "Meta", "Shift"].map((name) => keys.includes(name));
  const rest = { type: "keydown", key, code: key, keyCode: 0, location: 0, repeat: false, isComposing: false };
  return { altKey, ctrlKey, metaKey, shiftKey, ...rest, ...more } as Pressed;
}

test.each([
  ["é", false, { type: "keyDown", text: "é" }],
  ["Shift+Enter", false, { type: "keyDown", text: "\r", modifiers: 8 }],
  ["Control+a", false, { type: "rawKeyDown", text: "", modifiers: 2 }],
  ["Alt+Shift+ArrowLeft", true, { commands: ["moveWordLeftAndModifySelection"], modifiers: 9 }],
  ["Alt+Shift+ArrowLeft", false, { commands: undefined }],
])("%s, on a Mac: %s", (keys, mac, input) => expect(keyInputOf(pressed(keys), mac)).toMatchObject(input));

test.each([{ isComposing: true }, { keyCode: 229 }, { key: "Dead" }])("%j is the input method's", (more) => {
  expect(keyInputOf(pressed("a", more), false)).toBeUndefined();
});

test.each([
  [pressed("Meta+l"), true, "address"],
  [pressed("Control+l"), true, undefined],
  [pressed("Control+Alt+t"), false, undefined],
  [pressed("Control+["), false, "back"],
  [pressed("Control+Shift+}", { code: "BracketRight" }), false, "nextTab"],
  [pressed("Control+Shift+T"), false, undefined],
])("shortcut %#", (event, mac, shortcut) => expect(shortcutOf(event, mac)).toBe(shortcut));

test("a point of the panel is one of the page", () => {
  const [box, page] = [
    { w: 400, h: 400 },
    { w: 800, h: 400 },
  ];
  expect(fit(box, page)).toEqual({ x: 0, y: 100, w: 400, h: 200, scale: 0.5 });
  expect(toPage({ x: 100, y: 200 }, box, page)).toEqual({ x: 200, y: 200 });
  expect(toPage({ x: 100, y: 50 }, box, page)).toBeUndefined();
  expect(nearestOnPage({ x: 900, y: 50 }, box, page)).toEqual({ x: 800, y: 0 });
});

test.each([
  [
    { x: 10, y: 10, w: 100, h: 20 },
    { x: 10, y: 32, w: 180, h: 320 },
  ],
  [
    { x: 390, y: 200, w: 100, h: 20 },
    { x: 216, y: 222, w: 180, h: 176 },
  ],
  [
    { x: 0, y: 370, w: 900, h: 20 },
    { x: 4, y: 48, w: 392, h: 320 },
  ],
])("the list of %j", (element, place) => {
  const box = { w: 400, h: 400 };
  expect(placePopup(element, { w: 180, h: 320 }, box, box)).toEqual(place);
});

test("the highlight keeps to what can be chosen", () => {
  const options = [true, false, true, false].map((disabled) => ({ label: "", disabled, group: "Rooms" }));
  expect(listHeight(options)).toBe(5 * 28 + 8);
  expect([0, 3].map((selected) => firstHighlight({ options, selected }))).toEqual([1, 3]);
  expect([1, 9, -1].map((steps) => moved(options, 1, steps))).toEqual([3, 3, 1]);
});

test.each([
  ["Menu", "https://example.org/a", "Menu"],
  ["https://example.org/a", "https://example.org/a", "example.org"],
  ["", "file:///a.txt", "file:///a.txt"],
  ["about:blank", "about:blank", "New tab"],
])("the tab %s at %s", (title, url, shown) => expect(titleOf({ title, url })).toBe(shown));

test("sizes", () => {
  expect([0, 1536, 150 * 2 ** 20, 2 ** 30].map(downloadSize)).toEqual(["0 B", "2 KB", "150 MB", "1.0 GB"]);
});
