// Fields for text.
import { Search } from "lucide-react";
import { type ComponentProps, createContext, type ReactNode, use, useId, useLayoutEffect, useRef } from "react";
import { cx } from "./tone";

/** What ties a control to the Field around it. */
export const FieldContext = createContext<{ id?: string; "aria-describedby"?: string; "aria-invalid"?: boolean }>({});

interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  /** "beside" puts the label into a column at the left, where there is room. */
  kind?: "above" | "beside";
  /** For several controls under one label; each then has a name of its own. */
  group?: boolean;
  className?: string;
  children: ReactNode;
}

export function Field({ label, hint, error, kind = "above", group, className, children }: FieldProps) {
  const id = useId();
  const Label = group ? "span" : "label";
  const tie = { id, "aria-describedby": hint || error ? `${id}-note` : undefined, "aria-invalid": !!error };
  const beside = kind === "beside";
  return (
    <div
      {...(group && { role: "group", "aria-labelledby": `${id}-label` })}
      className={cx("grid grid-cols-1 gap-y-1.5", beside && "@md:grid-cols-[7.5rem_minmax(0,1fr)]", className)}
    >
      <Label
        id={`${id}-label`}
        htmlFor={group ? undefined : id}
        className={cx("font-medium text-soft", beside && "@md:pt-1.5 @md:pr-3")}
      >
        {label}
      </Label>
      <div>
        <FieldContext value={group ? {} : tie}>{children}</FieldContext>
        <div id={`${id}-note`} className="text-xs *:mt-1.5">
          {hint && <p className="text-faint">{hint}</p>}
          {error && (
            <p role="alert" className="text-danger">
              {error}
            </p>
          )}
        </div>
      </div>
    </div>
  );
}

export function TextInput({ mono, className, ...props }: ComponentProps<"input"> & { mono?: boolean }) {
  const look = cx("field disabled:opacity-45", mono && "font-mono text-xs", className);
  return <input autoComplete="off" spellCheck={!mono} {...use(FieldContext)} {...props} className={look} />;
}

interface TextAreaProps extends ComponentProps<"textarea"> {
  mono?: boolean;
  /** Grows with its text, up to the max-h-… of the className. */
  grows?: boolean;
  /** "bare" has no frame: for a card that is the frame. */
  kind?: "field" | "bare";
}

export function TextArea({ mono, grows, kind = "field", className, ref, ...props }: TextAreaProps) {
  const own = useRef<HTMLTextAreaElement>(null);
  const fitted = useRef("");

  // By hand: WebKit has no field-sizing. It paints the whole window again whenever the height is written, which makes
  // typing lag, so the height is left alone where it can't have changed.
  useLayoutEffect(() => {
    const area = own.current;
    if (!grows || !area?.offsetParent) return;
    const before = fitted.current;
    fitted.current = area.value;
    const extended = before !== "" && area.value !== before && area.value.startsWith(before);
    if (!extended) area.style.removeProperty("height");
    if (area.scrollHeight > area.clientHeight)
      area.style.height = `${area.scrollHeight + area.offsetHeight - area.clientHeight}px`;
  });

  function keep(area: HTMLTextAreaElement | null) {
    own.current = area;
    if (typeof ref === "function") ref(area);
    else if (ref) ref.current = area;
  }

  const frame = kind === "field" ? "field disabled:opacity-45" : "w-full outline-none";
  const look = cx("block resize-none", frame, mono && "font-mono text-xs", className);
  return <textarea rows={3} spellCheck={!mono} {...use(FieldContext)} {...props} ref={keep} className={look} />;
}

interface SearchFieldProps extends Omit<ComponentProps<"input">, "onChange"> {
  /** Its name, and its placeholder unless another is given. */
  label: string;
  value: string;
  onChange(text: string): void;
  /** "bare" has no frame: at the head of a popover or dialog. */
  kind?: "field" | "bare";
  /** Inside the field, at its right. */
  aside?: ReactNode;
}

export function SearchField({ label, onChange, kind = "field", aside, className, ...props }: SearchFieldProps) {
  return (
    <div className={cx("relative min-w-0", className)}>
      <Search className="pointer-events-none absolute top-1/2 left-2.5 -translate-y-1/2 text-faint" />
      <input
        type="text"
        role="searchbox"
        autoComplete="off"
        spellCheck={false}
        aria-label={label}
        placeholder={label}
        {...props}
        onChange={(event) => onChange(event.target.value)}
        className={cx(kind === "field" ? "field pl-8.5" : "h-10 w-full pr-2.5 pl-9 outline-none", !!aside && "pr-18")}
      />
      {aside && <span className="absolute inset-y-0 right-0.5 flex items-center">{aside}</span>}
    </div>
  );
}
