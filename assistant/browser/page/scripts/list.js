// The controls of the document, and their marks. A mark is an element, never a position.

const unclipped = { clipped: false, tucked: false, top: -Infinity, bottom: Infinity };

// Every control that a person could see, scrolling included, in the order of the document: the element, its box,
// and what its scrollers leave of the view (`top`, `bottom`).
function scanControls(top = document.documentElement) {
  const found = [];
  const visit = (element, around) => {
    if (unread.has(element.localName) || element === overlay) return;
    const style = styleOf(element);
    const role = declaredRole(element);
    if (style.display === "none" && element.localName !== "input") return;
    // Only what places an element cuts it off: for some that is a box further out.
    const placedBy = { fixed: unclipped, absolute: around.frame }[style.position];
    const within = placedBy ? { ...around, ...placedBy } : around;

    const pointer = style.cursor === "pointer";
    const place = found.length;
    const offer = () => {
      const face = faceOf(element);
      const box = boxOf(face);
      const isAway = within.clipped ? within.top >= within.bottom : box.right + scrollX <= 0;
      if (!isAway && !(within.tucked && face === element) && isVisible(face, box))
        found.splice(place, 0, { element, box, top: within.top, bottom: within.bottom });
    };
    if (role) offer();
    if (element.localName === "select" || (element.localName === "svg" && !pointer && !listening.has(element))) return;

    let inside = { ...within, pointer, control: within.control || Boolean(role) || Boolean(element.control) };
    if (style.overflowY !== "visible" && !/^(inline|contents)$/.test(style.display) && !isPage(element)) {
      const box = boxOf(element);
      const bottom = box.width < 1 ? box.top : box.bottom;
      const isShut = bottom - box.top < 1 || (within.clipped && within.top >= within.bottom);
      // What is scrolled out of sight keeps a sliver, to tell it from what is folded away.
      const from = Math.max(within.top, box.top);
      inside = {
        ...inside,
        clipped: true,
        tucked: within.tucked || (box.width <= 1 && box.height <= 1), // for screen readers alone
        top: from,
        bottom: isShut ? from : Math.max(from + 0.01, Math.min(within.bottom, bottom)),
      };
    }
    if (isClippedAway(style)) inside.tucked = true;
    if (style.position !== "static" || style.transform !== "none") {
      const { clipped, tucked, top, bottom } = inside;
      inside.frame = { clipped, tucked, top, bottom };
    }
    for (const child of childrenOf(element)) if (isElement(child)) visit(child, inside);

    // One line for a select that calls both its box and the field in it so.
    const isDoubled = role === "combobox" && found[place]?.element === element;
    if (isDoubled && found.slice(place + 1).some((each) => opensList(each.element))) found.splice(place, 1);
    // For a tab or an item that holds a link of the same words, where a press on the one is a press on the other.
    const isWrapper = role && found.length === place + 2 && found[place].element === element && !isField(element);
    if (isWrapper && isWrappedIn(found.at(-1), found[place])) found.pop();
    // And for a box to tick that keeps a real one in it.
    if (tickRoles.has(role) && element.hasAttribute("aria-checked") && found.length === place + 2) {
      if (found[place].element === element && tickRoles.has(found.at(-1).element.type)) found.pop();
    }
    if (inside.control || isPage(element)) return;
    const held = found.length - place;
    if (
      pointer && !around.pointer
        ? held === 0 || saysMoreThan(element, found.slice(place))
        : held === 0 && listening.has(element) && !(style.cursor.endsWith("-resize") && boxOf(element).width < 10)
    ) {
      if (held === 0 && knobOf(element)) drawnSwitches.add(element);
      if (pointer || boxOf(element).height < innerHeight / 2) offer();
    }
  };
  if (top) visit(top, { ...unclipped, frame: unclipped });
  return found;
}

const controlsIn = (top) => scanControls(top).map((each) => each.element);

// The button in the corner of a picture's link may have the only words in it, and yet does something else.
function isWrappedIn(inner, outer) {
  const [x, y] = [outer.box.x + outer.box.width / 2, outer.box.y + outer.box.height / 2];
  const isInMiddle = inner.box.left <= x && inner.box.right >= x && inner.box.top <= y && inner.box.bottom >= y;
  return isInMiddle && !isField(inner.element) && textOf(inner.element) === textOf(outer.element);
}

// Else it is only the wrapper of those controls.
function saysMoreThan(element, controls) {
  if (controls.length > 5 || controls.some((each) => isField(each.element))) return false;
  const said = controls.map((each) => textOf(each.element));
  const rest = said.reduce((text, words) => text.replace(words, ""), textOf(element)).trim();
  return rest !== "" && !said.some((words) => words.includes(rest));
}

// Groups of controls that read the same, by a key that is cheap for thousands of them.
function lookAlikes(controls) {
  const keyOf = (element) => {
    const words = attribute(element, "aria-label") || element.textContent.slice(0, 200).trim();
    return `${element.localName} ${attribute(element, "role")} ${words && !isField(element) ? words : nameOf(element)}`;
  };
  const groups = Map.groupBy(controls, keyOf);
  const holders = new Map(); // for a group: how many of its members each ancestor holds
  return {
    count: (element) => groups.get(keyOf(element))?.length ?? 1,
    // The largest piece of the page that holds this one and none of the others.
    rowOf(element) {
      const group = groups.get(keyOf(element));
      if (!(group?.length > 1)) return null;
      if (!holders.has(group)) holders.set(group, countHolders(group));
      return lineage(element)
        .slice(0, 9)
        .findLast((each) => holders.get(group).get(each) === 1);
    },
  };
}

function countHolders(elements) {
  const counts = new Map();
  for (const element of elements) {
    for (let at = element; at; at = parentOf(at)) {
      counts.set(at, (counts.get(at) ?? 0) + 1);
      if (counts.get(at) > 2) break; // those above it have been told twice
    }
  }
  return counts;
}

// Of a row that is half the form: what stands over that part of it.
function headingIn(row, element) {
  const headings = [...row.querySelectorAll("h1, h2, h3, h4, h5, h6, [role=heading], legend, caption")];
  const isBefore = (each) => each.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING;
  const heading = headings.findLast((each) => isBefore(each) && isVisible(each));
  return heading ? textOf(heading, element) : "";
}

function rowText(row, element) {
  if (!row) return "";
  const whole = textOf(row, element);
  const own = whole.length > 80 ? headingIn(row, element) || captionOf(element) || whole : whole;
  const saysMore = own && !/^(\d+ ){3}/.test(own) && !(isField(element) && own === tiedLabel(element));
  return cut(saysMore ? own : captionOf(element) || sharedCaptionOf(element), 80, "…");
}

const marks = new Map(); // by number: the element, and how it read when it was listed
const markNumbers = new WeakMap();
const descriptions = new WeakMap(); // of every control that a listing has met; null when it was not listed
let pressedLine = new WeakSet(); // the element that was pressed last, and what holds it

// One of a row of like things, which a list may use again for other content.
function isRepeated(element) {
  const shape = (each) => `${each.localName} ${each.childElementCount}`;
  return lineage(element)
    .slice(0, 5)
    .some((at) => {
      const before = at.previousElementSibling;
      const after = at.nextElementSibling;
      const neighbours = [before, before?.previousElementSibling, after, after?.nextElementSibling];
      return neighbours.filter((each) => each && shape(each) === shape(at)).length >= 2;
    });
}

// Whether a marked element still stands for what it was listed as.
function isSameThing(mark, element) {
  const row = mark.row?.deref();
  if (mark.row && !(row && holds(row, element))) return false;
  const [before, now] = [`${mark.name} ${mark.context}`, `${nameOf(element)} ${rowText(row, element)}`];
  if (before === now) return true;
  // Our own press may have counted something up.
  const withoutNumbers = (text) => text.replace(/[\d.,]+/g, "");
  if (pressedLine.has(row ?? element) && withoutNumbers(before) === withoutNumbers(now)) return true;
  return !row && !isRepeated(element);
}

// What a person reads as its label, when its name says something else.
function unsaidLabel(element, name) {
  const isNamedByIt = !element.hasAttribute("aria-label") && (tiedLabel(element) || captionOf(element));
  if (element.localName === "select" || (isField(element) && isNamedByIt)) return "";
  // Other words above it are as likely the heading of the form.
  const isSure = (each) => !each.minor && (each.isLabel || (!each.shared && isField(element) && each.side !== "above"));
  const label =
    tiedLabel(element) ||
    [...(isField(element) ? captionsOf(element) : captionsAsField(element))].find(isSure)?.text ||
    "";
  return plain(name).includes(plain(label)) ? "" : label;
}

function hintOf(element, name) {
  const date = dateOpenedBy(element);
  if (date) return `takes the date for ${JSON.stringify(cut(date, 60, "…"))}`;
  const fault = isField(element) && faultOf(element);
  if (fault) return `error: ${cut(fault, 100, "…")}`;
  const label = unsaidLabel(element, name);
  if (label) return `for ${JSON.stringify(cut(label, 60, "…"))}`;
  if (!isField(element)) {
    const shown = element.hasAttribute("aria-label") ? tidy(choiceIn(element, "")) : "";
    return /\p{L}{2}/u.test(shown) && !plain(name).includes(plain(shown))
      ? `reads ${JSON.stringify(cut(shown, 60, "…"))}`
      : "";
  }
  if (element.localName === "select")
    return `options: ${optionsText(
      [...element.options].map((option) => option.label),
      8,
    )}`;
  if (secretKind(element)) return rawValue(element) ? "filled" : "";
  const placeholder = tidy(attribute(element, "placeholder"));
  return placeholder && placeholder !== name && !rawValue(element) ? `e.g. ${cut(placeholder, 60, "…")}` : "";
}

function optionsText(labels, most) {
  const shown = labels.slice(0, most).map((label) => JSON.stringify(cut(tidy(label), 60, "…")));
  return labels.length > most ? `${shown.join(", ")} and ${labels.length - most} more` : shown.join(", ") || "nothing";
}

function describe(element) {
  const [role, name] = [roleOf(element), nameOf(element)];
  const ticks = tickRoles.has(role);
  const states = [
    ticks && rawValue(element),
    attribute(element, "aria-pressed") === "true" && "pressed",
    isRequired(element) && "required",
    isInvalid(element) && "invalid",
    // A flag or a star beside the name of a row is not the row.
    !name && !isField(element) && boxOf(element).width <= 48 && "an icon",
  ];
  return {
    role,
    name,
    value: ticks ? "" : cut(shownValue(element), 60, "…"),
    hint: hintOf(element, name),
    state: states.filter(Boolean).join(", "),
    disabled: isDisabled(element),
    readOnly: element.readOnly === true,
    expanded: attribute(element, "aria-expanded") === "true" || element.matches("details[open] > summary"),
    selected: attribute(element, "aria-selected") === "true",
  };
}

// `counter.next` is used up when the element needs a new mark.
function listItem(element, alikes, counter) {
  const item = describe(element);
  const description = JSON.stringify(item);
  const before = descriptions.get(element);
  descriptions.set(element, description);

  let id = markNumbers.get(element);
  if (!id || !isSameThing(marks.get(id), element)) {
    marks.delete(id);
    id = counter.next++;
    markNumbers.set(element, id);
  }
  const row = alikes.rowOf(element);
  const context = rowText(row, element);
  marks.set(id, { element: new WeakRef(element), name: item.name, row: row && new WeakRef(row), context });
  const hint = item.hint === `for ${JSON.stringify(context)}` ? "" : item.hint;
  return { ...item, hint, id, context, changed: Boolean(before) && before !== description };
}

const listOne = ({ ref, next }) => byRef(ref) && listItem(byRef(ref), lookAlikes(controlsIn()), { next });

function isNews(element) {
  const before = descriptions.get(element);
  return before === undefined || (before !== null && before !== JSON.stringify(describe(element)));
}

// Where it lies, and what it costs to list it: dialogs come first, then the view, then fields and what is near.
function place(control, view) {
  const { element, box } = control;
  const above = Math.max(view.top, control.top) - box.bottom;
  const below = Math.max(box.top - Math.min(view.bottom, control.bottom), box.left - innerWidth);
  const field = isField(element);
  if (above < 0 && below < 0) {
    const cost = closest(element, dialogSelector) ? 0 : field ? 1 : element.localName === "a" ? 3 : 2;
    return { element, field, where: "", cost };
  }
  return { element, field, where: below >= 0 ? "below" : "above", cost: (field ? 10 : 1e7) + Math.max(above, below) };
}

let lastListed = [];

function list({ next, limit, beyond, onlyNew, needs, top, bottom }) {
  const controls = scanControls();
  const hasInert = document.querySelector("[inert], :modal");
  const usable = hasInert ? controls.filter((each) => !isInert(each.element)) : controls;
  const wanted = usable.filter(({ element }) => (!onlyNew || isNews(element)) && (!needs || needsInput(element)));
  const placed = wanted.map((each) => place(each, { top: Math.max(top, 0), bottom: Math.min(bottom, innerHeight) }));
  const count = (where) => placed.filter((each) => each.where === where).length;
  const chosen = new Set(placed.toSorted((a, b) => a.cost - b.cost).slice(0, Math.min(limit, count("") + beyond)));

  const [alikes, counter] = [lookAlikes(usable.map((each) => each.element)), { next }];
  const listed = placed.filter((each) => chosen.has(each));
  const items = listed.map(({ element, ...rest }) => ({ ...listItem(element, alikes, counter), ...rest }));
  if (!needs) for (const { element } of usable) if (!descriptions.has(element)) descriptions.set(element, null);
  for (const [id, mark] of marks) if (!mark.element.deref()) marks.delete(id);
  lastListed = items.map((item) => item.id);

  return {
    ...about(),
    items,
    next: counter.next,
    total: placed.length,
    inView: count(""),
    above: count("above"),
    below: count("below"),
    fields: placed.filter((each) => each.field).length,
    scrollY,
    height: pageScroller()?.scrollHeight ?? 0,
    viewport: innerHeight,
  };
}
