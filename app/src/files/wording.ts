// Why a file is not drawn, and how a converted one came about.
import { extensionOf, knownKind } from "@/lib/paths";

export function whyNotShown(path: string): string {
  const extension = extensionOf(path);
  if (["zip", "tar", "gz"].includes(extension)) {
    return `A .${extension} archive holds other files rather than a page to show. Open it to unpack them, then open what is inside from Files.`;
  }
  if (extension === "dmg") {
    return "A disk image (.dmg) is mounted by macOS to install or carry other files; it has no page of its own to show.";
  }
  if (["sqlite", "db"].includes(extension)) {
    return `A database (.${extension}) holds tables that need a database tool to browse. Ask for the tables you need as CSV and they show here as tables.`;
  }
  if ((knownKind(path) ?? "text") !== "text") {
    return `The panel could not read this .${extension} file, so it opens in the application made for it.`;
  }
  return `This ${extension && `.${extension} `}file holds binary data the panel has no reader for.`;
}

const APPS: Record<string, string> = {
  pages: "Pages",
  numbers: "Numbers",
  key: "Keynote",
  ppt: "PowerPoint",
  pptx: "PowerPoint",
  odp: "PowerPoint",
  xls: "Excel",
  xlsx: "Excel",
  ods: "Excel",
};
const FIRST_PARTS: Record<string, string> = { key: "first slide", numbers: "first sheet" };

export function conversionNote(path: string, via: string, isPdf: boolean): string {
  const extension = extensionOf(path);
  const app = APPS[extension] ?? "Word";
  if (via === "libreoffice") {
    return `Converted to PDF by LibreOffice on this computer; the layout can differ a little from ${app}'s.`;
  }
  if (via === "textutil") {
    return "Converted by macOS's textutil: the text, its styles and tables, without the page layout.";
  }
  if (via !== "preview") return "";
  if (isPdf) return `The PDF copy ${app} saved inside the file the last time it was saved.`;
  const part = FIRST_PARTS[extension] ?? "first page";
  return `${app}'s own picture of the ${part}, saved inside the file. Open it in ${app} for the rest.`;
}

export function converterLabel(path: string, via: string): string {
  if (via === "libreoffice") {
    return ["pages", "numbers", "key"].includes(extensionOf(path)) ? "All pages" : "Page layout";
  }
  return { textutil: "Text view", preview: "Saved preview" }[via] ?? via;
}
