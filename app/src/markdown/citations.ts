// Some models cite as 【3†L10-L12】.
interface Node {
  type: string;
  value?: string;
  children?: Node[];
}

const MARKER = /【(\d+)†[^【】]*】(?:\s*【\1†[^【】]*】)*/g;

export const withCitations = (text: string) => text.replace(MARKER, "[$1]");

function visit(node: Node) {
  if (node.type === "text" && node.value) node.value = withCitations(node.value);
  node.children?.forEach(visit);
}

/** A plug-in of remark: it sees the text once it is parsed, so code stays as it is and no link comes of it. */
export const remarkCitations = () => visit;
