// Text bodies. Every property is inherited through layers of elements, of which the last that states it wins.
import { clamp } from "../zoom";
import { characterBullet, newNumbering, numberText } from "./bullets";
import { toCss } from "./colour";
import type { Paragraph, Run, Sides, TextBody } from "./model";
import { colourIn, inTheme, type Palette, singleColour, themeColour } from "./paint";
import { attribute, child, children, type Found, flag, fraction, lastOf, numeric } from "./xml";

export interface TextSource {
  palette: Palette;
  slideNumber: number;
  /** The inherited bodyPr elements and list styles, the weakest first. */
  bodies: Found[];
  lists: Found[];
  /** From the shape's or the table's style: stronger than what is inherited, weaker than the text's own. */
  styled?: Pick<Run, "colour" | "bold">;
}

interface Setting extends TextSource {
  ownList: Found;
  fontScale: number;
  spacingReduction: number;
  count: ReturnType<typeof newNumbering>;
}

const ALIGNMENTS: Record<string, Paragraph["alignment"]> = {
  ctr: "center",
  r: "right",
  just: "justify",
  dist: "justify",
  justLow: "justify",
  thaiDist: "justify",
};
const ANCHORS: Record<string, TextBody["anchor"]> = { ctr: "middle", b: "bottom" };

const lastText = (layers: Found[], name: string) => lastOf(layers, (layer) => attribute(layer, name));
const lastNumber = (layers: Found[], name: string, divisor?: number) =>
  lastOf(layers, (layer) => numeric(layer, name, divisor));
const lastChild = (layers: Found[], ...names: string[]) => lastOf(layers, (layer) => children(layer, ...names)[0]);

export const anchorOf = (layers: Found[]) => ANCHORS[lastText(layers, "anchor") ?? ""] ?? "top";

export const insetsOf = (
  layers: Found[],
  [left, top, right, bottom]: [string, string, string, string],
): Sides<number> => ({
  left: lastNumber(layers, left) ?? 91_440,
  top: lastNumber(layers, top) ?? 45_720,
  right: lastNumber(layers, right) ?? 91_440,
  bottom: lastNumber(layers, bottom) ?? 45_720,
});

export const hasCharacters = ({ runs }: Pick<Paragraph, "runs">) => runs.some(({ text }) => text.trim() !== "");

export function readText(body: Found, source: TextSource): TextBody {
  const layers = [...source.bodies, child(body, "bodyPr")];
  const autofit = lastChild(layers, "normAutofit", "noAutofit", "spAutoFit");
  const setting = {
    ...source,
    ownList: child(body, "lstStyle"),
    fontScale: fraction(autofit, "fontScale") ?? 1,
    spacingReduction: fraction(autofit, "lnSpcReduction") ?? 0,
    count: newNumbering(),
  };
  return {
    anchor: anchorOf(layers),
    insets: insetsOf(layers, ["lIns", "tIns", "rIns", "bIns"]),
    wrap: lastText(layers, "wrap") !== "none",
    vertical: (lastText(layers, "vert") ?? "horz") !== "horz",
    paragraphs: children(body, "p").map((paragraph) => readParagraph(paragraph, setting)),
  };
}

function fontOf(element: Found, palette: Palette): string | undefined {
  const name = attribute(element, "typeface");
  if (!name || !/^\+m[jn]/.test(name)) return name || undefined;
  return attribute(
    inTheme(palette, "fontScheme", name.startsWith("+mj") ? "majorFont" : "minorFont", "latin"),
    "typeface",
  );
}

function runLook(inherited: Found[], own: Found[], { palette, styled, fontScale }: Setting): Omit<Run, "text"> {
  const all = [...inherited, ...own];
  const colour = (layers: Found[]) => lastOf(layers, (layer) => singleColour(layer, palette));
  const bold = (layers: Found[]) => lastOf(layers, (layer) => flag(layer, "b"));
  const textColour = themeColour(palette, "tx1");
  return {
    size: Math.max(1, (lastNumber(all, "sz", 100) ?? 18) * fontScale),
    bold: bold(own) ?? styled?.bold ?? bold(inherited),
    italic: lastOf(all, (layer) => flag(layer, "i")),
    underline: (lastText(all, "u") ?? "none") !== "none",
    strike: (lastText(all, "strike") ?? "noStrike") !== "noStrike",
    baseline: lastNumber(all, "baseline", 1000),
    colour: colour(own) ?? styled?.colour ?? colour(inherited) ?? (textColour && toCss(textColour)),
    font: lastOf(all, (layer) => fontOf(child(layer, "latin"), palette) ?? fontOf(child(layer, "ea"), palette)),
  };
}

function readParagraph(element: Element, setting: Setting): Paragraph {
  const level = clamp(Math.trunc(numeric(child(element, "pPr"), "lvl") ?? 0), 0, 8);
  const levelOf = (list: Found) => [child(list, "defPPr"), child(list, `lvl${level + 1}pPr`)];
  const inherited = setting.lists.flatMap(levelOf);
  const own = [...levelOf(setting.ownList), child(element, "pPr")];
  const layers = [...inherited, ...own];
  const [inheritedRun = [], ownRun = []] = [inherited, own].map((some) => some.map((layer) => child(layer, "defRPr")));
  const look = (properties: Found) => runLook(inheritedRun, [...ownRun, properties], setting);

  const runs = children(element, "r", "br", "fld").map((run): Run => {
    const text =
      attribute(run, "type") === "slidenum" ? String(setting.slideNumber) : (child(run, "t")?.textContent ?? "");
    return { ...look(child(run, "rPr")), text, lineBreak: run.localName === "br" };
  });
  const { size } = look(child(element, "endParaRPr"));

  function space(name: string): number {
    const spacing = lastChild(layers, name);
    const points = pointsOf(spacing, setting);
    return points ?? (fraction(child(spacing, "spcPct")) ?? 0) * (runs[0]?.size ?? size) * 1.2;
  }

  return {
    alignment: ALIGNMENTS[lastText(layers, "algn") ?? ""] ?? "left",
    level,
    marginLeft: lastNumber(layers, "marL") ?? 0,
    indent: lastNumber(layers, "indent") ?? 0,
    bullet: hasCharacters({ runs }) ? readBullet(layers, level, setting) : undefined,
    spaceBefore: space("spcBef"),
    spaceAfter: space("spcAft"),
    lineSpacing: lineSpacingOf(lastChild(layers, "lnSpc"), setting),
    runs,
    size,
  };
}

const pointsOf = (spacing: Found, { fontScale }: Setting) => numeric(child(spacing, "spcPts"), "val", 100 / fontScale);

function lineSpacingOf(spacing: Found, setting: Setting): number {
  const points = pointsOf(spacing, setting);
  return points ? -points : Math.max(0.5, (fraction(child(spacing, "spcPct")) ?? 1) - setting.spacingReduction);
}

function readBullet(layers: Found[], level: number, { palette, count }: Setting): Paragraph["bullet"] {
  const kind = lastChild(layers, "buNone", "buChar", "buAutoNum");
  const look = {
    colour: colourIn(lastChild(layers, "buClr", "buClrTx"), palette),
    scale: fraction(lastChild(layers, "buSzPct")) ?? 1,
  };
  if (kind?.localName === "buAutoNum") {
    const number = count(level, clamp(numeric(kind, "startAt") ?? 1, 1, 32_767));
    return { ...look, text: numberText(attribute(kind, "type") ?? "arabicPeriod", number) };
  }
  count(level);
  if (kind?.localName !== "buChar") return undefined;
  return { ...look, ...characterBullet(attribute(kind, "char") ?? "•", fontOf(lastChild(layers, "buFont"), palette)) };
}
