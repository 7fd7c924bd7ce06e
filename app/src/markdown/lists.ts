// Markdown takes "74192." or "2024. It rained." for an entry of a list, also below another one. Its number would hang
// out to the left, where a narrow column cuts it, and count up by one whatever was written. So such a line is text.
interface Node {
  type: string;
  ordered?: boolean;
  start?: number;
  value?: string;
  children?: Node[];
  position?: { start: { offset?: number } };
  data?: { hName?: "span"; hProperties: { dir?: "auto"; style?: string; value?: number } };
}

const LONG_NUMBER = /^(\d{4,}|0\d+)[.)]/;
/** Of a list that goes on beyond 99. */
const ROOM = "padding-inline-start: 3em";

const numberOf = (item: Node, source: string) =>
  /^\d+[.)]/.exec(source.slice(item.position?.start.offset).slice(0, 12))?.[0] ?? "";

function asText(item: Node, source: string): Node[] {
  const number = { type: "text", value: `${numberOf(item, source)} ` };
  const [words, ...rest] = item.children ?? [];
  if (words?.type !== "paragraph") return [{ type: "paragraph", children: [number] }, ...(item.children ?? [])];
  return [{ ...words, children: [number, ...(words.children ?? [])] }, ...rest];
}

/** Each paragraph runs in its own direction. Not as a block, as elsewhere: WebKit would lose the entry's number. */
function turned(item: Node) {
  const span = { hName: "span" as const, hProperties: { style: "unicode-bidi: plaintext" } };
  for (const child of item.children ?? [])
    if (child.type === "paragraph") child.children = [{ type: "emphasis", data: span, children: child.children ?? [] }];
  return item;
}

/** The list, or what becomes of it where lines of it are text. Steps 1, 2 and 4 keep their numbers. */
function numbered(list: Node, source: string): Node[] {
  const out: Node[] = [];
  let entries: Node[] | undefined;
  let next = list.start ?? 1;
  // Who writes the same before each, "1." mostly, wants them counted.
  const counts = new Set(list.children?.map((item) => numberOf(item, source))).size === 1;
  for (const item of list.children ?? []) {
    const number = numberOf(item, source);
    if (LONG_NUMBER.test(number)) {
      out.push(...asText(item, source));
      entries = undefined;
      continue;
    }
    const written = number ? Number.parseInt(number, 10) : next;
    if (!entries) {
      entries = [];
      next = written;
      out.push({ ...list, start: written, children: entries, data: { hProperties: { dir: "auto" } } });
    } else if (written !== next && !counts) {
      next = written;
      item.data = { hProperties: { value: written } };
    }
    entries.push(turned(item));
    next++;
    if (next > 100) Object.assign(out.at(-1)?.data?.hProperties ?? {}, { style: ROOM });
  }
  return out;
}

function visit(node: Node, source: string) {
  if (!node.children) return; // leaves must not get the property
  node.children = node.children.flatMap((child) => {
    visit(child, source);
    if (child.type !== "list") return child;
    if (child.ordered) return numbered(child, source);
    child.data = { hProperties: { dir: "auto" } };
    child.children?.forEach(turned);
    return child;
  });
}

/** A plug-in of remark. A list's marks stand at the side where its first words begin. */
export const remarkLists = () => (tree: Node, source: unknown) => visit(tree, String(source));
