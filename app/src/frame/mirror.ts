// The window's port changes from one start to the next, and the browser's storage with it: the server keeps a copy.
import { loadUiState, saveUiState } from "@/api/uiState";
import { restore, watchStorage } from "@/lib/storage";

type Changes = Record<string, string | null>;

const isMirrored = (key: string) => key === "theme" || /^kovowenlo\../.test(key);

export async function startMirror() {
  const values = await loadUiState().catch(() => ({})); // the page then starts with what it has
  for (const [key, value] of Object.entries(values)) {
    if (isMirrored(key) && typeof value === "string") restore(key, value);
  }
  watchStorage(mirrorTo(saveUiState));
}

/** Sends the changes of one task together. What could not be sent goes with the next change. */
export function mirrorTo(save: (changes: Changes) => Promise<unknown>) {
  const newest: Changes = {};
  const unsent = new Set<string>();
  let scheduled = false;

  function flush() {
    const keys = [...unsent];
    unsent.clear();
    scheduled = false;
    save(Object.fromEntries(keys.map((key) => [key, newest[key] ?? null]))).catch(() => {
      for (const key of keys) unsent.add(key);
    });
  }

  return (key: string, text: string | null) => {
    if (!isMirrored(key)) return;
    newest[key] = text;
    unsent.add(key);
    if (!scheduled) queueMicrotask(flush);
    scheduled = true;
  };
}
