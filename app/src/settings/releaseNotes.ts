export interface NoteLine {
  kind: "heading" | "item" | "text";
  text: string;
}

const MOST_LINES = 40;
// The notes come from the network, and the patterns below take quadratic time on a line made to be slow.
const LONGEST_LINE = 2000;

const plain = (line: string) =>
  line
    .replace(/!\[[^\]]*\]\([^)]*\)/g, "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\*\*|__|`|<[^>]*>/g, "")
    .trim();

/** A release's Markdown as a few plain lines, without its pictures, links and tags. */
export function releaseNotes(markdown: string): NoteLine[] {
  const lines: NoteLine[] = [];
  for (const whole of markdown.split("\n")) {
    const [, hashes, bullet, rest = ""] =
      /^(?:(#{1,6})\s|([-*+])\s)?(.*)/.exec(whole.trim().slice(0, LONGEST_LINE)) ?? [];
    const text = plain(rest);
    if (!text) continue;
    if (lines.length === MOST_LINES) return [...lines, { kind: "text", text: "…" }];
    lines.push({ kind: hashes ? "heading" : bullet ? "item" : "text", text });
  }
  return lines;
}
