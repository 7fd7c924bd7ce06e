// The browser's own pickers are windows that no picture shows, so the panel draws them.
import { Check } from "lucide-react";
import { type FocusEvent, Fragment, type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import type { Picker, PickerAnswer } from "@/api/task/browser";
import { Button, cx, Field, TextInput } from "@/kit";
import { PICKER_LABELS } from "../wording";
import { placePopup, type Rect, type Size } from "./geometry";
import { firstHighlight, listHeight, moved, ROW_PX, startsGroup } from "./options";

const LIST_WIDTH_PX = 180;
const FORM: Size = { w: 240, h: 112 };
const TYPE_AHEAD_MS = 700;

interface PickerProps {
  picker: Picker;
  onAnswer(answer: PickerAnswer): void;
}

export function PagePicker({ box, page, ...props }: PickerProps & { box: Size; page: Size }) {
  const { picker } = props;
  if (picker.kind !== "select") return <ValueForm {...props} place={placePopup(picker, FORM, box, page)} />;
  const wanted = { w: LIST_WIDTH_PX, h: listHeight(picker.options) };
  return <OptionList {...props} place={placePopup(picker, wanted, box, page)} />;
}

const takeFocus = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

function OptionList({ picker, place, onAnswer }: PickerProps & { place: Rect }) {
  const { options, selected } = picker;
  const id = useId();
  const [index, setIndex] = useState(() => firstHighlight(picker));
  const typed = useRef({ text: "", at: -TYPE_AHEAD_MS });
  const activeId = index >= 0 ? `${id}-${index}` : undefined;
  const pick = (at: number) => options[at]?.disabled === false && onAnswer({ index: at });

  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: "nearest" });
  }, [activeId]);

  function typeAhead(text: string, at: number) {
    typed.current = { text, at };
    const found = options.findIndex(({ label, disabled }) => !disabled && label.toLowerCase().startsWith(text));
    if (found >= 0) setIndex(found);
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key, timeStamp } = event;
    const rows = Math.max(1, Math.floor(place.h / ROW_PX) - 1);
    const all = options.length;
    const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: rows, PageUp: -rows, End: all, Home: -all }[key];
    const prefix = timeStamp - typed.current.at < TYPE_AHEAD_MS ? typed.current.text : "";
    if (steps) setIndex(moved(options, index, steps));
    else if (key === "Escape" || key === "Tab") onAnswer({ cancel: true });
    else if (key === "Enter" || (key === " " && !prefix)) pick(index);
    else if (key.length === 1 && !event.ctrlKey && !event.metaKey) typeAhead(prefix + key.toLowerCase(), timeStamp);
    else return;
    event.preventDefault();
  }

  return (
    <div
      ref={takeFocus}
      role="listbox"
      aria-label="Choose an option"
      aria-activedescendant={activeId}
      tabIndex={0}
      onKeyDown={onKeyDown}
      onBlur={({ relatedTarget }: FocusEvent) => (relatedTarget || document.hasFocus()) && onAnswer({ cancel: true })}
      style={{ left: place.x, top: place.y, width: place.w, maxHeight: place.h }}
      className="floating absolute z-10 overflow-y-auto p-1 outline-none"
    >
      {options.map(({ label, disabled, group }, at) => (
        <Fragment key={at}>
          {startsGroup(options, at) && (
            <div aria-hidden className="truncate px-2.5 text-xs leading-7 text-faint">
              {group}
            </div>
          )}
          {/* biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the list has the keys */}
          <div
            id={`${id}-${at}`}
            role="option"
            aria-selected={at === selected}
            aria-disabled={disabled}
            data-focus={at === index || undefined}
            title={label}
            onMouseMove={() => !disabled && setIndex(at)}
            onClick={() => pick(at)}
            className="row h-7 cursor-default gap-2 text-ink aria-disabled:bg-transparent aria-disabled:opacity-45"
          >
            <Check className={cx("text-accent", at !== selected && "invisible")} />
            <span className="truncate">{label}</span>
          </div>
        </Fragment>
      ))}
    </div>
  );
}

function openSystemPicker(field: HTMLInputElement | null) {
  takeFocus(field);
  try {
    field?.showPicker();
  } catch {
    // Allowed only shortly after a click. The field's own button is still there.
  }
}

function ValueForm({ picker, place, onAnswer }: PickerProps & { place: Rect }) {
  const { kind, min, max, step } = picker;
  const [text, setText] = useState(picker.value);
  const label = PICKER_LABELS[kind] ?? "Choose a value";
  const cancel = () => onAnswer({ cancel: true });
  return (
    <form
      aria-label={label}
      onSubmit={(event) => {
        event.preventDefault();
        onAnswer({ text });
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.preventDefault();
        cancel();
      }}
      style={{ left: place.x, top: place.y, width: place.w }}
      className="floating absolute z-10 flex flex-col gap-2 p-2"
    >
      <Field label={label}>
        <TextInput
          {...{ min, max, step }}
          ref={openSystemPicker}
          type={kind}
          value={text}
          onChange={({ target }) => setText(target.value)}
          className="h-8"
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button size="small" onClick={cancel}>
          Cancel
        </Button>
        <Button size="small" kind="primary" type="submit">
          Set
        </Button>
      </div>
    </form>
  );
}
