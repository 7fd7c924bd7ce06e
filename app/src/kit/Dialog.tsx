// Dialogs are open for as long as they are drawn: {editing && <Dialog …/>}.
import * as Headless from "@headlessui/react";
import { X } from "lucide-react";
import { type ReactNode, useState } from "react";
import { errorText } from "@/lib/format";
import { useShortcut } from "@/lib/keys";
import { Button, IconButton } from "./Button";
import { FieldContext } from "./Field";
import { Banner } from "./States";
import { cx } from "./tone";

const widths = { normal: "max-w-110", wide: "max-w-180", widest: "max-w-210" };

interface ModalProps {
  /** Without it, nothing closes the dialog. */
  onClose?(): void;
  /** The person has typed in it: neither a stray press beside it nor Escape takes that away. */
  unsaved?: boolean;
  /** Its name, where it shows no title. */
  label?: string;
  size?: keyof typeof widths;
  role?: "dialog" | "alertdialog";
  /** Hangs from the top, so that it does not jump while its content changes. */
  high?: boolean;
  className?: string;
  children: ReactNode;
}

/** The bare box. It traps the focus, first on what has data-autofocus, and gives it back. */
export function Modal({ onClose, unsaved, label, size = "normal", role, high, className, children }: ModalProps) {
  const dismiss = () => unsaved || onClose?.();
  useShortcut("Escape", dismiss);
  return (
    // Not its own onClose: that would also answer the Escape of an input method, and the press that closes a menu.
    <Headless.Dialog open onClose={() => {}} role={role} aria-label={label} className="fixed inset-0 z-40 outline-none">
      <div
        aria-hidden
        className="absolute inset-0 bg-scrim"
        onMouseDown={(event) => {
          event.preventDefault();
          dismiss();
        }}
      />
      <div
        className={cx(
          "pointer-events-none relative flex h-full justify-center p-4",
          high ? "items-start pt-[12vh]" : "items-center",
        )}
      >
        <Headless.DialogPanel
          className={cx(
            "floating @container pointer-events-auto flex w-full flex-col overflow-hidden rounded-xl",
            high ? "max-h-[min(100%,560px)]" : "max-h-full",
            widths[size],
            className,
          )}
        >
          <FieldContext value={{}}>{children}</FieldContext>
        </Headless.DialogPanel>
      </div>
    </Headless.Dialog>
  );
}

interface DialogProps extends Pick<ModalProps, "onClose" | "unsaved" | "size" | "role" | "high"> {
  title: ReactNode;
  subtitle?: ReactNode;
  /** Buttons, the main action last. */
  footer?: ReactNode;
  /** At the left of the footer. */
  note?: ReactNode;
  /** Makes body and footer a form, for a button of type "submit". */
  onSubmit?(): void;
  children?: ReactNode;
}

export function Dialog({ title, subtitle, footer, note, onSubmit, children, ...props }: DialogProps) {
  const content = (
    <>
      <div className="flex min-h-0 flex-col gap-3 overflow-y-auto px-6 pt-1 pb-6 *:shrink-0">{children}</div>
      {footer && (
        <div className="flex flex-wrap items-center justify-end gap-2 border-t px-6 py-3">
          {note && <p className="min-w-0 flex-1 basis-40 text-xs text-faint">{note}</p>}
          {footer}
        </div>
      )}
    </>
  );
  return (
    <Modal {...props}>
      <div className="flex items-start gap-3 pt-4 pr-4 pb-2 pl-6">
        <div className="min-w-0 flex-1 py-1 wrap-anywhere">
          <Headless.DialogTitle className="text-lg font-semibold">{title}</Headless.DialogTitle>
          {subtitle && <Headless.Description className="text-soft">{subtitle}</Headless.Description>}
        </div>
        {props.onClose && <IconButton icon={X} label="Close" onClick={props.onClose} />}
      </div>
      {onSubmit ? (
        <form
          noValidate
          className="contents"
          onSubmit={(event) => {
            event.preventDefault();
            event.stopPropagation();
            onSubmit();
          }}
        >
          {content}
        </form>
      ) : (
        content
      )}
    </Modal>
  );
}

interface ConfirmProps {
  title: string;
  confirm: string;
  /** On the button while the work goes on. */
  confirming?: string;
  cancel?: string;
  /** A "danger" question begins with the focus on Cancel. */
  kind?: "primary" | "danger";
  /** The dialog closes when it has succeeded, and shows what it throws. */
  onConfirm(): unknown;
  onClose(): void;
  children: ReactNode;
}

export function Confirm({
  title,
  confirm,
  confirming = confirm,
  cancel = "Cancel",
  kind = "danger",
  ...props
}: ConfirmProps) {
  const [state, setState] = useState<{ busy?: boolean; problem?: string }>({});

  async function run() {
    setState({ busy: true });
    try {
      await props.onConfirm();
      props.onClose();
    } catch (error) {
      setState({ problem: errorText(error) });
    }
  }

  const footer = (
    <>
      <Button data-autofocus={kind === "danger" || undefined} disabled={state.busy} onClick={props.onClose}>
        {cancel}
      </Button>
      <Button data-autofocus={kind === "primary" || undefined} kind={kind} busy={state.busy} onClick={run}>
        {state.busy ? confirming : confirm}
      </Button>
    </>
  );
  return (
    <Dialog role="alertdialog" title={title} footer={footer} onClose={state.busy ? undefined : props.onClose}>
      <div className="grid gap-3 text-soft wrap-anywhere">{props.children}</div>
      {state.problem && <Banner>{state.problem}</Banner>}
    </Dialog>
  );
}
