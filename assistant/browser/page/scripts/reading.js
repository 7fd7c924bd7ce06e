// Links, fields, frames and scrolling.

const about = () => ({ url: cut(location.href, 8000), title: cut(document.title, 300) });
const go = ({ steps }) => history.go(steps);

function matching(selector) {
  const found = [];
  walk(document, (element) => void (element.matches(selector) && found.push(element)));
  return found;
}

function links({ limit }) {
  const found = [];
  for (const link of matching("a[href]")) {
    const text = isVisible(link) && cut(textOf(link), 120);
    if (text) found.push({ text, href: cut(URL.parse(attribute(link, "href"), document.baseURI)?.href ?? "", 2000) });
    if (found.length >= limit) break;
  }
  return found;
}

function fields({ limit }) {
  const found = [];
  for (const element of matching(
    "input:not([type=hidden]), textarea, select, button, [role=button], [contenteditable]:not([contenteditable=false])",
  )) {
    if (!isVisible(faceOf(element))) continue;
    const tag = CSS.escape(element.localName);
    const [id, type] = [attribute(element, "id"), attribute(element, "type")];
    const by = (name) => attribute(element, name) && `${tag}[${name}="${CSS.escape(attribute(element, name))}"]`;
    const selector = selectorOf(element, [id && `#${CSS.escape(id)}`, by("name"), by("type"), tag].filter(Boolean));
    const kind = type ? `${element.localName}/${cut(type, 20)}` : element.localName;
    if (selector) found.push({ selector, kind, label: cut(nameOf(element), 80), value: cut(shownValue(element), 60) });
    if (found.length >= limit) break;
  }
  return found;
}

// `own`: the elements that hold frames of our site.
function otherSites({ own }) {
  const isOwn = (frame) => frame.contentDocument || own.map(byRef).includes(frame);
  const isShown = (frame) => isVisible(frame) && boxOf(frame).width >= 20 && boxOf(frame).height >= 20;
  return queryAll("iframe, frame")
    .filter((frame) => !isOwn(frame) && isShown(frame))
    .slice(0, 50)
    .map(frameSite);
}

const pageScroller = () => document.scrollingElement ?? document.documentElement;
const scrolls = (element) =>
  element.scrollHeight > element.clientHeight + 4 &&
  element.clientHeight >= 60 &&
  /auto|scroll/.test(styleOf(element).overflowY);

function scrollers() {
  const found = [];
  for (const element of matching("*").filter((each) => each !== pageScroller() && scrolls(each))) {
    const [tag, id, first] = [CSS.escape(element.localName), attribute(element, "id"), element.classList[0]];
    const selector = selectorOf(
      element,
      [id && `${tag}#${CSS.escape(id)}`, first && `${tag}.${CSS.escape(first)}`, tag].filter(Boolean),
    );
    const label = cut(attribute(element, "aria-label") || attribute(element, "role"), 60);
    if (selector) found.push({ selector, label, height: element.scrollHeight, viewport: element.clientHeight });
    if (found.length >= 12) break;
  }
  return found;
}

const scrollerFor = (selector) => (selector ? queryAll(selector)[0] : pageScroller());

function scrollState(element) {
  const [position, height, viewport] = [Math.round(element.scrollTop), element.scrollHeight, element.clientHeight];
  return { position, height, viewport, atBottom: position + viewport >= height - 2 };
}

function scroll({ selector, amount, bottom, top }) {
  const element = scrollerFor(selector);
  if (!element) return null;
  const before = element.scrollTop;
  element.scrollTo({ top: bottom ? element.scrollHeight : top ? 0 : before + amount, behavior: "instant" });
  return { ...scrollState(element), moved: element.scrollTop !== before };
}

function textInView({ selector }) {
  const element = scrollerFor(selector);
  if (!element) return null;
  const view = element === pageScroller() ? { top: 0, bottom: innerHeight } : boxOf(element);
  return { ...scrollState(element), text: cut(readable(element, { folded: false, view }), 50_000) };
}

// `beside`: the page may not ask for it, and the driver is to try its own way.
async function fetchBytes({ address, limit }) {
  const url = URL.parse(address, document.baseURI);
  if (!/^(https?|blob|data):$/.test(url?.protocol)) return { failure: "that is no web address" };
  const response = await fetch(url, { credentials: "include" }).catch(() => null);
  if (!response)
    return url.protocol.startsWith("http") ? { beside: url.href } : { failure: "the page's own policy forbids it" };
  if (!response.ok) return { failure: `HTTP ${response.status}` };
  const pieces = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.length;
    if (size > limit) return { failure: "it is too large" };
    pieces.push(piece);
  }
  const reader = new FileReader();
  await new Promise((resolve) => {
    reader.onloadend = resolve;
    reader.readAsDataURL(new Blob(pieces));
  });
  return { data: String(reader.result).split(",")[1] ?? "" };
}
