import { Check, ChevronDown } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, type ReactNode, use, useRef, useState } from "react";
import { hasEveryWord } from "@/lib/format";
import { Button, type ButtonProps } from "./Button";
import type { ChoiceProps } from "./Choice";
import { FieldContext, SearchField } from "./Field";
import { Floating, useOpener } from "./Popover";
import type { Placing } from "./place";
import { cx } from "./tone";
import { useListKeys } from "./useListKeys";

const TYPE_AHEAD_MS = 500;

/** The button of something that drops down. Its text gives way when there is no room. */
export function SelectButton({ className, children, ...props }: ButtonProps) {
  return (
    <Button {...props} className={cx("max-w-full min-w-0 justify-between", className)}>
      <span className="truncate">{children}</span>
      <ChevronDown className="-mr-0.5 size-3.5 text-faint" />
    </Button>
  );
}

/** A row of a list to choose from. */
export function OptionRow({ chosen, children, ...props }: ComponentProps<"div"> & { chosen: boolean }) {
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the list or its search field holds the focus
    <div
      role="option"
      {...props}
      aria-selected={chosen}
      className="row h-auto min-h-8 cursor-default py-1.5 text-ink aria-disabled:opacity-45"
    >
      <Check className={cx("mt-0.5 self-start text-accent", !chosen && "invisible")} />
      {children}
    </div>
  );
}

interface SelectProps<Value extends string>
  extends ChoiceProps<Value>,
    Placing,
    Pick<ButtonProps, "kind" | "size" | "icon"> {
  /** From this many options on there is a search field. */
  searchFrom?: number;
  width?: number;
  /** On the button, in place of the chosen label. */
  children?: ReactNode;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, options, value, onChange, searchFrom = 8, width = 256, above, align, children, ...button } = props;
  const { anchor, opener, open, close } = useOpener("listbox");
  const chosen = options.find((option) => option.value === value);
  const shown = chosen?.label ?? value;

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    open(event.currentTarget);
  }

  function pick(picked: Value) {
    close();
    onChange(picked);
  }

  return (
    <>
      <SelectButton
        {...use(FieldContext)}
        {...button}
        {...opener}
        aria-label={`${label}: ${shown}`}
        title={chosen?.hint}
        onKeyDown={onKeyDown}
      >
        {children ?? shown}
      </SelectButton>
      {anchor && (
        <Floating {...{ anchor, width, above, align }} onClose={close}>
          <Options
            {...{ label, options, value }}
            searchable={options.length >= searchFrom}
            onChange={pick}
            onLeave={close}
          />
        </Floating>
      )}
    </>
  );
}

function Options<Value extends string>(props: ChoiceProps<Value> & { searchable: boolean; onLeave(): void }) {
  const { label, options, value, searchable } = props;
  const [search, setSearch] = useState("");
  const typed = useRef({ text: "", at: 0 });
  const shown = options.filter((option) => hasEveryWord(`${option.label} ${option.hint ?? ""}`, search));
  const initial = options.findIndex((option) => option.value === value);
  const keys = useListKeys({ count: shown.length, initial, onPick: pick });

  function pick(index: number) {
    const option = shown[index];
    if (option && !option.disabled) props.onChange(option.value);
  }

  function typeAhead({ key, timeStamp }: KeyboardEvent) {
    const before = timeStamp - typed.current.at < TYPE_AHEAD_MS ? typed.current.text : "";
    typed.current = { text: before + key.toLowerCase(), at: timeStamp };
    const found = shown.findIndex((option) => option.label.toLowerCase().startsWith(typed.current.text));
    if (found >= 0) keys.setIndex(found);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Tab") props.onLeave();
    else if (searchable || event.key.length > 1) return keys.onKeyDown(event);
    else if (event.key === " ") pick(keys.index);
    else return typeAhead(event);
    event.preventDefault();
  }

  function onSearch(text: string) {
    setSearch(text);
    keys.setIndex(0);
  }

  return (
    <>
      {searchable && (
        <SearchField
          {...keys.field}
          onKeyDown={onKeyDown}
          kind="bare"
          label="Search…"
          value={search}
          onChange={onSearch}
          className="border-b"
        />
      )}
      <div
        {...keys.list}
        role="listbox"
        aria-label={label}
        aria-activedescendant={keys.field["aria-activedescendant"]}
        tabIndex={0}
        hidden={shown.length === 0}
        onKeyDown={onKeyDown}
        className="max-h-64 overflow-y-auto p-1 outline-none"
      >
        {shown.map((option, index) => (
          <OptionRow
            key={option.value}
            {...keys.row(index)}
            chosen={option.value === value}
            aria-disabled={option.disabled}
          >
            <span className="min-w-0 wrap-anywhere">
              {option.label}
              {option.hint && <span className="block text-xs text-faint">{option.hint}</span>}
            </span>
          </OptionRow>
        ))}
      </div>
      {shown.length === 0 && <p className="p-3 text-faint wrap-anywhere">Nothing matches “{search}”.</p>}
    </>
  );
}
