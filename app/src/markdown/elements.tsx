// The small elements of a message that are not plain tags.
import { ImageIcon, Square, SquareCheck } from "lucide-react";
import { type ComponentProps, createContext, type MouseEvent, type ReactNode, use, useState } from "react";
import { addressOf } from "@/api/task/files";
import { Button, cx } from "@/kit";
import { createStore, useStore } from "@/lib/store";
import { decoded, isSafeLink, namedFile, pictureKind } from "./files";

export interface FileLinks {
  /** The folder in which pictures are looked for. */
  workspace?: string;
  /** The newest last. */
  producedFiles?: readonly string[];
  /** With it, the name of a file is a button. */
  onOpenFile?(path: string): void;
  /** The names of other files are mere words. */
  onlyProduced?: boolean;
}

export const FilesContext = createContext<FileLinks>({});
const InLink = createContext(false);

function useFileButton(name: unknown) {
  const { onOpenFile, producedFiles = [], onlyProduced } = use(FilesContext);
  const inLink = use(InLink);
  const path = onOpenFile && !inLink && typeof name === "string" && namedFile(name, producedFiles);
  if (!path || (onlyProduced && !producedFiles.includes(path))) return undefined;
  return (children: ReactNode) => (
    <button
      type="button"
      title={`Open ${path}`}
      onClick={() => onOpenFile(path)}
      className="max-w-full cursor-pointer rounded-sm text-left text-accent underline decoration-accent/40 underline-offset-2 select-text hover:decoration-accent [&_code]:text-accent!"
    >
      <InLink value>{children}</InLink>
    </button>
  );
}

export function Code({ children }: ComponentProps<"code">) {
  const code = <code>{children}</code>;
  return useFileButton(children)?.(code) ?? code;
}

// Every message numbers its footnotes from 1, so the target is looked for in this one.
function goToFootnote(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault();
  const id = CSS.escape(event.currentTarget.hash.slice(1));
  event.currentTarget.closest(".prose")?.querySelector(`[id="${id}"]`)?.scrollIntoView({ block: "nearest" });
}

export function Link({ href = "", id, title, children, ...props }: ComponentProps<"a">) {
  const fileButton = useFileButton(decoded(href));
  if (fileButton) return fileButton(children);
  const inPlace = href.startsWith("#");
  if (!inPlace && !isSafeLink(href)) return children;
  const way = inPlace
    ? { onClick: goToFootnote }
    : { target: "_blank", rel: "noopener noreferrer", title: title ?? href };
  return (
    <a href={href} id={id} aria-label={props["aria-label"]} {...way}>
      <InLink value>{children}</InLink>
    </a>
  );
}

// Not a picture's own state: a message is drawn anew when it ends, and when its first formula comes.
const askedFor = createStore<readonly string[]>([]);

export function Picture({ src = "", alt = "" }: ComponentProps<"img">) {
  const { workspace } = use(FilesContext);
  const allowed = useStore(askedFor, (addresses) => addresses.includes(src));
  const [broken, setBroken] = useState<string>();
  const kind = pictureKind(src);
  const address = kind === "local" ? workspace && addressOf({ workspace, path: decoded(src), dirs: [] }) : kind && src;
  if (!address || broken === address) return alt;

  // Its address alone can carry what the model has read to whoever it names.
  if (kind === "remote" && !allowed) {
    const allow = (event: MouseEvent) => {
      event.preventDefault(); // the picture may stand in a link
      askedFor.update((addresses) => [...addresses, src]);
    };
    return (
      <span className="my-0.5 inline-flex max-w-full items-center gap-2 rounded-md border bg-well py-1 pr-1 pl-2.5 text-sm text-soft">
        <ImageIcon />
        <span className="truncate">{alt || "Image"}</span>
        <Button size="small" title={src} onClick={allow}>
          Show image
        </Button>
      </span>
    );
  }
  return (
    <img
      src={address}
      alt={alt}
      // One that was asked for comes at once: the transcript may move on before it is in sight.
      loading={allowed ? "eager" : "lazy"}
      referrerPolicy="no-referrer"
      onError={() => setBroken(address)}
      className="my-1 inline-block max-w-full rounded-md"
    />
  );
}

export function Table({ children }: ComponentProps<"table">) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
    <div tabIndex={0} className="my-3 overflow-x-auto rounded-sm">
      <table className="my-0! text-sm tabular-nums">{children}</table>
    </div>
  );
}

export function Tick({ checked }: ComponentProps<"input">) {
  const Box = checked ? SquareCheck : Square;
  const look = cx("me-1 -ms-6 inline align-[-2px]", checked ? "text-accent" : "text-edge");
  return <Box role="img" aria-label={checked ? "Done:" : "To do:"} className={look} />;
}
