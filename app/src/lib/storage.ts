// The browser's storage, which may refuse any read or write. The keys stand in prefs.ts.
import type { Store } from "./store";

export interface Pref<T> extends Store<T> {
  remove(): void;
}

export interface Codec<T> {
  /** Gets null where nothing is stored, and undefined where the storage can't be read. */
  parse(text: string | null | undefined): T;
  /** Null removes the key. */
  write(value: T): string | null;
}

type Area = "localStorage" | "sessionStorage";
type Watcher = (key: string, text: string | null) => void;

const watchers = new Set<Watcher>();

/** Tells of each change that this page makes to the local storage. */
export function watchStorage(watcher: Watcher) {
  watchers.add(watcher);
  return () => void watchers.delete(watcher);
}

/** Stores without telling anyone: for values that come from the server's copy, before the page is drawn. */
export function restore(key: string, text: string) {
  write("localStorage", key, text);
}

function write(area: Area, key: string, text: string | null): boolean {
  try {
    if (text === null) window[area].removeItem(key);
    else window[area].setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function pref<T>(key: string, codec: Codec<T>, area: Area = "localStorage"): Pref<T> {
  const listeners = new Set<() => void>();
  // What the storage refused still holds until the window closes.
  let refused: string | null | undefined;
  let parsed: { text: string | null | undefined; value: T } | undefined;

  function read() {
    if (refused !== undefined) return refused;
    try {
      return window[area].getItem(key);
    } catch {
      return undefined;
    }
  }

  function get() {
    const text = read();
    if (!parsed || parsed.text !== text) parsed = { text, value: codec.parse(text) };
    return parsed.value;
  }

  function store(text: string | null) {
    if (text === read()) return;
    refused = write(area, key, text) ? undefined : text;
    if (area === "localStorage") for (const watcher of watchers) watcher(key, text);
    for (const listener of [...listeners]) listener();
  }

  return {
    get,
    set: (value) => store(codec.write(value)),
    update: (change) => store(codec.write(change(get()))),
    remove: () => store(null),
    subscribe(listener) {
      listeners.add(listener);
      window.addEventListener("storage", listener);
      return () => {
        listeners.delete(listener);
        window.removeEventListener("storage", listener);
      };
    },
  };
}
