// From a tree of shapes to the flat list of what is drawn.
import { extensionOf } from "@/lib/paths";
import { type Box, type Geometry, type PathStep, PICTURE_TYPES, type SlideElement } from "./model";
import { type Part, relationById, relationsOfKind } from "./package";
import { colourIn, embeddedImage, fillIn, type Palette, readLine, referencedFill } from "./paint";
import { readTable } from "./table";
import { hasCharacters, readText, type TextSource } from "./text";
import { attribute, child, children, descendant, type Found, flag, fraction, lastOf, numeric, relationId } from "./xml";

/** From a group's coordinates to the slide's. */
interface Mapping {
  x: number;
  y: number;
  scaleX: number;
  scaleY: number;
}

export const UNMAPPED: Mapping = { x: 0, y: 0, scaleX: 1, scaleY: 1 };

export interface Scene extends Palette {
  slideNumber: number;
  layout: Part;
  master: Part;
  defaultTextStyle: Found;
  /** The parts that SmartArt needs, by path. */
  diagrams: Map<string, Part>;
  mapping: Mapping;
  /** A layout's and a master's placeholders only lend their looks. */
  skipsPlaceholders: boolean;
  missing: Set<string>;
}

const DRAWABLE = ["sp", "pic", "grpSp", "cxnSp", "graphicFrame"];
const PLACEHOLDER_KINDS: Record<string, string> = { ctrTitle: "title", subTitle: "body", obj: "body" };

export const treeOf = (part?: Part) => child(part?.root, "cSld", "spTree");
const nonVisual = (shape: Found) => children(shape).find((one) => one.localName.startsWith("nv"));
export const placeholderOf = (shape: Found) => child(nonVisual(shape), "nvPr", "ph");

function kindOf(placeholder: Found): string {
  const type = attribute(placeholder, "type") ?? "obj";
  return PLACEHOLDER_KINDS[type] ?? type;
}

/** The master's and the layout's placeholders that the shape stands for. */
function ancestorsOf(shape: Element, { master, layout }: Scene): Found[] {
  const own = placeholderOf(shape);
  if (!own) return [];
  const index = attribute(own, "idx");
  return [master, layout].map((part) => {
    const all = children(treeOf(part)).filter(placeholderOf);
    const alike = all.filter((other) => kindOf(placeholderOf(other)) === kindOf(own));
    // A master numbers its own: its 2 is the date, where a layout's 2 is a second column of text.
    const numbered = (part === master ? alike : all).find(
      (other) => index && attribute(placeholderOf(other), "idx") === index,
    );
    return numbered ?? alike[0];
  });
}

function readBox(transform: Found, { x, y, scaleX, scaleY }: Mapping): Box | undefined {
  const [offset, extent] = [child(transform, "off"), child(transform, "ext")];
  if (!extent) return undefined;
  return {
    x: x + (numeric(offset, "x") ?? 0) * scaleX,
    y: y + (numeric(offset, "y") ?? 0) * scaleY,
    w: (numeric(extent, "cx") ?? 0) * scaleX,
    h: (numeric(extent, "cy") ?? 0) * scaleY,
    rotation: numeric(transform, "rot", 60_000) ?? 0,
    flipH: flag(transform, "flipH") ?? false,
    flipV: flag(transform, "flipV") ?? false,
  };
}

const boxOf = (shape: Element, scene: Scene) =>
  lastOf([...ancestorsOf(shape, scene), shape], (one) =>
    readBox(child(one, "spPr", "xfrm") ?? child(one, "xfrm"), scene.mapping),
  );

function groupMapping(group: Element, parent: Mapping): Mapping {
  const transform = child(group, "grpSpPr", "xfrm");
  const [box, offset, extent] = [readBox(transform, parent), child(transform, "chOff"), child(transform, "chExt")];
  if (!box || !offset || !extent) return parent;
  const [width, height] = [numeric(extent, "cx"), numeric(extent, "cy")];
  const scaleX = width ? box.w / width : parent.scaleX;
  const scaleY = height ? box.h / height : parent.scaleY;
  return {
    x: box.x - (numeric(offset, "x") ?? 0) * scaleX,
    y: box.y - (numeric(offset, "y") ?? 0) * scaleY,
    scaleX,
    scaleY,
  };
}

function readStep(step: Element): PathStep {
  const numbers = (element: Element, ...names: string[]) => names.map((name) => numeric(element, name) ?? 0);
  const command = step.localName;
  if (command === "arcTo") return { command, values: numbers(step, "wR", "hR", "stAng", "swAng") };
  return { command, values: children(step, "pt").flatMap((point) => numbers(point, "x", "y")) };
}

function readGeometry(properties: Found, box: Box): Geometry {
  const path = child(properties, "custGeom", "pathLst", "path");
  if (path)
    return { steps: children(path).map(readStep), w: numeric(path, "w") || box.w, h: numeric(path, "h") || box.h };
  const preset = child(properties, "prstGeom");
  const adjustments = children(child(preset, "avLst"), "gd").flatMap((guide) => {
    const value = /^val\s+(-?\d+)/.exec(attribute(guide, "fmla") ?? "")?.[1];
    return value ? [[attribute(guide, "name"), Number(value)]] : [];
  });
  return { preset: attribute(preset, "prst") ?? "rect", adjustments: Object.fromEntries(adjustments) };
}

function textSource(shape: Element, scene: Scene): TextSource {
  const placeholder = placeholderOf(shape);
  const kind = placeholder && kindOf(placeholder);
  const style = (name: string) => child(scene.master.root, "txStyles", `${name}Style`);
  const base = kind === "title" || kind === "body" ? [style(kind)] : [scene.defaultTextStyle, style("other")];
  const inherited = (name: string) => ancestorsOf(shape, scene).map((other) => child(other, "txBody", name));
  return {
    palette: scene,
    slideNumber: scene.slideNumber,
    bodies: inherited("bodyPr"),
    lists: [...base, ...inherited("lstStyle")],
    styled: { colour: colourIn(child(shape, "style", "fontRef"), scene) },
  };
}

function readShape(shape: Element, box: Box, scene: Scene): SlideElement[] {
  const [properties, body] = [child(shape, "spPr"), child(shape, "txBody")];
  const fill = fillIn(properties, scene) ?? referencedFill(child(shape, "style", "fillRef"), scene);
  const line = readLine(child(properties, "ln"), scene, child(shape, "style", "lnRef"));
  const text = body && readText(body, textSource(shape, scene));
  const visible = (fill && fill.kind !== "none") || line || text?.paragraphs.some(hasCharacters);
  return visible ? [{ kind: "shape", box, geometry: readGeometry(properties, box), fill, line, text }] : [];
}

function leftOut(scene: Scene, box: Box, label: string, inWords: string): SlideElement[] {
  scene.missing.add(inWords);
  return [{ kind: "missing", box, label }];
}

function readPicture(picture: Element, box: Box, scene: Scene): SlideElement[] {
  if (children(child(nonVisual(picture), "nvPr"), "videoFile", "audioFile").length > 0) {
    scene.missing.add("a video or sound (its poster frame is shown)");
  }
  const media = embeddedImage(child(picture, "blipFill"), scene.part);
  if (!media) return leftOut(scene, box, "Linked picture", "a linked picture");
  const format = extensionOf(media);
  if (!PICTURE_TYPES.has(format)) {
    return leftOut(scene, box, `Picture (.${format})`, `a picture in a format the app cannot draw (.${format})`);
  }
  const cut = (side: string) => fraction(child(picture, "blipFill", "srcRect"), side) ?? 0;
  return [
    { kind: "picture", box, media, format, crop: { left: cut("l"), top: cut("t"), right: cut("r"), bottom: cut("b") } },
  ];
}

const contentOf = (frame: Element) => child(frame, "graphic", "graphicData");
const isChart = (frame: Element) => /\/chart$|chartex/.test(attribute(contentOf(frame), "uri") ?? "");

function readDiagram(content: Found, box: Box, scene: Scene): SlideElement[] {
  const partOf = (id?: string) => scene.diagrams.get(relationById(scene.part, id)?.target ?? "");
  const model = partOf(relationId(child(content, "relIds"), "dm"));
  const [first, second] = relationsOfKind(scene.part, "diagramDrawing");
  const part =
    partOf(attribute(descendant(model?.root, "dataModelExt"), "relId")) ?? (second ? undefined : partOf(first?.id));
  if (!part) return leftOut(scene, box, "SmartArt diagram", "a SmartArt diagram");
  // No diagram within a diagram: it could be the same one.
  const inner = { ...scene, part, diagrams: new Map(), mapping: { ...scene.mapping, x: box.x, y: box.y } };
  return readTree(child(part.root, "spTree"), inner);
}

function readFrame(frame: Element, box: Box, scene: Scene): SlideElement[] {
  const content = contentOf(frame);
  const [table, picture] = [child(content, "tbl"), descendant(content, "pic")];
  if (table) return [readTable(table, box, textSource(frame, scene))];
  if (attribute(content, "uri")?.endsWith("/diagram")) return readDiagram(content, box, scene);
  if (isChart(frame)) return leftOut(scene, box, "Chart", "a chart");
  return picture ? readPicture(picture, box, scene) : leftOut(scene, box, "Embedded object", "an embedded object");
}

function readElement(element: Element, scene: Scene): SlideElement[] {
  const name = element.localName;
  if (name === "AlternateContent") {
    const drawable = (choice: Element) => children(choice, ...DRAWABLE).some((one) => !isChart(one));
    return readTree(children(element, "Choice").find(drawable) ?? child(element, "Fallback"), scene);
  }
  if (flag(child(nonVisual(element), "cNvPr"), "hidden") || (scene.skipsPlaceholders && placeholderOf(element)))
    return [];
  if (name === "grpSp") return readTree(element, { ...scene, mapping: groupMapping(element, scene.mapping) });
  const box = boxOf(element, scene);
  if (!box) return [];
  if (name === "pic") return readPicture(element, box, scene);
  return name === "graphicFrame" ? readFrame(element, box, scene) : readShape(element, box, scene);
}

export function readTree(tree: Found, scene: Scene): SlideElement[] {
  return children(tree, ...DRAWABLE, "AlternateContent").flatMap((element) => {
    try {
      return readElement(element, scene);
    } catch {
      scene.missing.add("a shape that could not be read");
      return [];
    }
  });
}
