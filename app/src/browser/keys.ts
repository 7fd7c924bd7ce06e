// The person's keys: which are the panel's own, and how the others are told to the browser.
import type { KeyInput } from "@/api/task/browser";
import { latinKey } from "@/lib/keys";

type Modified = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;
export type Pressed = Modified &
  Pick<KeyboardEvent, "type" | "key" | "code" | "keyCode" | "location" | "repeat" | "isComposing">;

export type Shortcut = "address" | "newTab" | "closeTab" | "reload" | "back" | "forward" | "nextTab" | "previousTab";

const SHORTCUTS: Record<string, Shortcut> = {
  l: "address",
  t: "newTab",
  w: "closeTab",
  r: "reload",
  "[": "back",
  "]": "forward",
};
/** By the key's code: Shift changes its character. */
const SHIFTED_SHORTCUTS: Record<string, Shortcut> = { BracketLeft: "previousTab", BracketRight: "nextTab" };

/** On a Mac it is the system that turns keys into editing, and a browser without a window never asks it. */
const EDITING: Record<string, string[]> = {
  Backspace: ["deleteBackward"],
  Enter: ["insertNewline"],
  NumpadEnter: ["insertNewline"],
  Escape: ["cancelOperation"],
  ArrowUp: ["moveUp"],
  ArrowDown: ["moveDown"],
  ArrowLeft: ["moveLeft"],
  ArrowRight: ["moveRight"],
  Delete: ["deleteForward"],
  Home: ["scrollToBeginningOfDocument"],
  End: ["scrollToEndOfDocument"],
  PageUp: ["scrollPageUp"],
  PageDown: ["scrollPageDown"],

  "Shift+Backspace": ["deleteBackward"],
  "Shift+Enter": ["insertNewline"],
  "Shift+ArrowUp": ["moveUpAndModifySelection"],
  "Shift+ArrowDown": ["moveDownAndModifySelection"],
  "Shift+ArrowLeft": ["moveLeftAndModifySelection"],
  "Shift+ArrowRight": ["moveRightAndModifySelection"],
  "Shift+Delete": ["deleteForward"],
  "Shift+Home": ["moveToBeginningOfDocumentAndModifySelection"],
  "Shift+End": ["moveToEndOfDocumentAndModifySelection"],
  "Shift+PageUp": ["pageUpAndModifySelection"],
  "Shift+PageDown": ["pageDownAndModifySelection"],

  "Control+KeyA": ["moveToBeginningOfParagraph"],
  "Control+KeyE": ["moveToEndOfParagraph"],
  "Control+KeyB": ["moveBackward"],
  "Control+KeyF": ["moveForward"],
  "Control+KeyD": ["deleteForward"],
  "Control+KeyH": ["deleteBackward"],
  "Control+KeyK": ["deleteToEndOfParagraph"],
  "Control+KeyN": ["moveDown"],
  "Control+KeyP": ["moveUp"],

  "Alt+Backspace": ["deleteWordBackward"],
  "Alt+Delete": ["deleteWordForward"],
  "Alt+ArrowUp": ["moveBackward", "moveToBeginningOfParagraph"],
  "Alt+ArrowDown": ["moveForward", "moveToEndOfParagraph"],
  "Alt+ArrowLeft": ["moveWordLeft"],
  "Alt+ArrowRight": ["moveWordRight"],
  "Shift+Alt+Backspace": ["deleteWordBackward"],
  "Shift+Alt+ArrowLeft": ["moveWordLeftAndModifySelection"],
  "Shift+Alt+ArrowRight": ["moveWordRightAndModifySelection"],
  "Shift+Alt+ArrowUp": ["moveParagraphBackwardAndModifySelection"],
  "Shift+Alt+ArrowDown": ["moveParagraphForwardAndModifySelection"],

  "Meta+Backspace": ["deleteToBeginningOfLine"],
  "Meta+ArrowUp": ["moveToBeginningOfDocument"],
  "Meta+ArrowDown": ["moveToEndOfDocument"],
  "Meta+ArrowLeft": ["moveToLeftEndOfLine"],
  "Meta+ArrowRight": ["moveToRightEndOfLine"],
  "Shift+Meta+Backspace": ["deleteToBeginningOfLine"],
  "Shift+Meta+ArrowUp": ["moveToBeginningOfDocumentAndModifySelection"],
  "Shift+Meta+ArrowDown": ["moveToEndOfDocumentAndModifySelection"],
  "Shift+Meta+ArrowLeft": ["moveToLeftEndOfLineAndModifySelection"],
  "Shift+Meta+ArrowRight": ["moveToRightEndOfLineAndModifySelection"],
  "Meta+KeyA": ["selectAll"],
  "Meta+KeyZ": ["undo"],
  "Shift+Meta+KeyZ": ["redo"],
};

export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modified) =>
  (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);

const combinationOf = ({ shiftKey, ctrlKey, altKey, metaKey, code }: Pressed) =>
  [shiftKey && "Shift", ctrlKey && "Control", altKey && "Alt", metaKey && "Meta", code].filter(Boolean).join("+");

function textOf({ key, ctrlKey, metaKey }: Pressed): string {
  if (key === "Enter") return "\r";
  return !ctrlKey && !metaKey && [...key].length === 1 ? key : "";
}

/** Undefined while an input method composes: its finished text is sent instead. */
export function keyInputOf(event: Pressed, mac: boolean): KeyInput | undefined {
  const { key, code, keyCode, location, repeat } = event;
  if (event.isComposing || keyCode === 229 || key === "Dead" || key === "Process") return undefined;
  const input = { key, code, keyCode: keyCode || 0, modifiers: modifiersOf(event), location };
  if (event.type === "keyup") return { ...input, type: "keyUp" };
  const text = textOf(event);
  const commands = mac ? EDITING[combinationOf(event)] : undefined;
  return { ...input, type: text ? "keyDown" : "rawKeyDown", text, repeat, commands };
}

/** What deletes the selection after a cut. */
export function backspace(mac: boolean): KeyInput[] {
  const key = { key: "Backspace", code: "Backspace", keyCode: 8 };
  return [
    { ...key, type: "rawKeyDown", commands: mac ? EDITING.Backspace : undefined },
    { ...key, type: "keyUp" },
  ];
}

const hasMainModifier = ({ altKey, ctrlKey, metaKey }: Modified, mac: boolean) =>
  !altKey && (mac ? metaKey && !ctrlKey : ctrlKey && !metaKey);

export function shortcutOf(event: Pressed, mac: boolean): Shortcut | undefined {
  if (!hasMainModifier(event, mac)) return undefined;
  return event.shiftKey ? SHIFTED_SHORTCUTS[event.code] : SHORTCUTS[latinKey(event)];
}

export const isClipboardKey = (event: Pressed, mac: boolean) =>
  hasMainModifier(event, mac) && /^[cxv]$/.test(latinKey(event));
