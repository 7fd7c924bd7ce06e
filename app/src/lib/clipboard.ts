/** An element whose HTML is copied beside the text, without what the selector finds in it. */
export interface RichCopy {
  element: Element | null;
  without?: string;
}

/** Throws when nothing could be copied. */
export async function copyToClipboard(text: string, rich?: RichCopy) {
  if (rich?.element) {
    const copy = rich.element.cloneNode(true) as Element;
    if (rich.without) for (const unwanted of copy.querySelectorAll(rich.without)) unwanted.remove();
    const part = (content: string, type: string) => ({ [type]: new Blob([content], { type }) });
    try {
      const item = new ClipboardItem({ ...part(text, "text/plain"), ...part(copy.innerHTML, "text/html") });
      return await navigator.clipboard.write([item]);
    } catch (error) {
      console.warn("Failed to copy with formatting:", error);
    }
  }
  await navigator.clipboard.writeText(text);
}
