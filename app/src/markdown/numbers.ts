// Markdown takes "74192." or "2024. It rained." for a list that begins there. Its numbers hang out to the left, where
// a narrow column cuts them, and count up by one whatever was written. So a line with a long number is text.
interface Node {
  type: string;
  ordered?: boolean;
  start?: number;
  value?: string;
  children?: Node[];
  position?: { start: { offset?: number } };
  data?: { hProperties: { style: string } };
}

const LONG_NUMBER = /^(\d{4,}|0\d+)[.)]/;
/** Of a list that goes on beyond 99. */
const ROOM = { hProperties: { style: "padding-inline-start: 3em" } };

const numberOf = (item: Node | undefined, source: string) =>
  /^\d+[.)]/.exec(source.slice(item?.position?.start.offset).slice(0, 12))?.[0] ?? "";

function asText(item: Node, source: string): Node[] {
  const number = { type: "text", value: `${numberOf(item, source)} ` };
  const [words, ...rest] = item.children ?? [];
  if (words?.type !== "paragraph") return [{ type: "paragraph", children: [number] }, ...(item.children ?? [])];
  return [{ ...words, children: [number, ...(words.children ?? [])] }, ...rest];
}

function visit(node: Node, source: string) {
  if (!node.children) return;
  node.children = node.children.flatMap((child) => {
    visit(child, source);
    if (!child.ordered || !child.children) return child;
    if (LONG_NUMBER.test(numberOf(child.children[0], source)))
      return child.children.flatMap((item) => asText(item, source));
    if ((child.start ?? 1) + child.children.length > 100) child.data = ROOM;
    return child;
  });
}

/** A plug-in of remark. */
export const remarkNumbers = () => (tree: Node, source: unknown) => visit(tree, String(source));
