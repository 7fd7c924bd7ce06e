// Colours, fills and lines, as a slide's theme resolves them.
import { type Colour, fromHex, fromHsl, modified, toCss } from "./colour";
import { EMU_PER_PX, type Fill, type Line } from "./model";
import { type Part, relationById } from "./package";
import { attribute, child, children, type Found, fraction, numeric, relationId } from "./xml";

export interface Palette {
  /** The part that is being read: its relations name the pictures. */
  part: Part;
  theme?: Part;
  colourMap: Map<string, string>;
  /** What a shape's style hands down to the theme's fills. */
  handedDown?: Colour;
}

const COLOURS = ["srgbClr", "sysClr", "prstClr", "scrgbClr", "hslClr", "schemeClr"];
const FILLS = ["noFill", "solidFill", "gradFill", "blipFill", "pattFill"];
const NAMED: Record<string, string> = {
  white: "ffffff",
  red: "ff0000",
  green: "008000",
  blue: "0000ff",
  yellow: "ffff00",
  gray: "808080",
  grey: "808080",
  darkGray: "a9a9a9",
  lightGray: "d3d3d3",
  orange: "ffa500",
  purple: "800080",
  navy: "000080",
  silver: "c0c0c0",
  maroon: "800000",
};

export const inTheme = ({ theme }: Palette, ...path: string[]) => child(theme?.root, "themeElements", ...path);

export function themeColour(palette: Palette, name: string): Colour | undefined {
  const entry = inTheme(palette, "clrScheme", palette.colourMap.get(name) ?? name);
  // Without the theme, so that one of its colours can't name itself.
  return readColour(entry, { ...palette, theme: undefined });
}

function plainColour(element: Element, palette: Palette): Colour {
  const value = attribute(element, "val");
  const part = (name: string) => fraction(element, name) ?? 0;
  switch (element.localName) {
    case "srgbClr":
      return fromHex(value);
    case "sysClr":
      return fromHex(attribute(element, "lastClr") ?? (value === "window" ? "ffffff" : ""));
    case "prstClr":
      return fromHex(NAMED[value ?? ""]);
    case "scrgbClr":
      return { rgb: [part("r"), part("g"), part("b")], alpha: 1 };
    case "hslClr":
      return { rgb: fromHsl([numeric(element, "hue", 21_600_000) ?? 0, part("sat"), part("lum")]), alpha: 1 };
    default:
      return (value === "phClr" ? palette.handedDown : themeColour(palette, value ?? "tx1")) ?? fromHex();
  }
}

function readColour(parent: Found, palette: Palette): Colour | undefined {
  const [element] = children(parent, ...COLOURS);
  const modify = (colour: Colour, by: Element) => modified(colour, by.localName, fraction(by) ?? 1);
  return element && children(element).reduce(modify, plainColour(element, palette));
}

export function colourIn(parent: Found, palette: Palette): string | undefined {
  const colour = readColour(parent, palette);
  return colour && toCss(colour);
}

/** For lines and letters, which are drawn in one colour. */
export const singleColour = (parent: Found, palette: Palette) =>
  colourIn(child(parent, "solidFill") ?? child(parent, "gradFill", "gsLst", "gs"), palette);

export function embeddedImage(blipFill: Found, part: Part): string | undefined {
  const relation = relationById(part, relationId(child(blipFill, "blip"), "embed"));
  return relation?.external ? undefined : relation?.target;
}

export const solid = (colour?: string): Fill | undefined => (colour ? { kind: "solid", colour } : undefined);

function gradient(element: Element, palette: Palette): Fill | undefined {
  const stops = children(child(element, "gsLst"), "gs")
    .map((stop) => ({ percent: numeric(stop, "pos", 1000) ?? 0, colour: colourIn(stop, palette) ?? "#000000" }))
    .sort((a, b) => a.percent - b.percent);
  const angle = numeric(child(element, "lin"), "ang", 60_000) ?? 90;
  return stops.length > 0 ? { kind: "gradient", angle, stops } : undefined;
}

function readFill(element: Found, palette: Palette): Fill | undefined {
  switch (element?.localName) {
    case "noFill":
      return { kind: "none" };
    case "solidFill":
      return solid(colourIn(element, palette));
    case "pattFill":
      return solid(colourIn(child(element, "fgClr"), palette));
    case "gradFill":
      return gradient(element, palette);
    case "blipFill": {
      const media = embeddedImage(element, palette.part);
      return media ? { kind: "image", media } : undefined;
    }
  }
}

export const fillIn = (parent: Found, palette: Palette) => readFill(children(parent, ...FILLS)[0], palette);

export function referencedFill(reference: Found, palette: Palette): Fill | undefined {
  const index = numeric(reference, "idx") ?? 0;
  if (index < 1) return undefined;
  const [list, first] = index > 1000 ? ["bgFillStyleLst", 1001] : ["fillStyleLst", 1];
  const entry = children(inTheme(palette, "fmtScheme", list))[index - first];
  const ofTheme = { ...palette, part: palette.theme ?? palette.part, handedDown: readColour(reference, palette) };
  return readFill(entry, ofTheme) ?? solid(colourIn(reference, palette));
}

export function readLine(own: Found, palette: Palette, reference?: Element): Line | undefined {
  if (child(own, "noFill")) return undefined;
  const index = numeric(reference, "idx") ?? 0;
  const colour = singleColour(own, palette) ?? (index >= 1 ? colourIn(reference, palette) : undefined);
  if (!colour) return undefined;
  const referenced = children(inTheme(palette, "fmtScheme", "lnStyleLst"))[index - 1];
  const hasArrow = (end: string) => (attribute(child(own, end), "type") ?? "none") !== "none";
  return {
    colour,
    width: numeric(own, "w") ?? numeric(referenced, "w") ?? EMU_PER_PX,
    dash: attribute(child(own, "prstDash"), "val"),
    head: hasArrow("headEnd"),
    tail: hasArrow("tailEnd"),
  };
}
