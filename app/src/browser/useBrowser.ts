import { createContext, use, useEffect, useEffectEvent } from "react";
import type { BrowserClient, BrowserEvent } from "@/api/task/browser";

/** What all parts of one panel share. */
export interface Browser {
  client: BrowserClient;
  send: BrowserClient["send"];
  /** The task's, for suggestions. */
  folder: string;
  /** To an address, a search, a file or a folder. */
  go(input: string): void;
  openTab(): void;
  /** The keys go to the web page again. */
  focusPage(): void;
  /** On the message line. */
  tell(message: string): void;
}

export const BrowserContext = createContext<Browser | undefined>(undefined);

export function useBrowser(): Browser {
  const browser = use(BrowserContext);
  if (!browser) throw new Error("not inside the browser panel");
  return browser;
}

export function useBrowserEvents(client: BrowserClient, listener: (event: BrowserEvent) => void) {
  const onEvent = useEffectEvent(listener);
  useEffect(() => client.onEvent(onEvent), [client]);
}

/** As a ref. What the task brings up must not take the keys from a message or an address that is being written. */
export function focusUnlessWriting(element: HTMLElement | null) {
  const active = document.activeElement;
  const writing = active?.matches("input, textarea:not([data-browser] *)");
  if (!writing) element?.focus({ preventScroll: true });
}
