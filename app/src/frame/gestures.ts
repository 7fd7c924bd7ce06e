// The window is an application, not a browser: nothing walks its history, reloads it or opens a file in it.
import { latinKey } from "@/lib/keys";
import { native } from "@/lib/native";

const NO_TEXT = ["button", "checkbox", "radio", "submit", "reset", "file", "image", "range", "color", "hidden"];
const HISTORY_BUTTONS = [3, 4];

function navigates({ key, code, target, metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent) {
  if (key === "F5" || ((metaKey || ctrlKey) && shiftKey && latinKey({ key, code }) === "r")) return true;
  if (target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea, select")))
    return false;
  return key === "Backspace" || ((metaKey || ctrlKey || altKey) && (key === "ArrowLeft" || key === "ArrowRight"));
}

function takesText(element: Element) {
  if (element instanceof HTMLInputElement && NO_TEXT.includes(element.type)) return false;
  return element.matches(":read-write");
}

function keepsOwnMenu(target: EventTarget | null) {
  if (!(target instanceof Element)) return false;
  // The browser panel's hidden field: its right click belongs to the page that is shown there.
  if (target.ariaLabel === "Type into the page") return false;
  return takesText(target) || !!getSelection()?.toString() || !!target.closest(".allow-context-menu");
}

export function tameWindow() {
  const cancel = <Name extends keyof DocumentEventMap>(name: Name, when = (_: DocumentEventMap[Name]) => true) =>
    document.addEventListener(name, (event) => when(event) && event.preventDefault());

  cancel("keydown", navigates);
  cancel("mousedown", ({ button }) => HISTORY_BUTTONS.includes(button));
  cancel("dragover");
  cancel("drop");

  function onContextMenu(event: MouseEvent) {
    native.setContextMenuItems?.([]);
    if (!keepsOwnMenu(event.target)) event.preventDefault();
  }
  document.addEventListener("contextmenu", onContextMenu, true);
  window.addEventListener("resize", () => native.resize?.(innerWidth, innerHeight));
}
