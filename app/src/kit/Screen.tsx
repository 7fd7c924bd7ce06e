import { type ReactNode, useId } from "react";
import { titleBar } from "@/lib/native";
import { cx } from "./tone";

interface ScreenProps {
  title: string;
  /** In place of the logo; null for none. */
  picture?: ReactNode;
  /** The sentence under the title. */
  lead?: ReactNode;
  /** At the right of the bar that drags the window. */
  bar?: ReactNode;
  role?: "alertdialog";
  size?: "wide";
  children?: ReactNode;
}

const logo = <img src="/mark.svg" alt="" className="size-14" />;

/** The whole window for one matter: a gate, a step of the first start. */
export function Screen({ title, picture = logo, lead, bar, role, size, children }: ScreenProps) {
  const id = useId();
  return (
    <main className="flex h-screen flex-col bg-desk">
      <div {...titleBar} className="flex h-strip shrink-0 items-center justify-end px-3 select-none">
        {bar}
      </div>
      <div className="flex min-h-0 flex-1 overflow-y-auto px-6 pb-strip">
        <div
          {...(role && { role, "aria-labelledby": id })}
          className={cx(
            "m-auto flex w-full animate-arrive flex-col items-center text-center",
            size ? "max-w-150" : "max-w-105",
          )}
        >
          {picture}
          <h1 id={id} className="text-2xl font-semibold not-first:mt-5">
            {title}
          </h1>
          {lead && <p className="mt-2 max-w-full text-base text-balance text-soft wrap-anywhere">{lead}</p>}
          <div className="mt-6 flex w-full flex-col gap-4">{children}</div>
        </div>
      </div>
    </main>
  );
}
