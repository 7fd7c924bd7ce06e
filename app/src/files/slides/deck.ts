// Reads a .pptx into the model. Begin with readDeck.
import { errorText } from "@/lib/format";
import type { Deck, Fill, Slide } from "./model";
import { type Package, type Part, relationById, relationsOfKind } from "./package";
import { fillIn, type Palette, referencedFill } from "./paint";
import { placeholderOf, readTree, type Scene, treeOf, UNMAPPED } from "./shapes";
import { attribute, child, children, descendant, type Found, flag, numeric, relationId } from "./xml";

export async function readDeck(archive: Package, signal: AbortSignal): Promise<Deck> {
  const presentation = await archive.part("ppt/presentation.xml");
  if (!presentation) throw new Error("it has no ppt/presentation.xml, so it is not a PowerPoint deck");
  const slides: Slide[] = [];
  for (const entry of children(child(presentation.root, "sldIdLst"), "sldId")) {
    signal.throwIfAborted();
    const path = relationById(presentation, relationId(entry, "id"))?.target ?? "";
    const slide: Slide = { number: slides.length + 1, path, hidden: false, elements: [], notes: [], missing: [] };
    const read = readSlide(archive, slide, child(presentation.root, "defaultTextStyle"));
    slides.push(await read.catch((error) => ({ ...slide, error: errorText(error, "it could not be read") })));
  }
  const size = child(presentation.root, "sldSz");
  return { width: numeric(size, "cx") || 12_192_000, height: numeric(size, "cy") || 6_858_000, slides };
}

async function readSlide(archive: Package, slide: Slide, defaultTextStyle: Found): Promise<Slide> {
  if (!slide.path) throw new Error("the deck lists a slide that is not in the file");
  const part = await archive.part(slide.path);
  if (!part) throw new Error(`${slide.path} is missing from the file`);
  const layout = await archive.related(part, "slideLayout");
  const master = await archive.related(layout, "slideMaster");
  if (!layout || !master) throw new Error("its layout or master is missing");

  const scene: Scene = {
    part,
    layout,
    master,
    defaultTextStyle,
    theme: await archive.related(master, "theme"),
    colourMap: colourMapOf(master, [layout, part]),
    diagrams: await diagramsOf(archive, [master, layout, part]),
    slideNumber: slide.number,
    mapping: UNMAPPED,
    skipsPlaceholders: false,
    missing: new Set(),
  };
  const showsBehind = ({ root }: Part) => flag(root, "showMasterSp") !== false;
  const layers = [showsBehind(part) && showsBehind(layout) && master, showsBehind(part) && layout, part];
  const elements = layers.flatMap((layer) =>
    layer ? readTree(treeOf(layer), { ...scene, part: layer, skipsPlaceholders: layer !== part }) : [],
  );
  return {
    ...slide,
    hidden: flag(part.root, "show") === false,
    background: backgroundOf([part, layout, master], scene),
    elements,
    notes: notesOf(await archive.related(part, "notesSlide")),
    missing: [...scene.missing],
  };
}

function colourMapOf(master: Part, overriding: Part[]): Map<string, string> {
  const map = new Map(Object.entries({ bg1: "lt1", tx1: "dk1", bg2: "lt2", tx2: "dk2" }));
  const overrides = overriding.map(({ root }) => child(root, "clrMapOvr", "overrideClrMapping"));
  for (const element of [child(master.root, "clrMap"), ...overrides]) {
    for (const { name, value } of element?.attributes ?? []) map.set(name, value);
  }
  return map;
}

async function diagramsOf(archive: Package, owners: Part[]): Promise<Map<string, Part>> {
  const relations = owners.flatMap((part) => [
    ...relationsOfKind(part, "diagramData"),
    ...relationsOfKind(part, "diagramDrawing"),
  ]);
  // One that can't be read is marked on the slide as not drawn.
  const parts = await Promise.all(relations.map(({ target }) => archive.part(target).catch(() => undefined)));
  return new Map(parts.flatMap((part) => (part ? [[part.path, part]] : [])));
}

function backgroundOf(parts: Part[], palette: Palette): Fill | undefined {
  const part = parts.find(({ root }) => child(root, "cSld", "bg"));
  const background = child(part?.root, "cSld", "bg");
  return (
    part &&
    (fillIn(child(background, "bgPr"), { ...palette, part }) ?? referencedFill(child(background, "bgRef"), palette))
  );
}

function notesOf(part?: Part): string[] {
  const body = children(treeOf(part), "sp").find((shape) => attribute(placeholderOf(shape), "type") === "body");
  const textOf = (run: Element) => (run.localName === "br" ? "\n" : descendant(run, "t")?.textContent);
  const texts = children(child(body, "txBody"), "p").map((paragraph) =>
    children(paragraph, "r", "br", "fld").map(textOf).join(""),
  );
  const written = (text: string) => text.trim() !== "";
  return texts.slice(Math.max(0, texts.findIndex(written)), texts.findLastIndex(written) + 1);
}

/** The paths of all pictures that the deck draws. */
export function mediaOf({ slides }: Deck): Set<string> {
  const users = slides.flatMap(({ background, elements }) => [
    background,
    ...elements.flatMap((element): (object | undefined)[] => {
      if (element.kind === "table") return element.rows.flatMap(({ cells }) => cells.map(({ fill }) => fill));
      return [element.kind === "shape" ? element.fill : element];
    }),
  ]);
  return new Set(users.flatMap((user) => (user && "media" in user ? String(user.media) : [])));
}
