// Shortcuts. Of two with the same keys the innermost wins: the one that was drawn, or switched on, last.
import { useEffect, useEffectEvent, useMemo } from "react";
import { isMac } from "./native";

type Pressed = Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey"> & { code?: string };

/** While an input method composes, Enter and Escape are its own. */
export function isComposing(event: KeyboardEvent | { nativeEvent: KeyboardEvent }): boolean {
  const { isComposing, keyCode } = "nativeEvent" in event ? event.nativeEvent : event;
  return isComposing || keyCode === 229;
}

/** For the onKeyDown of a field. The key goes no further: the focus may have moved to another field by then. */
export const onEnter = (action: () => void) => (event: { nativeEvent: KeyboardEvent; preventDefault(): void }) => {
  if (event.nativeEvent.key !== "Enter" || isComposing(event)) return;
  event.preventDefault();
  action();
};

/** The key in lower case; on a keyboard without Latin letters the one that stands there on others. */
export const latinKey = ({ key, code = "" }: { key: string; code?: string }) =>
  ((/^[^ -~]$/u.test(key) && /^Key(.)$/.exec(code)?.[1]) || key).toLowerCase();

/** Keys are written "Escape", "Mod+k", "Mod+Shift+Enter". Mod is Command or Control. */
export function matches(keys: string, event: Pressed): boolean {
  const parts = keys.split("+");
  return (
    latinKey(event) === parts.at(-1)?.toLowerCase() &&
    (event.metaKey || event.ctrlKey) === parts.includes("Mod") &&
    event.altKey === parts.includes("Alt") &&
    event.shiftKey === parts.includes("Shift")
  );
}

const macSigns: Record<string, string> = { Mod: "⌘", Alt: "⌥", Shift: "⇧", Enter: "↵", Escape: "Esc" };
const otherSigns: Record<string, string> = { Mod: "Ctrl", Escape: "Esc" };

/** "Mod+k" as the person reads it: ⌘K, or Ctrl+K. */
export function keyHint(keys: string): string {
  const signs = isMac ? macSigns : otherSigns;
  const parts = keys.split("+").map((part) => signs[part] ?? (part.length === 1 ? part.toUpperCase() : part));
  return parts.join(isMac ? "" : "+");
}

interface Shortcut {
  keys: string;
  rank: number;
  run(event: KeyboardEvent): void;
}

const shortcuts = new Set<Shortcut>();
let lastRank = 0;

function dispatch(event: KeyboardEvent) {
  if (event.defaultPrevented || isComposing(event)) return;
  const [innermost] = [...shortcuts].filter(({ keys }) => matches(keys, event)).sort((a, b) => b.rank - a.rank);
  if (!innermost) return;
  event.preventDefault();
  innermost.run(event);
}

/** A field that handles the key itself keeps it from all shortcuts with preventDefault. */
export function useShortcut(keys: string, action: (event: KeyboardEvent) => void, enabled = true) {
  const run = useEffectEvent(action);
  // Taken while drawing, where parents come before their children; effects run the other way round.
  const rank = useMemo(() => (enabled ? ++lastRank : 0), [enabled]);

  useEffect(() => {
    if (!rank) return;
    const shortcut = { keys, rank, run };
    shortcuts.add(shortcut);
    document.addEventListener("keydown", dispatch);
    return () => void shortcuts.delete(shortcut);
  }, [keys, rank]);
}
