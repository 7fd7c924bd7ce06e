import { type KeyboardEvent, useEffect, useId, useState } from "react";
import { isComposing } from "@/lib/keys";

const PAGE_ROWS = 8;

interface ListKeysOptions {
  count: number;
  onPick(index: number): void;
  /** The row that is highlighted first; -1 for none. */
  initial?: number;
}

/**
 * A highlight that the arrows move while the focus stays in a field. Spread `field` on that field, `list` on the
 * list and `row(index)` on each row.
 */
export function useListKeys({ count, onPick, initial = 0 }: ListKeysOptions) {
  const id = useId();
  const [wanted, setIndex] = useState(initial);
  const index = Math.min(wanted, count - 1);
  const activeId = index >= 0 ? `${id}-${index}` : undefined;

  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: "nearest" });
  }, [activeId]);

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event) || count === 0) return;
    const typed = (event.target as HTMLInputElement).value;
    const to = {
      ArrowDown: index + 1,
      ArrowUp: index < 0 ? count - 1 : index - 1,
      PageDown: index + PAGE_ROWS,
      PageUp: index - PAGE_ROWS,
      Home: typed ? undefined : 0,
      End: typed ? undefined : count - 1,
    }[event.key];
    if (to !== undefined) setIndex(Math.max(0, Math.min(to, count - 1)));
    else if (event.key === "Enter" && index >= 0) onPick(index);
    else return;
    event.preventDefault();
  }

  return {
    index,
    setIndex,
    onKeyDown,
    field: {
      role: "combobox",
      "aria-expanded": count > 0,
      "aria-controls": id,
      "aria-activedescendant": activeId,
      onKeyDown,
    },
    list: { id, role: "listbox" },
    row: (at: number) => ({
      id: `${id}-${at}`,
      role: "option",
      "data-focus": at === index || undefined,
      onMouseMove: () => setIndex(at),
      onClick: () => onPick(at),
    }),
  };
}
