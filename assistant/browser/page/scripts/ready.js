// Whether an element can be pressed, and where. A wrong press is worse than a refused one.

const pause = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
const nextTask = () => pause(0);
// A page that draws nothing calls no frame callback.
const nextFrame = () => Promise.race([new Promise(requestAnimationFrame), pause(250)]);

// Other animations are ornaments, and may never end.
const isTransition = ({ playState, effect }) => playState === "running" && effect?.getComputedTiming().endTime <= 1000;

// Whether a press on `hit` is one on the element, and on no other control that lies inside it or its label.
function reaches(hit, element) {
  if (!hit) return false;
  const faces = [element, faceOf(element), ...labelsOf(element)];
  const line = lineage(hit);
  const at = line.findIndex((each) => faces.includes(each));
  // A web component may take the presses for the control that it draws.
  if (hit === element.getRootNode().host && styleOf(element).pointerEvents === "none" && fills(element, hit))
    return true;
  if (at < 0) return (isField(element) && isDressing(hit, element)) || takesPressesFor(hit, element);
  const inner = line.slice(0, at).find((each) => each !== element && (declaredRole(each) || isFrame(each)));
  if (!inner || element.isContentEditable) return true;
  // A wrapper is pressed through the one control that fills it.
  return line[at] === element && (textOf(inner) === textOf(element) || fills(inner, element));
}

// The cell around a number, or a clock's face, which reads the place of a press on one of its numbers.
function takesPressesFor(hit, element) {
  const isCell = lineage(element).indexOf(hit) > 0 && boxOf(hit).width <= 60 && boxOf(hit).height <= 60;
  return (isCell && !declaredRole(element)) || Boolean(faceOfNumber.get(element)?.contains(hit));
}

const areaOf = (element) => boxOf(element).width * boxOf(element).height;
const fills = (inner, outer) => areaOf(inner) > 0.8 * areaOf(outer);

// A placeholder or a drawn choice that lies over a field, inside the field's own small box.
function isDressing(hit, field) {
  const box = lineage(field)
    .slice(1, 4)
    .find((each) => holds(each, hit));
  if (
    !box ||
    boxOf(box).height > boxOf(field).height + 40 ||
    box.querySelectorAll("input, select, textarea").length > 2
  )
    return false;
  const between = lineage(hit).slice(0, lineage(hit).indexOf(box));
  // A drawn select may lay the field to search it with over itself.
  const isItsSearch = (each) => each.localName === "input" && takesKeys(each) && opensList(field);
  return !between.some((each) => (declaredRole(each) && !isItsSearch(each)) || styleOf(each).position === "fixed");
}

// The middle first. A link that is wrapped has a box for each line.
function pointsOn(face) {
  const spots = [
    [0.5, 0.5],
    [0.25, 0.5],
    [0.75, 0.5],
    [0.04, 0.5],
    [0.5, 0.15],
    [0.5, 0.85],
    [0.1, 0.15],
    [0.9, 0.85],
  ];
  const points = [];
  for (const box of [...face.getClientRects()].slice(0, 4)) {
    const [left, right] = [Math.max(box.left, 0), Math.min(box.right, innerWidth)];
    const [top, bottom] = [Math.max(box.top, 0), Math.min(box.bottom, innerHeight)];
    if (right - left < 1 || bottom - top < 1) continue;
    for (const [x, y] of spots) points.push({ x: left + (right - left) * x, y: top + (bottom - top) * y });
  }
  return points;
}

const freePoint = (element) => pointsOn(faceOf(element)).find(({ x, y }) => reaches(elementAt(x, y), element));
const bringIntoView = (element, block) =>
  faceOf(element).scrollIntoView({ block, inline: "nearest", behavior: "instant" });

function scrollToFree(element) {
  // Many lists and calendars close when the page behind them scrolls.
  const first = lineage(element).some(isLayer) ? ["nearest"] : [];
  for (const block of [...first, "center", "end", "start", "center"]) {
    if (freePoint(element)) return;
    bringIntoView(element, block);
  }
}

// One frame after a transition has begun, its element has not moved yet: two frames are compared.
async function isStill(face) {
  await nextFrame();
  const before = boxOf(face);
  await nextFrame();
  const after = boxOf(face);
  return ["x", "y", "width", "height"].every((side) => Math.abs(before[side] - after[side]) < 0.5);
}

async function ready({ ref, attempt }) {
  const element = byRef(ref);
  if (!element?.isConnected) return { state: "gone" };
  if (!isVisible(faceOf(element))) return { state: "hidden" };
  if (isDisabled(element)) return { state: "disabled" };
  const reading = () =>
    isField(element) ? "" : `${nameOf(element)} ${isRepeated(element) ? textOf(parentOf(element)) : ""}`;
  const before = reading();

  // Whether a frame itself is in sight is its parents' to say.
  if (window !== top) bringIntoView(element, ["nearest", "center", "end", "start"][attempt % 4]);
  scrollToFree(element);
  const still = await isStill(faceOf(element));
  // Scrolling makes some lists use their rows again.
  if (!element.isConnected || (before !== reading() && isRepeated(element))) return { state: "gone" };
  if (!still) return { state: "moving" };

  const point = freePoint(element);
  if (point) return { state: "ready", ...point };
  const [middle] = pointsOn(faceOf(element));
  return middle ? coveredBy(elementAt(middle.x, middle.y), element) : { state: "outside" };
}

// The visible item of a menu in which a hidden element lies.
function hoverSpot({ ref }) {
  const item = lineage(byRef(ref)).find((each) => isVisible(each));
  const [point] = item && !isPage(item) && boxOf(item).height <= 120 ? pointsOn(item) : [];
  return point && holds(item, elementAt(point.x, point.y)) ? { state: "ready", ...point } : { state: "none" };
}

function contentOf(owner) {
  const [box, style] = [boxOf(owner), styleOf(owner)];
  const scale = box.width / owner.offsetWidth || 1;
  const left = box.left + (owner.clientLeft + parseFloat(style.paddingLeft)) * scale;
  return { left, top: box.top + (owner.clientTop + parseFloat(style.paddingTop)) * scale, bottom: box.bottom, scale };
}

function frameBox({ ref }) {
  const owner = byRef(ref);
  return owner && isVisible(owner) ? { ...contentOf(owner), viewport: innerHeight } : null;
}

function reachFrame({ ref, x, y }) {
  const owner = byRef(ref);
  if (!owner?.isConnected) return { state: "gone" };
  const content = contentOf(owner);
  const point = { x: content.left + x * content.scale, y: content.top + y * content.scale };
  const hit = elementAt(point.x, point.y);
  if (!hit) return { state: "outside" };
  return hit === owner ? { state: "ready", ...point } : coveredBy(hit, owner);
}

// What fades out can still be hit, but may no longer listen.
function isFadingOut(element) {
  const fades = (each) => isTransition(each) && each.effect.getKeyframes().at(-1)?.opacity === "0";
  return lineage(element).some((each) => each.getAnimations().some(fades));
}

// A layer may come under the pointer after the hit test. The press's first event decides: when it misses, the
// page gets none of them.
let guarded = null;
const pressedAt = new WeakMap(); // by element

// The pointer has just come to `x`, `y`: some icons are drawn anew under it, and a press on the old one is no click.
async function guard({ ref, x, y }) {
  await nextFrame();
  const element = byRef(ref);
  if (!element?.isConnected || isFadingOut(element)) return { armed: false };
  if (x !== undefined && !reaches(elementAt(x, y), element)) return { armed: false };
  const isTwin = isLike(element);
  const { top } = boxOf(element);
  guarded = { element, isTwin, top, missed: null, clicked: false, until: performance.now() + 3000 };
  pressedAt.set(element, performance.now());
  beforePress(element);
  pressedLine = new WeakSet(lineage(element));
  return { armed: true };
}

function isLike(element) {
  const [role, name] = [roleOf(element), nameOf(element)];
  return (other) => other.localName === element.localName && roleOf(other) === role && nameOf(other) === name;
}

// A list above may close as soon as the button goes down, and the element moves up from under the pointer: the click is
// not its own then. A field to type in has the focus all the same.
const hasSlipped = ({ element, top }, event) =>
  element.isConnected &&
  !takesKeys(element) &&
  Math.abs(boxOf(element).top - top) > 1 &&
  !reaches(event.composedPath()[0], element);

// `unheard`: the element is still there, or one like it in its place, and no click came of the press.
function unguard() {
  const { missed, clicked, element, isTwin, at } = guarded ?? { clicked: true };
  guarded = null;
  const isThere = () => element.isConnected || lineage(elementAt(at.clientX, at.clientY)).some(isTwin);
  return { missed: missed === true, unheard: missed === false && !clicked && isThere() };
}

for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click"]) {
  const inspect = (event) => {
    if (!guarded || !event.isTrusted || performance.now() > guarded.until) return;
    guarded.at ??= event;
    guarded.missed ??= !reaches(elementAt(event.clientX, event.clientY), guarded.element);
    if (type === "click") guarded.clicked = !hasSlipped(guarded, event);
    if (!guarded.missed) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener(type, inspect, { capture: true });
}
