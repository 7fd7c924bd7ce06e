// What the name of a file tells.
import { baseName } from "./format";

/** In lower case. A leading dot alone gives none. */
export const extensionOf = (path: string) => /.\.([^.]+)$/.exec(baseName(path))?.[1]?.toLowerCase() ?? "";

const KINDS = {
  image: "png jpg jpeg webp gif bmp svg",
  audio: "wav mp3 m4a ogg flac",
  video: "mp4 webm mov m4v",
  markdown: "md markdown",
  pdf: "pdf",
  html: "html htm",
  table: "csv tsv",
  sheet: "xlsx xlsm xltx xltm xls",
  doc: "docx",
  slides: "pptx",
  convert: "doc rtf odt ppt odp ods pages numbers key",
  external: "zip tar gz dmg sqlite db",
  text: `txt log json yaml yml toml ini env xml rst py ipynb js jsx ts tsx go rs rb java kt c h cc cpp hpp cs swift
    sh bash zsh sql css scss php pl lua r m mm tex svelte vue`,
};

export type FileKind = keyof typeof KINDS;

const kinds = new Map(
  Object.entries(KINDS).flatMap(([kind, names]) => names.split(/\s+/).map((name) => [name, kind as FileKind] as const)),
);

/** Undefined for an extension that is not known. */
export const knownKind = (path: string) => kinds.get(extensionOf(path));
