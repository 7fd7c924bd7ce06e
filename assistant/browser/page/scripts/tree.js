// The document as it is drawn: through shadow roots and slots. All files of this folder share one scope.

const closedRoots = new WeakMap(); // by host
const listening = new WeakSet(); // elements with a press listener of their own

const rootOf = (element) => element.shadowRoot ?? closedRoots.get(element);
const styleOf = (element) => getComputedStyle(element);
const boxOf = (element) => element.getBoundingClientRect();
const attribute = (element, name) => element.getAttribute(name) ?? "";
const isElement = (node) => node?.nodeType === Node.ELEMENT_NODE;
const isFrame = (element) => element.localName === "iframe" || element.localName === "frame";
const isPage = (element) => element === document.body || element === document.documentElement;
const tidy = (text) => text.replace(/[\s\u200b]+/g, " ").trim();

// By code points: half an emoji is no text.
function cut(text, length, ending = "") {
  if (text.length <= length) return text;
  const characters = Array.from(text.slice(0, 2 * length + 2));
  return characters.length <= length ? text : characters.slice(0, length).join("") + ending;
}

function childrenOf(node) {
  const assigned = node.localName === "slot" ? node.assignedNodes() : [];
  if (assigned.length) return assigned;
  const children = [];
  for (let child = (rootOf(node) ?? node).firstChild; child; child = child.nextSibling) children.push(child);
  return children;
}

function parentOf(node) {
  const parent = node.parentNode;
  const closed = parent && closedRoots.get(parent);
  const slot = closed
    ? [...closed.querySelectorAll("slot")].find((each) => each.assignedNodes().includes(node))
    : node.assignedSlot;
  return slot ?? (parent instanceof ShadowRoot ? parent.host : isElement(parent) ? parent : null);
}

// The node itself first.
function lineage(node) {
  const line = [];
  for (let at = node; at; at = parentOf(at)) line.push(at);
  return line;
}
const holds = (outer, node) => lineage(node).includes(outer);
const closest = (node, selector) => lineage(node).find((each) => isElement(each) && each.matches(selector));

// `visit` answers false to leave out what the element holds.
function walk(node, visit) {
  for (const child of childrenOf(node)) if (isElement(child) && visit(child) !== false) walk(child, visit);
}

function allRoots() {
  const roots = [document];
  for (const root of roots) {
    for (const element of root.querySelectorAll("*")) if (rootOf(element)) roots.push(rootOf(element));
  }
  return roots;
}

// Those of the document itself first. Throws for a selector that is none.
const queryAll = (selector) => allRoots().flatMap((root) => [...root.querySelectorAll(selector)]);

function elementAt(x, y) {
  let found = document.elementFromPoint(x, y);
  while (found && rootOf(found)) {
    const inner = rootOf(found).elementFromPoint(x, y);
    if (!inner || inner === found || inner.getRootNode() !== rootOf(found)) return slotAt(found, x, y) ?? found;
    found = inner;
  }
  return found;
}

// A hit on slotted text is reported as one on the host.
function slotAt(host, x, y) {
  const range = new Range();
  for (const node of host.childNodes) {
    if (node.nodeType !== Node.TEXT_NODE) continue;
    range.selectNode(node);
    const box = range.getBoundingClientRect();
    if (x >= box.left && x <= box.right && y >= box.top && y <= box.bottom) return parentOf(node);
  }
  return null;
}

/** @returns {any} */
function focused() {
  let found = document.activeElement;
  while (found && rootOf(found)?.activeElement) found = rootOf(found).activeElement;
  return found;
}

function isVisible(element, box = boxOf(element)) {
  if (box.width <= 1 || box.height <= 1 || !element.checkVisibility({ visibilityProperty: true })) return false;
  // What is merely transparent may show under the pointer.
  return element.checkVisibility({ opacityProperty: true }) || styleOf(element).pointerEvents !== "none";
}

// Some lists are closed by that alone.
const isClippedAway = (style) => style.clipPath.startsWith("inset(100%");

function isInert(element) {
  const modal = [...document.querySelectorAll(":modal")].at(-1);
  return Boolean(closest(element, "[inert]") || (modal && !holds(modal, element)));
}

// Elements are known to the driver by number, and are not kept alive by that.
const references = new Map();
const referenceNumbers = new WeakMap();
function refOf(element) {
  if (!referenceNumbers.has(element)) {
    referenceNumbers.set(element, references.size + 1);
    references.set(references.size + 1, new WeakRef(element));
  }
  return referenceNumbers.get(element);
}
const byRef = (ref) => references.get(ref)?.deref();

// Elements that could have a closed shadow root. The driver is asked about each one once.
const askedAbout = new WeakSet();
function possibleHosts() {
  const hosts = [];
  walk(document, (element) => {
    if (hosts.length >= 200 || rootOf(element) || askedAbout.has(element)) return;
    const isEmpty =
      !element.firstElementChild && /^(div|span|section)$/.test(element.localName) && !element.textContent.trim();
    if (element.localName.includes("-") ? !element.matches(":defined") : !isEmpty) return;
    if (isEmpty && !(element.offsetWidth >= 30 && element.offsetHeight >= 12)) return;
    askedAbout.add(element);
    hosts.push(element);
  });
  return hosts.length ? hosts : null;
}

function takeRoots(roots) {
  for (const root of roots) closedRoots.set(root.host, root);
}

function takeListeners(nodes) {
  for (const node of nodes) if (isElement(node)) listening.add(node);
}

const takeOwner = ([owner]) => ({ ref: owner ? refOf(owner) : 0 });

// One that matches this element and no other. None can, for one deep in a shadow root.
function selectorOf(element, shortForms) {
  const isExact = (selector) => {
    const matches = element.getRootNode() === document ? document.querySelectorAll(selector) : queryAll(selector);
    return matches.length === 1 && matches[0] === element;
  };
  const id = attribute(element, "id");
  const short = shortForms.find(isExact);
  if (short) return short;
  if (id && isExact(`#${CSS.escape(id)}`)) return `#${CSS.escape(id)}`;
  let path = "";
  for (let at = element; at; at = at.parentElement) {
    const twins = [...at.parentNode.childNodes].filter((each) => each.localName === at.localName);
    const step = CSS.escape(at.localName) + (twins.length > 1 ? `:nth-of-type(${twins.indexOf(at) + 1})` : "");
    const anchored = `#${CSS.escape(attribute(at, "id"))} > ${path}`;
    if (path && attribute(at, "id") && isExact(anchored)) return anchored;
    path = path ? `${step} > ${path}` : step;
    if (isExact(path)) return path;
  }
  return "";
}
