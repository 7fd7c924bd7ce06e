// Makes the markup from a stranger's document harmless: it runs nothing and fetches nothing.

const FORBIDDEN =
  "script iframe frame frameset object embed applet link meta base form input button textarea select portal audio video source track".split(
    " ",
  );
const ADDRESSES = /^(src|srcset|srcdoc|href|xlink:href|action|formaction|poster|background|data|ping|cite|longdesc)$/;
const OWN_DATA = /^\s*(blob|data):/i;
const BULLETS: Record<string, string> = {
  "\uf0b7": "•",
  "\uf0a7": "▪",
  "\uf0d8": "➢",
  "\uf0fc": "✓",
  "\uf076": "❖",
  "\uf06e": "■",
  "\uf071": "❑",
  "\uf06c": "●",
  "\uf06f": "□",
};

export const isForbidden = (tag: string) => FORBIDDEN.includes(tag.toLowerCase());
export const leadsOutside = (address: string) => /^(https?|mailto):/i.test(address);

/** Symbol fonts keep their bullets in the private-use area, where other fonts have nothing. */
const withCommonBullets = (text: string) => text.replace(/[\uf000-\uf0ff]/g, (sign) => BULLETS[sign] ?? "•");

function resolveEscape(_: string, digits?: string, character = ""): string {
  const resolved = digits ? String.fromCodePoint(Math.min(Number.parseInt(digits, 16), 0x10ffff)) : character;
  // These would begin another escape, or end their string; no keyword has one.
  return /["'\\\n]/.test(resolved) ? `\\${resolved.charCodeAt(0).toString(16)} ` : resolved;
}

export function cleanStyle(css: string): string {
  return withCommonBullets(css.replace(/\\(?:([\da-f]{1,6})(?:\r\n|\s)?|(.))/gis, resolveEscape))
    .replace(/@import[^;]*;?/gi, " ")
    .replace(/url\((?!\s*["']?(?:blob|data):)[^)]*\)?/gi, "none")
    .replace(/(?<![\w-])(?:-webkit-)?(?:image-set|cross-fade|image|src|expression)\s*\(/gi, "disabled(")
    .replace(/(?:-moz-binding|behavior)\s*:/gi, "disabled:");
}

function cleanAttribute(element: Element, { name, value }: Attr) {
  const lower = name.toLowerCase();
  if (lower.startsWith("on")) element.removeAttribute(name);
  else if (element.localName === "a" && lower === "href") {
    if (!value.startsWith("#") && !leadsOutside(value)) element.removeAttribute(name);
  } else if (ADDRESSES.test(lower)) {
    if (!OWN_DATA.test(value) || element.localName === "a") element.removeAttribute(name);
  } else if (lower === "style" || element instanceof SVGElement) element.setAttribute(name, cleanStyle(value));
}

/** The element itself, and its own texts. */
export function cleanElement(element: Element) {
  for (const attribute of [...element.attributes]) cleanAttribute(element, attribute);
  if (element.localName === "style") element.textContent = cleanStyle(element.textContent);
  for (const child of element.childNodes) {
    if (child instanceof Text) child.data = withCommonBullets(child.data);
  }
  if (element.localName === "a" && leadsOutside(element.getAttribute("href") ?? "")) {
    element.setAttribute("target", "_blank");
    element.setAttribute("rel", "noopener noreferrer");
  }
}

export function cleanTree(root: ParentNode) {
  for (const element of root.querySelectorAll("*")) {
    if (isForbidden(element.localName)) element.remove();
    else cleanElement(element);
  }
}
