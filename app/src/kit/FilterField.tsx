import { X } from "lucide-react";
import { type KeyboardEvent, type RefObject, useRef } from "react";
import { isComposing, useShortcut } from "@/lib/keys";
import { Button, Kbd } from "./Button";
import { SearchField } from "./Field";

interface FilterFieldProps {
  label: string;
  value: string;
  onChange(text: string): void;
  /** Mod+k leads here, and not to the finder: for the search of a whole page. */
  shortcut?: boolean;
  ref?: RefObject<HTMLInputElement | null>;
  className?: string;
}

/** The search over a list, with the ways to clear it. */
export function FilterField({ shortcut = false, ref, ...props }: FilterFieldProps) {
  const own = useRef<HTMLInputElement>(null);
  const field = ref ?? own;

  function enter() {
    field.current?.focus();
    field.current?.select();
  }
  useShortcut("Mod+k", enter, shortcut);

  function clear() {
    props.onChange("");
    enter();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape" || !props.value || isComposing(event)) return;
    event.preventDefault();
    clear();
  }

  const aside = props.value ? (
    <Button kind="quiet" size="small" icon={X} aria-label="Clear search" onClick={clear}>
      Clear
    </Button>
  ) : (
    shortcut && <Kbd keys="Mod+k" className="pointer-events-none pr-2" />
  );
  return <SearchField {...props} ref={field} aside={aside} onKeyDown={onKeyDown} />;
}
