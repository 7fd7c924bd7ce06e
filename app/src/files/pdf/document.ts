import "./resolvers";
import { getDocument, type PDFDocumentProxy, PDFWorker } from "pdfjs-dist/legacy/build/pdf.mjs";
import { errorText } from "@/lib/format";
import { PX_PER_POINT, type Size } from "./layout";

/** The document has a worker of its own, and both end with the signal. */
export function openDocument(url: string, signal: AbortSignal): Promise<PDFDocumentProxy> {
  const port = new Worker(new URL("./pdf.worker.ts", import.meta.url), { type: "module" });
  const task = getDocument({
    url,
    worker: PDFWorker.create({ port }),
    cMapUrl: "/pdfjs/cmaps/",
    iccUrl: "/pdfjs/iccs/",
    wasmUrl: "/pdfjs/wasm/",
    standardFontDataUrl: "/pdfjs/standard_fonts/",
  });
  signal.addEventListener("abort", () => {
    // A worker that a crafted file keeps busy never answers the request to end.
    setTimeout(() => port.terminate(), 1000);
    task.destroy().catch(() => {});
  });
  return task.promise;
}

export async function pageSize(pdf: PDFDocumentProxy, number: number): Promise<Size> {
  const { width, height } = (await pdf.getPage(number)).getViewport({ scale: PX_PER_POINT });
  return { width, height };
}

export function whyNotDrawn(error: unknown): string {
  if (error instanceof Error && error.name === "PasswordException") {
    return "it is protected with a password, which only its own app can ask for";
  }
  return errorText(error, "the PDF could not be drawn").replace(/\.$/, "");
}
