// A presentation as it is drawn. Lengths are EMU unless they say otherwise; colours are CSS.

export const EMU_PER_PX = 9525;
export const px = (emu: number) => emu / EMU_PER_PX;

export interface Deck {
  width: number;
  height: number;
  slides: Slide[];
}

export interface Slide {
  number: number;
  path: string;
  hidden: boolean;
  background?: Fill;
  elements: SlideElement[];
  notes: string[];
  /** What is not drawn, in words. */
  missing: string[];
  error?: string;
}

export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
  rotation: number;
  flipH: boolean;
  flipV: boolean;
}

export type Fill =
  | { kind: "none" }
  | { kind: "solid"; colour: string }
  | { kind: "gradient"; angle: number; stops: { percent: number; colour: string }[] }
  | { kind: "image"; media: string };

export interface Line {
  colour: string;
  width: number;
  dash?: string;
  head?: boolean;
  tail?: boolean;
}

export interface PathStep {
  command: string;
  /** Points, or of an arc its radii and angles. */
  values: number[];
}

export type Geometry =
  { preset: string; adjustments: Record<string, number> } | { steps: PathStep[]; w: number; h: number };

export type Sides<Value> = Record<"left" | "top" | "right" | "bottom", Value>;

export interface Run {
  text: string;
  /** In points. */
  size: number;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  colour?: string;
  font?: string;
  /** Above 0 superscript, below it subscript. */
  baseline?: number;
  lineBreak?: boolean;
}

export interface Paragraph {
  alignment: "left" | "center" | "right" | "justify";
  level: number;
  marginLeft: number;
  indent: number;
  bullet?: { text: string; colour?: string; font?: string; scale: number };
  /** In points. */
  spaceBefore: number;
  spaceAfter: number;
  size: number;
  /** A proportion; when negative, points. */
  lineSpacing: number;
  runs: Run[];
}

export interface TextBody {
  anchor: "top" | "middle" | "bottom";
  insets: Sides<number>;
  wrap: boolean;
  vertical: boolean;
  paragraphs: Paragraph[];
}

export interface Cell {
  text: TextBody;
  fill?: Fill;
  borders: Sides<Line | undefined>;
  columnSpan: number;
  rowSpan: number;
  merged: boolean;
}

export interface Shape {
  kind: "shape";
  box: Box;
  geometry: Geometry;
  fill?: Fill;
  line?: Line;
  text?: TextBody;
}

export interface Picture {
  kind: "picture";
  box: Box;
  media: string;
  format: string;
  crop: Sides<number>;
}

export interface Table {
  kind: "table";
  box: Box;
  columns: number[];
  rows: { height: number; cells: Cell[] }[];
}

export type SlideElement = Shape | Picture | Table | { kind: "missing"; box: Box; label: string };

export const PICTURE_TYPES = new Map(
  Object.entries({
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    gif: "image/gif",
    bmp: "image/bmp",
    svg: "image/svg+xml",
    webp: "image/webp",
    tif: "image/tiff",
    tiff: "image/tiff",
  }),
);
