import { type KeyboardEvent, type Ref, useEffect, useState } from "react";
import type { Destination } from "@/api/task/browser";
import { cx, TextInput, useListKeys } from "@/kit";
import { isComposing } from "@/lib/keys";
import { useBrowser, useBrowserEvents } from "./useBrowser";
import { KIND_LABELS } from "./wording";

const SUGGEST_DELAY_MS = 90;

interface AddressFieldProps {
  ref?: Ref<HTMLInputElement>;
  label: string;
  placeholder: string;
  /** Shown until the person types. */
  address?: string;
  large?: boolean;
  className?: string;
}

export function AddressField({ ref, label, placeholder, address = "", large, className }: AddressFieldProps) {
  const { go, focusPage } = useBrowser();
  const [typed, setTyped] = useState<string>();
  const [closed, setClosed] = useState(false);
  const items = useSuggestions(typed?.trim() ?? "", () => keys.setIndex(0));
  const listed = !closed && items.length > 1 ? items : [];
  const keys = useListKeys({ count: listed.length, onPick: (index) => leaveFor(listed[index]?.url) });

  function leaveFor(input?: string) {
    if (!input) return;
    setTyped(undefined);
    go(input);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (event.key === "Escape" && listed.length > 0) setClosed(true);
    else if (event.key === "Escape") focusPage();
    else if (event.key === "Enter" && listed.length === 0) leaveFor(items[0]?.url ?? (typed ?? address).trim());
    else return keys.onKeyDown(event);
    event.preventDefault();
  }

  return (
    <div className={cx("relative min-w-0", className)}>
      <TextInput
        {...keys.field}
        {...{ ref, placeholder, onKeyDown }}
        aria-label={label}
        spellCheck={false}
        value={typed ?? address}
        onFocus={({ target }) => target.select()}
        onBlur={() => setTyped(undefined)}
        onChange={({ target }) => {
          setTyped(target.value);
          setClosed(false);
        }}
        className={cx("truncate", large && "h-10 px-3.5")}
      />
      {listed.length > 0 && (
        <div
          {...keys.list}
          role="listbox"
          aria-label="Suggestions"
          data-floating
          onMouseDown={(event) => event.preventDefault()} // the field keeps the focus, and so its list
          className="floating absolute inset-x-0 top-full z-30 mt-1 min-w-64 p-1 text-left"
        >
          {listed.map((item, index) => (
            <div key={item.url} {...keys.row(index)} title={item.detail || item.url} className="row cursor-default">
              <span className="min-w-0 flex-1 truncate text-ink">{item.label}</span>
              <span className="shrink-0 text-xs text-faint">{KIND_LABELS[item.kind]}</span>
            </div>
          ))}
        </div>
      )}
    </div>
  );
}

/** Only those for exactly this text. */
function useSuggestions(input: string, onArrival: () => void): Destination[] {
  const { client, send, folder } = useBrowser();
  const [latest, setLatest] = useState<{ input: string; items: Destination[] }>();

  useEffect(() => {
    if (!input) return;
    const timer = setTimeout(() => send({ type: "suggest", input, folder }), SUGGEST_DELAY_MS);
    return () => clearTimeout(timer);
  }, [send, input, folder]);

  useBrowserEvents(client, (event) => {
    if (event.type !== "suggestions" || event.input !== input) return;
    setLatest(event);
    onArrival();
  });

  return latest?.input === input ? latest.items : [];
}
