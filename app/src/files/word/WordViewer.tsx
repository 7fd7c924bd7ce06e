// A Word document, in a shadow root: its style sheet must not reach the page, nor ours the document.
import { useLayoutEffect, useState } from "react";
import { type FileRef, readDocument } from "@/api/task/files";
import { Loading } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { Archive } from "../archive";
import { useReading, useViewSize } from "../hooks";
import { ExactLayout, type LayoutProps, Note, NotShown, Scroller, Toolbar } from "../parts";
import { clamp } from "../zoom";
import { cleanElement, cleanTree, isForbidden, leadsOutside } from "./clean";

// The layout reader keeps the page's thread busy, for about a second per megabyte.
const MOST_XML_BYTES = 8 * 1024 ** 2;

const FRAME_STYLE = `
  .document { all: initial; display: block; padding: 12px; font-family: sans-serif; color: #000; color-scheme: light; }
  .document .docx-wrapper { padding: 0; gap: 16px; background: none; }
  .document .docx-wrapper > section.docx { margin: 0; box-shadow: 0 0 0 1px #0000001a; }
  .plain { padding: 24px; background: #fff; line-height: 1.5; overflow-wrap: anywhere; }
  .plain img { max-width: 100%; }
  .plain table { border-collapse: collapse; }
  .plain td { border: 1px solid #ccc; padding: 0 8px; }`;

const mendSelectors = (css: string) =>
  css
    // The library's variables, such as the theme's fonts, are set on a root that a shadow tree does not have.
    .replaceAll(":root", ":host")
    // It lets a paragraph's style win over a run's, so that a link would be as black as the text around it.
    .replace(/^span\.docx_/gm, ".docx $&");

async function layOut(bytes: ArrayBuffer): Promise<HTMLElement> {
  const { defaultOptions, renderAsync } = await import("docx-preview");
  const content = document.createElement("div");
  const styles = document.createElement("div");
  await renderAsync(bytes, content, styles, {
    breakPages: true,
    renderHeaders: true,
    renderFooters: true,
    renderFootnotes: true,
    renderEndnotes: true,
    renderAltChunks: false,
    renderComments: false,
    renderChanges: false,
    experimental: false,
    useBase64URL: true,
    h(wanted) {
      if (typeof wanted === "object" && "tagName" in wanted && isForbidden(wanted.tagName)) {
        return document.createElement("span");
      }
      const node = defaultOptions.h(wanted);
      if (node instanceof Element) cleanElement(node);
      return node;
    },
  });
  for (const style of styles.querySelectorAll("style")) style.textContent = mendSelectors(style.textContent);
  content.prepend(styles);
  cleanTree(content);
  return content;
}

async function plainText(arrayBuffer: ArrayBuffer): Promise<HTMLElement> {
  const { default: mammoth } = await import("mammoth");
  // In a template nothing loads before it is cleaned.
  const template = document.createElement("template");
  template.innerHTML = (await mammoth.convertToHtml({ arrayBuffer })).value;
  cleanTree(template.content);
  const content = document.createElement("div");
  content.className = "plain";
  content.append(template.content);
  return content;
}

interface Reading {
  content: HTMLElement;
  layoutError?: string;
  /** Neither reader draws them. */
  hasCharts: boolean;
}

async function read(file: FileRef, signal: AbortSignal): Promise<Reading> {
  const bytes = await readDocument(file, signal);
  const parts = await Archive.refuseTooLarge(bytes, MOST_XML_BYTES);
  const hasCharts = parts.some((path) => /^word\/(charts\/chart|diagrams\/data)\d*\.xml$/.test(path));
  try {
    return { content: await layOut(bytes), hasCharts };
  } catch (layoutError) {
    const content = await plainText(bytes).catch((error) => {
      throw new Error(
        `Neither Word reader could read ${baseName(file.path)}: ${errorText(error, "it is not a Word document")}.`,
      );
    });
    return { content, hasCharts, layoutError: errorText(layoutError, "unknown error") };
  }
}

export default function WordViewer({ file, onExactLayout }: LayoutProps) {
  const { data, error } = useReading((signal) => read(file, signal));
  const name = baseName(file.path);
  const wayOut = onExactLayout ? "“Exact layout” shows them." : "“Open in its app” shows them.";
  if (error) return <NotShown {...{ file, onExactLayout }} reason={errorText(error)} />;
  if (!data) return <Loading>{`Reading ${name}…`}</Loading>;
  return (
    <>
      {data.layoutError && (
        <Note>Shown without its page layout: the layout reader could not read it ({data.layoutError}).</Note>
      )}
      {data.hasCharts && (
        <Toolbar>
          <p className="flex-1 basis-48 py-1 text-faint">
            Charts and diagrams of this document are not drawn here. {wayOut}
          </p>
          <ExactLayout kind="quiet" onClick={onExactLayout} />
        </Toolbar>
      )}
      <Pages name={name} content={data.content} />
    </>
  );
}

function followLink(event: MouseEvent, content: HTMLElement) {
  const link = (event.target as Element).closest("a");
  const address = link?.getAttribute("href") ?? "";
  if (!link || leadsOutside(address)) return;
  event.preventDefault();
  const name = CSS.escape(address.slice(1));
  if (name) content.querySelector(`[id="${name}"], [name="${name}"]`)?.scrollIntoView();
}

function Pages({ name, content }: { name: string; content: HTMLElement }) {
  const view = useViewSize();
  const [host, setHost] = useState<HTMLElement | null>(null);
  const [widest, setWidest] = useState(0);

  useLayoutEffect(() => {
    if (!host) return;
    const style = Object.assign(document.createElement("style"), { textContent: FRAME_STYLE });
    const frame = Object.assign(document.createElement("div"), { className: "document" });
    frame.append(content);
    frame.onclick = (event) => followLink(event, content);
    (host.shadowRoot ?? host.attachShadow({ mode: "open" })).replaceChildren(style, frame);
    const pages = [...content.querySelectorAll<HTMLElement>("section.docx")];
    setWidest(pages.reduce((most, page) => Math.max(most, page.offsetWidth), 0));
  }, [host, content]);

  useLayoutEffect(() => {
    if (widest > 0) content.style.setProperty("zoom", String(clamp((view.width - 24) / widest, 0.2, 1)));
  }, [content, widest, view.width]);

  // Contained from outside, where the document's style sheet has no say: nothing of it can be drawn over the window.
  return (
    <Scroller ref={view.ref} label={name} className="overflow-y-scroll bg-well contain-paint">
      <div ref={setHost} data-foreign />
    </Scroller>
  );
}
