// What the three sections of the sidebar are made of.
import { ChevronDown } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useRef } from "react";
import { cx, TextInput } from "@/kit";
import { isComposing } from "@/lib/keys";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { foldSection, type SectionName } from "./actions";
import { zoneLook } from "./drag";

const LONGEST_NAME = 60;

export const useFolded = (section: SectionName) => useStore(prefs.sidebarCollapsed, (folded) => !!folded[section]);

interface SidebarSectionProps extends ComponentProps<"section"> {
  name: SectionName;
  label: string;
  count?: number;
  action?: ReactNode;
}

export function SidebarSection({ name, label, count, action, children, ...props }: SidebarSectionProps) {
  const folded = useFolded(name);
  return (
    <section aria-label={label} {...props} className={zoneLook}>
      <div className="flex items-center justify-between pr-1">
        <h2>
          <button
            type="button"
            aria-expanded={!folded}
            onClick={() => foldSection(name, !folded)}
            className="flex h-7 items-center gap-1.5 rounded-md px-2.5 text-xs font-medium text-faint -outline-offset-2 select-none hover:text-ink"
          >
            {label} {!!count && <span className="font-normal tabular-nums">{count}</span>}
            <ChevronDown className={cx("size-3.5 transition", folded && "-rotate-90")} />
          </button>
        </h2>
        {action}
      </div>
      {!folded && children}
    </section>
  );
}

export const Hint = ({ children }: { children: ReactNode }) => (
  <p className="px-2.5 py-1.5 text-xs text-faint">{children}</p>
);

export const ShowMore = (props: ComponentProps<"button">) => (
  <button type="button" {...props} className="row h-7 text-xs text-faint" />
);

export const DropRow = (props: ComponentProps<"p">) => (
  <p
    {...props}
    className={cx(zoneLook, "grid h-8 place-items-center border border-dashed border-line-strong text-xs text-faint")}
  />
);

interface NameFieldProps {
  label: string;
  name?: string;
  /** With an empty name when the person gave up. */
  onDone(name: string): void;
}

export function NameField({ label, name, onDone }: NameFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const done = useRef(false);

  useEffect(() => {
    input.current?.focus();
    input.current?.select();
  }, []);

  // Once only: a field that is taken away also loses the focus.
  function finish(text: string) {
    if (!done.current) onDone(text.trim());
    done.current = true;
  }

  return (
    <TextInput
      ref={input}
      aria-label={label}
      placeholder={label}
      defaultValue={name}
      maxLength={LONGEST_NAME}
      onBlur={(event) => finish(event.target.value)}
      onKeyDown={(event) => {
        const text = event.currentTarget.value;
        if (isComposing(event) || !(event.key === "Escape" || (event.key === "Enter" && text.trim()))) return;
        event.preventDefault();
        finish(event.key === "Enter" ? text : "");
        event.currentTarget.closest("section")?.querySelector("button")?.focus();
      }}
    />
  );
}
