// A long text is drawn in parts: at once, some hundred kilobytes would keep the page busy for half a minute.
const UNCUT_LENGTH = 50_000;
const PART_LENGTH = 15_000;
const LONGEST_PART = 100_000;

const FENCE = /^ {0,3}(```+|~~~+)/;
/** Of a footnote, or of a link. */
const DEFINITION = /^ {0,3}\[(?:(\^[^\]\s]+)\]:|([^\]^][^\]]*)\]:[ \t]*\S+(?:[ \t]+["'(].*)?$)/;

const labelOf = (text: string) => text.toLowerCase();

/** Cut between paragraphs that begin at the margin. Each part has the links and footnotes that it names. */
export function partsOf(content: string): string[] {
  if (content.length <= UNCUT_LENGTH) return [content];
  const parts: string[] = [];
  const definitions: { label: string; lines: string[] }[] = [];
  let part: string[] = [];
  let length = 0;
  let fence: string | undefined;
  let afterBlank = true;
  let definition: string[] | undefined;
  for (const line of content.split("\n")) {
    const isBlank = line.trim() === "";
    const mark = FENCE.exec(line)?.[1];
    const [, footnote, link] = (!fence && (afterBlank || definition) && DEFINITION.exec(line)) || [];
    const label = footnote ?? link;
    if (label) {
      definition = [line];
      definitions.push({ label: labelOf(label), lines: definition });
    } else if (definition?.[0]?.trim().startsWith("[^") && !mark && (isBlank || !afterBlank || /^\s/.test(line))) {
      definition.push(line); // a footnote's other lines and paragraphs
    } else {
      definition = undefined;
      if (length >= PART_LENGTH && afterBlank && !fence && /^\S/.test(line)) {
        parts.push(part.join("\n"));
        part = [];
        length = 0;
      }
      if (mark && !fence) fence = mark;
      else if (fence && mark?.startsWith(fence)) fence = undefined;
      part.push(line);
      length += line.length + 1;
    }
    afterBlank = isBlank;
  }
  parts.push(part.join("\n"));
  return parts.map((text) => {
    const named = new Set(Array.from(text.matchAll(/\[([^[\]]+)\]/g), ([, label = ""]) => labelOf(label)));
    const needed = definitions.filter(({ label }) => named.has(label));
    return [text, ...needed.map(({ lines }) => lines.join("\n"))].join("\n\n");
  });
}

/** One that could not be cut, such as an endless table. */
export const isTooLong = (part: string) => part.length > LONGEST_PART;
