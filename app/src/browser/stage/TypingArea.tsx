// The field, out of sight, that has the focus for the page: only a real field gets an input method and a clipboard.
import { type ClipboardEvent, type KeyboardEvent, type RefObject, useEffect, useRef } from "react";
import type { KeyInput, Tab } from "@/api/task/browser";
import { isMac } from "@/lib/native";
import { backspace, isClipboardKey, keyInputOf, shortcutOf } from "../keys";
import { useBrowser, useBrowserEvents } from "../useBrowser";

const FOCUS_DELAY_MS = 50;

export function TypingArea({ ref, tab }: { ref: RefObject<HTMLTextAreaElement | null>; tab?: Tab }) {
  const { client, send } = useBrowser();
  const composing = useRef(false);
  const selections = useRef(new Map<string, string>());
  useBrowserEvents(client, (event) => event.type === "selection" && selections.current.set(event.tab, event.text));
  useIdleFocus(ref, tab && `${tab.id} ${tab.url}`);
  useCopyingNothing(ref);

  const sendKey = (key: KeyInput) => tab && send({ type: "key", tab: tab.id, key });
  const sendText = (text: string) => tab && text && send({ type: "text", tab: tab.id, text });

  function onKey(event: KeyboardEvent) {
    const down = event.type === "keydown";
    if (!tab || (down && shortcutOf(event.nativeEvent, isMac))) return;
    event.stopPropagation();
    const key = keyInputOf(event.nativeEvent, isMac);
    if (!key || (down && isClipboardKey(event.nativeEvent, isMac))) return;
    event.preventDefault();
    sendKey(key);
  }

  function takeText({ currentTarget }: { currentTarget: HTMLTextAreaElement }) {
    if (composing.current) return;
    sendText(currentTarget.value);
    currentTarget.value = "";
  }

  function onCopy(event: ClipboardEvent) {
    event.preventDefault();
    const selection = tab && selections.current.get(tab.id);
    if (!selection) return;
    event.clipboardData.setData("text/plain", selection);
    if (event.type === "cut") for (const key of backspace(isMac)) sendKey(key);
  }

  function onPaste(event: ClipboardEvent) {
    event.preventDefault();
    sendText(event.clipboardData.getData("text/plain"));
  }

  return (
    <textarea
      {...{ ref, onCopy, onPaste }}
      aria-label="Type into the page"
      autoComplete="off"
      autoCapitalize="off"
      spellCheck={false}
      onKeyDown={onKey}
      onKeyUp={onKey}
      onCut={onCopy}
      onInput={takeText}
      onCompositionStart={() => {
        composing.current = true;
      }}
      onCompositionEnd={(event) => {
        composing.current = false;
        takeText(event);
      }}
      className="sr-only"
    />
  );
}

/** At each new place, unless the focus is in use. */
function useIdleFocus(area: RefObject<HTMLElement | null>, place?: string) {
  useEffect(() => {
    if (!place) return;
    const focus = () => document.activeElement === document.body && area.current?.focus({ preventScroll: true });
    const timer = setTimeout(focus, FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [area, place]);
}

/** WebKit offers no copying from a field without a selection, unless these are cancelled. */
function useCopyingNothing(area: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const stop = new AbortController();
    for (const type of ["beforecopy", "beforecut"])
      area.current?.addEventListener(type, (event) => event.preventDefault(), { signal: stop.signal });
    return () => stop.abort();
  }, [area]);
}
