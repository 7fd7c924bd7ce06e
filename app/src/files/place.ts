// Where the person is in a folder. Each folder's place is kept for as long as the page lives.
import { useEffect, useState } from "react";
import { folderOf } from "./paths";

export interface Place {
  dir: string;
  selected?: string;
}

const places = new Map<string, Place>();
const followed = new WeakSet<object>();

const atFile = (workspace: string, path: string): Place => ({ dir: folderOf(workspace, path), selected: path });

function remembered(workspace: string, shown: string[]): Place {
  const { dir, selected } = places.get(workspace) ?? { dir: "" };
  return { dir, selected: shown.find((path) => path === selected) };
}

/** A file that has left the list gives way to the one that stands where it stood. */
export function stillShown(selected: string | undefined, before: string[], now: string[]) {
  if (!selected || now.includes(selected) || !before.includes(selected)) return selected;
  return now[before.indexOf(selected)] ?? now[0];
}

/** `visit` rises when a file is asked for, also the same one again: it may have changed. */
export function usePlace(workspace: string, shown: string[], focus?: { path: string }) {
  const [place, setPlace] = useState(() =>
    focus && !followed.has(focus) ? atFile(workspace, focus.path) : remembered(workspace, shown),
  );
  const [seen, setSeen] = useState({ shown, focus, visit: 0 });

  if (focus && focus !== seen.focus) {
    setSeen({ shown, focus, visit: seen.visit + 1 });
    setPlace(atFile(workspace, focus.path));
  } else if (shown !== seen.shown) {
    setSeen({ ...seen, shown });
    setPlace({ ...place, selected: stillShown(place.selected, seen.shown, shown) });
  }

  useEffect(() => {
    places.set(workspace, place);
    if (focus) followed.add(focus);
  }, [workspace, place, focus]);

  return { place, setPlace, visit: seen.visit };
}
