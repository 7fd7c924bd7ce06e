// Controls that switch something, or choose one of a few.
import * as Headless from "@headlessui/react";
import { Check, type LucideIcon } from "lucide-react";
import { type ReactNode, useId } from "react";
import { cx } from "./tone";

export interface Option<Value extends string = string> {
  value: Value;
  label: string;
  hint?: string;
  icon?: LucideIcon;
  count?: number;
  disabled?: boolean;
}

export interface ChoiceProps<Value extends string> {
  /** The name of the whole, for those who can't see it. */
  label: string;
  options: readonly Option<Value>[];
  value: Value;
  onChange(value: Value): void;
  disabled?: boolean;
  className?: string;
}

interface ToggleProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  title?: string;
  className?: string;
}

export function Switch({ label, className, ...props }: ToggleProps & { label: string }) {
  return (
    <Headless.Switch
      {...props}
      aria-label={label}
      className={cx("group inline-flex h-6 shrink-0 items-center rounded-full disabled:opacity-45", className)}
    >
      <span className="flex h-4.5 w-8 items-center rounded-full border border-edge px-0.5 transition group-data-checked:border-accent group-data-checked:bg-accent">
        <span className="size-3 rounded-full bg-edge transition group-data-checked:translate-x-3.5 group-data-checked:bg-on-tone" />
      </span>
    </Headless.Switch>
  );
}

function Worded({ label, hint }: { label: ReactNode; hint?: ReactNode }) {
  return (
    <span className="min-w-0 wrap-anywhere">
      <span className="block font-medium">{label}</span>
      {hint && <span className="block text-xs text-faint">{hint}</span>}
    </span>
  );
}

export function Checkbox(props: ToggleProps & { label: ReactNode; hint?: ReactNode }) {
  return (
    <label title={props.title} className={cx("relative flex gap-2.5 py-0.5 has-disabled:opacity-45", props.className)}>
      <input
        type="checkbox"
        checked={props.checked}
        disabled={props.disabled}
        onChange={(event) => props.onChange(event.target.checked)}
        className="peer tick mt-0.5 rounded-sm checked:bg-accent"
      />
      <Check className="pointer-events-none invisible absolute top-1.5 left-0.5 size-3 stroke-3 text-on-tone peer-checked:visible" />
      <Worded label={props.label} hint={props.hint} />
    </label>
  );
}

export function RadioGroup<Value extends string>({ label, options, value, onChange, ...props }: ChoiceProps<Value>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={cx("grid gap-1.5", props.className)}>
      {options.map((option) => (
        <label key={option.value} className="flex gap-2.5 py-0.5 has-disabled:opacity-45">
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={props.disabled || option.disabled}
            onChange={() => onChange(option.value)}
            className="tick mt-0.5"
          />
          <Worded label={option.label} hint={option.hint} />
        </label>
      ))}
    </div>
  );
}

function SegmentFace({ option: { icon: Icon, label, count } }: { option: Option }) {
  return (
    <>
      {Icon && <Icon />}
      {label}
      {count !== undefined && <span className="text-xs font-normal text-faint tabular-nums">{count}</span>}
    </>
  );
}

const segment = "segment cursor-default whitespace-nowrap select-none data-disabled:opacity-45";

export function Segmented<Value extends string>({ label, options, className, ...props }: ChoiceProps<Value>) {
  return (
    <Headless.RadioGroup {...props} aria-label={label} className={cx("segments max-w-full flex-wrap", className)}>
      {options.map((option) => (
        <Headless.Radio
          key={option.value}
          value={option.value}
          title={option.hint}
          disabled={option.disabled}
          className={segment}
        >
          <SegmentFace option={option} />
        </Headless.Radio>
      ))}
    </Headless.RadioGroup>
  );
}

interface TogglesProps<Value extends string> extends Pick<ChoiceProps<Value>, "label" | "options" | "className"> {
  pressed: readonly Value[];
  onPress(value: Value): void;
}

/** Looks like Segmented, but any number may be pressed: filters, weekdays. */
export function Toggles<Value extends string>({ label, options, pressed, onPress, className }: TogglesProps<Value>) {
  return (
    <div role="group" aria-label={label} className={cx("segments max-w-full flex-wrap", className)}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          title={option.hint}
          disabled={option.disabled}
          aria-pressed={pressed.includes(option.value)}
          onClick={() => onPress(option.value)}
          className={cx(segment, "disabled:opacity-45")}
        >
          <SegmentFace option={option} />
        </button>
      ))}
    </div>
  );
}

interface TabsProps<Value extends string> extends Omit<ChoiceProps<Value>, "disabled"> {
  /** At the right of the tabs. */
  aside?: ReactNode;
  /** What the chosen tab shows. */
  children: ReactNode;
}

export function Tabs<Value extends string>({ label, options, value, onChange, aside, ...props }: TabsProps<Value>) {
  return (
    <Headless.TabGroup
      selectedIndex={options.findIndex((option) => option.value === value)}
      onChange={(index) => onChange(options[index]?.value ?? value)}
      className={cx("flex flex-col gap-4", props.className)}
    >
      <div className="flex flex-wrap items-center justify-between gap-2">
        <Headless.TabList aria-label={label} className="segments max-w-full flex-wrap">
          {options.map((option) => (
            <Headless.Tab key={option.value} disabled={option.disabled} title={option.hint} className={segment}>
              <SegmentFace option={option} />
            </Headless.Tab>
          ))}
        </Headless.TabList>
        {aside}
      </div>
      {options.map((option) => (
        <Headless.TabPanel key={option.value} className="flex min-h-0 flex-1 flex-col gap-4 rounded-md">
          {props.children}
        </Headless.TabPanel>
      ))}
    </Headless.TabGroup>
  );
}
