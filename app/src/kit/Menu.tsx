import { ArrowUpRight, Check, type LucideIcon } from "lucide-react";
import { createContext, type KeyboardEvent, type MouseEvent, type ReactNode, use, useId } from "react";
import { Button } from "./Button";
import { type Anchor, Floating, type OpenerProps, useOpener } from "./Popover";
import type { Placing } from "./place";
import { cx } from "./tone";

const CloseMenu = createContext(() => {});

interface MenuBoxProps extends Placing {
  label: string;
  width?: number;
  /** Drawn only while the menu is open: a child's state begins anew each time. */
  children: ReactNode;
}

/** <Menu label="…" button={(props) => <IconButton {...props} … />}> with MenuItems in it. */
export function Menu({ button, ...props }: MenuBoxProps & { button(props: OpenerProps): ReactNode }) {
  const { anchor, opener, close } = useOpener("menu");
  return (
    <>
      {button(opener)}
      {anchor && <MenuAt {...props} anchor={anchor} onClose={close} />}
    </>
  );
}

/** An open menu, for example at the point of a right click. Keep the anchor in state: it must not change. */
export function MenuAt({ label, children, ...props }: MenuBoxProps & { anchor: Anchor; onClose(): void }) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const items = [...event.currentTarget.querySelectorAll<HTMLElement>("[role^=menuitem]:not(:disabled)")];
    const at = items.indexOf(document.activeElement as HTMLElement);
    const next = (at + 1) % items.length;
    const previous = Math.max(at, 0) - 1;
    const to = { ArrowDown: next, ArrowRight: next, ArrowUp: previous, ArrowLeft: previous, Home: 0, End: -1 }[
      event.key
    ];
    if (to !== undefined) items.at(to)?.focus();
    else if (event.key === "Tab") props.onClose();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <Floating {...props} role="menu" aria-label={label} onKeyDown={onKeyDown} className="p-1">
      <CloseMenu value={props.onClose}>{children}</CloseMenu>
    </Floating>
  );
}

interface MenuItemProps {
  icon?: LucideIcon;
  /** At the right: keys, a count. */
  aside?: ReactNode;
  /** A second line. */
  hint?: ReactNode;
  tone?: "danger";
  /** Makes it one of a choice. */
  checked?: boolean;
  disabled?: boolean;
  /** Keeps the menu open: for an item that swaps its content. */
  stays?: boolean;
  /** Opens in the person's browser. */
  href?: string;
  title?: string;
  onClick?(): void;
  children: ReactNode;
}

export function MenuItem({ icon: Icon, aside, hint, tone, checked, disabled, stays, href, ...props }: MenuItemProps) {
  const close = use(CloseMenu);
  const Tag = href ? "a" : "button";
  return (
    <Tag
      {...(href ? { href, target: "_blank", rel: "noopener noreferrer" } : { type: "button", disabled })}
      {...(checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked })}
      tabIndex={-1}
      title={props.title}
      data-autofocus={checked || undefined}
      onMouseMove={(event: MouseEvent<HTMLElement>) => event.currentTarget.focus()}
      onClick={() => {
        if (!stays) close();
        props.onClick?.();
      }}
      className={cx(
        "row h-auto min-h-8 py-1.5 focus:bg-hover disabled:bg-transparent disabled:opacity-45",
        tone === "danger" ? "text-danger" : "text-ink",
      )}
    >
      {Icon && <Icon className={cx("mt-0.5 self-start", !tone && "text-soft")} />}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{props.children}</span>
        {hint && <span className="block text-xs text-faint">{hint}</span>}
      </span>
      {aside}
      {href && <ArrowUpRight className="size-3.5 text-faint" />}
      {checked && <Check className="text-accent" />}
    </Tag>
  );
}

export const MenuSeparator = () => <hr className="-mx-1 my-1" />;

/** A heading, or a few words that are no item. */
export function MenuNote({ children }: { children: ReactNode }) {
  return <div className="px-2.5 py-1.5 text-xs text-faint">{children}</div>;
}

interface MenuQuestionProps {
  confirm: string;
  cancel?: string;
  onConfirm(): void;
  children: ReactNode;
}

/** In place of the items, before something is destroyed. Both answers close the menu. */
export function MenuQuestion({ confirm, cancel = "Keep", onConfirm, children }: MenuQuestionProps) {
  const close = use(CloseMenu);
  const id = useId();
  const item = { role: "menuitem", size: "small", "aria-describedby": id } as const;
  return (
    <div className="p-2">
      <p id={id} className="wrap-anywhere">
        {children}
      </p>
      <div className="mt-3 flex justify-end gap-2">
        <Button {...item} onClick={close}>
          {cancel}
        </Button>
        <Button
          {...item}
          kind="danger"
          onClick={() => {
            close();
            onConfirm();
          }}
        >
          {confirm}
        </Button>
      </div>
    </div>
  );
}
