// A long text is drawn in parts: at once, some hundred kilobytes would keep the page busy for half a minute.
const UNCUT_LENGTH = 50_000;
const PART_LENGTH = 15_000;

const FENCE = /^ {0,3}(```+|~~~+)/;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/;

/** Cut between paragraphs that begin at the margin. Each part has the definitions of all links and footnotes. */
export function partsOf(content: string): string[] {
  if (content.length <= UNCUT_LENGTH) return [content];
  const parts: string[] = [];
  const definitions: string[] = [];
  let part: string[] = [];
  let length = 0;
  let fence: string | undefined;
  let afterBlank = false;
  for (const line of content.split("\n")) {
    if (length >= PART_LENGTH && afterBlank && !fence && /^\S/.test(line)) {
      parts.push(part.join("\n"));
      part = [];
      length = 0;
    }
    const mark = FENCE.exec(line)?.[1];
    if (mark && !fence) fence = mark;
    else if (fence && mark?.startsWith(fence)) fence = undefined;
    if (!fence && DEFINITION.test(line)) definitions.push(line);
    part.push(line);
    length += line.length + 1;
    afterBlank = line.trim() === "";
  }
  parts.push(part.join("\n"));
  const shared = definitions.length > 0 ? `\n\n${definitions.join("\n")}` : "";
  return parts.map((text) => text + shared);
}

/** One that could not be cut, such as an endless table. */
export const isTooLong = (part: string) => part.length > UNCUT_LENGTH;
