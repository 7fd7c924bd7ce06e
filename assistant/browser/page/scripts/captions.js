// The words that a person takes for a control's label, though nothing ties them to it. Known by where they stand.

const fieldSelector = `input:not([type=hidden], [type=button], [type=submit], [type=reset], [type=image]), select,
  textarea, [role=combobox], [role=checkbox], [role=radio], [role=switch], [role=slider], [role=spinbutton],
  [role=textbox], [contenteditable=true]`;

// The fields of a row all ask about the same neighbours. An answer holds until our script has returned.
function remembered(ask) {
  const answers = new Map();
  return (node) => {
    if (answers.size === 0) queueMicrotask(() => answers.clear());
    if (!answers.has(node)) answers.set(node, ask(node));
    return answers.get(node);
  };
}

// A slider's knob may be drawn by its style alone, and have no size of its own.
const isInSight = (field) =>
  isVisible(faceOf(field)) || (declaredRole(field) === "slider" && field.checkVisibility({ visibilityProperty: true }));

// Through shadow roots. Enough of them to tell one from several.
const fieldsIn = remembered((node) => {
  const found = [];
  const visit = (element) => {
    if (found.length >= 12) return false;
    if (!element.matches(fieldSelector) && !drawnSwitches.has(element)) return true;
    if (isInSight(element)) found.push(element);
    return false;
  };
  if (isElement(node) && visit(node)) walk(node, visit);
  return found;
});

const listSelector = "[role=tree], [role=listbox], [role=grid], [role=treegrid]";

// What is worked there and is no field: a tree, a row of buttons. The words above it are its own.
const workedIn = remembered((node) => {
  const found = [];
  const visit = (element) => {
    if (found.length >= 12 || element.matches("a[href], label")) return false;
    const isPressed = element.matches("button, [role=button], [tabindex]") || listening.has(element);
    if (!isPressed && !element.matches(listSelector) && styleOf(element).cursor !== "pointer") return true;
    if (isVisible(element)) found.push(element);
    return false;
  };
  if (isElement(node) && visit(node)) walk(node, visit);
  return found;
});

// Also of a text, and of an element that has no box of its own.
function extentOf(node) {
  if (isElement(node) && styleOf(node).display !== "contents") return boxOf(node);
  const range = new Range();
  range.selectNodeContents(node);
  const parts = isElement(node) ? childrenOf(node).slice(0, 20).map(extentOf) : [range.getBoundingClientRect()];
  const boxes = parts.filter((box) => box.width > 0);
  if (boxes.length === 0) return new DOMRect();
  const [left, top] = ["left", "top"].map((side) => Math.min(...boxes.map((box) => box[side])));
  const [right, bottom] = ["right", "bottom"].map((side) => Math.max(...boxes.map((box) => box[side])));
  return new DOMRect(left, top, right - left, bottom - top);
}

// Where `box` lies as seen from `from`. Empty for what is below it, or in line with it neither way.
function sideOf(box, from) {
  const sharesRow = Math.min(box.bottom, from.bottom) - Math.max(box.top, from.top) > 4;
  const sharesColumn = Math.min(box.right, from.right) - Math.max(box.left, from.left) > 4;
  if (sharesRow) return sharesColumn ? "over" : box.left < from.left ? "left" : "right";
  return sharesColumn && box.top < from.top ? "above" : "";
}

// The separate texts in a node: a title and its description are two. What is said on buttons and links, or to
// screen readers alone, is no caption; nor is a label that is tied to a field in sight.
const textsIn = remembered((top) => {
  const found = [];
  const isBlock = (node) => isElement(node) && styleOf(node).display !== "inline" && /\S/.test(wordsIn(node));
  const visit = (node) => {
    if (found.length >= 12) return;
    if (isElement(node)) {
      if (declaredRole(node) || node.matches("[aria-live], progress") || styleOf(node).display === "none") return;
      if (node.control && isVisible(faceOf(node.control))) return;
      const children = childrenOf(node).slice(0, 20);
      if (children.some(isBlock) || node.querySelector("label")) return children.forEach(visit);
      if (isOnlyLinks(node)) return;
    }
    const text = textOf(node);
    const box = /\p{L}/u.test(text) && text.length <= 120 && extentOf(node);
    if (!(box?.width > 1)) return;
    const isPressed = styleOf(isElement(node) ? node : parentOf(node)).cursor === "pointer";
    const label = closest(node, "label, legend");
    found.push({ text, box, isPressed, isLabel: Boolean(label), owner: label?.control });
  };
  visit(top);
  return found;
});

// As a menu is, before a search field.
function isOnlyLinks(node) {
  const links = node.matches("a[href]") ? [node] : [...node.querySelectorAll("a[href]")].slice(0, 50);
  const lettersOf = (each) => each.textContent.replace(/\P{L}/gu, "");
  return links.length > 0 && lettersOf(node) !== "" && links.map(lettersOf).join("") === lettersOf(node);
}

function siblingsOf(node, direction, most) {
  const found = [];
  for (let at = node[direction]; at && found.length < most; at = at[direction]) {
    if (isElement(at) ? !unread.has(at.localName) : at.nodeType === Node.TEXT_NODE && /\S/.test(at.data))
      found.push(at);
  }
  return found;
}

const isPainted = (element) => styleOf(element).backgroundColor !== "rgba(0, 0, 0, 0)";
const isFramed = (element) => parseFloat(styleOf(element).borderLeftWidth) > 0 || styleOf(element).boxShadow !== "none";

// The texts among the siblings of `at`, the likeliest first. Each has its `side`, and is `shared` when another
// field stands in between.
function textsAround(at, box, control) {
  const isTick = tickRoles.has(declaredRole(control));
  const neighbours = isTick ? ["previousSibling", "nextSibling"].flatMap((way) => siblingsOf(at, way, 1)) : [];
  const isOneOfMany = neighbours.flatMap(fieldsIn).some((each) => declaredRole(each) === declaredRole(control));
  // The buttons above several boxes to tick may be for all of them.
  const isAnothers = (each) => sideOf(boxOf(each), box) === "above" && (!isOneOfMany || each.matches(listSelector));
  // Past its own question stand the answers to another one, and beyond them that one's words.
  const isGroup = isTick && fieldsIn(at).length > 1;
  const isOthers = (each) => (control.type === "radio" && control.name ? each.name !== control.name : isGroup);
  const found = [];
  const gather = (direction, sides) => {
    const passed = new Map(); // by side: whether all fields on the way were of the control's group
    for (const sibling of siblingsOf(at, direction, isTick ? 24 : 8)) {
      if (direction === "previousSibling" && isElement(sibling) && isOnlyLinks(sibling)) break;
      const fields = fieldsIn(sibling);
      const side = fields.length > 0 && sideOf(extentOf(sibling), box);
      const isAnswered = found.some((text) => text.side === side) && fields.some(isOthers);
      const goesOn = passed.get(side) !== false && !isAnswered;
      if (side) passed.set(side, goesOn && fields.every((each) => goTogether(each, control, side)));
      const isBefore = isTick && !side && direction === "previousSibling";
      const worked = isBefore ? workedIn(sibling).filter(isAnothers) : [];
      for (const text of fields.length ? [] : textsIn(sibling)) {
        const side = sideOf(text.box, box) || (sideOf(extentOf(sibling), box) === "left" ? "left" : "");
        const isFar = side === "above" && !passed.has(side) && box.top - text.box.bottom > 100;
        const isButton = side === "above" && text.isPressed && !text.isLabel;
        const isTaken =
          (side === "above" && worked.some((each) => boxOf(each).top > text.box.bottom - 4)) ||
          (isTick && text.owner && text.owner !== control);
        if (sides.includes(side) && passed.get(side) !== false && !isFar && !isButton && !isTaken)
          found.push({ ...text, side, sibling, shared: passed.has(side) });
      }
      if (worked.length) passed.set("above", false);
    }
  };
  gather("previousSibling", ["left", "over", "above"]);
  // In a line of several fields, each has its words before it when the line ends with a field.
  const endsWithField = fieldsIn(siblingsOf(at, "nextSibling", 24).at(-1)).length > 0;
  // What comes later and yet stands above has been put there as its label.
  gather("nextSibling", isTick || !endsWithField ? ["over", "above", "right"] : ["over", "above"]);

  const order = isTick && !endsWithField ? ["right", "over", "left", "above"] : ["over", "left", "right", "above"];
  return order.flatMap((side) => nearestOf(found.filter((each) => each.side === side)));
}

// Whether one caption may stand for both: boxes of a group, or the parts of one line.
const goTogether = (other, control, side) =>
  tickRoles.has(declaredRole(control)) ? declaredRole(other) === declaredRole(control) : side === "left";

// The nearest sibling's texts and, should those be a description or a unit, the next one's.
function nearestOf(texts) {
  const [nearest, next] = new Set(texts.map((each) => each.sibling));
  const own = texts.filter((each) => each.sibling === nearest);
  const kind = (node) => (isElement(node) ? `${node.localName} ${attribute(node, "class")}` : "");
  if (!next || own.some((each) => each.isLabel || each.side === "right") || kind(next) === kind(nearest)) return own;
  const further = texts.filter((each) => each.sibling === next);
  return [...further.filter((each) => each.isLabel), ...own, ...further.filter((each) => !each.isLabel)];
}

// A unit, a prefix, a drawn placeholder or choice: it follows the field, lies in its frame, or is joined to it.
function isPartOfField({ side, box, sibling, isLabel }, at, atBox) {
  if (side === "right") return true;
  if (isLabel || side === "above") return false;
  const isSmallFrame = (each) => isElement(each) && boxOf(each).height <= 60 && isFramed(each);
  const isJoined = atBox.left - box.right < 20 && [sibling, sibling.firstElementChild].some(isSmallFrame);
  // A tag has the button that removes it in between.
  const isClose = atBox.left - box.right < 12 || Boolean(sibling.querySelector?.("button, [role=button]"));
  return side === "over" || isJoined || (lineage(at).slice(1, 4).some(isSmallFrame) && isClose);
}

// From the control outwards, the likeliest first. `shared`: it stands for other fields as well, as the question
// above a group of answers does. `minor`: see isPartOfField.
function* captionsOf(control) {
  const isTick = tickRoles.has(declaredRole(control));
  // Then the next words are the question that it answers, and what stands above them is about something else.
  const namesItself = isTick && Boolean(attribute(control, "aria-label") || tiedLabel(control));
  let box = boxOf(faceOf(control));
  let shared = false;
  for (const at of lineage(control).slice(0, 14)) {
    if (isPage(at)) return;
    const others = at === control ? [] : fieldsIn(at).filter((each) => !holds(each, control) && !holds(control, each));
    if (extentOf(at).width > 1 && at !== control) box = extentOf(at);
    if (!others.every((each) => goTogether(each, control, box.height <= 80 ? "left" : ""))) return;
    // It has become a piece of the page, in which the control is one thing of many.
    if (others.length === 0 && box.height > boxOf(faceOf(control)).height + 160) return;
    shared ||= others.length > 0;
    if (closest(parentOf(at), "label")?.control === control) continue;
    let isDone = false;
    for (const text of textsAround(at, box, control)) {
      const minor = !isTick && isPartOfField(text, at, box);
      yield { ...text, shared: shared || text.shared, minor };
      isDone ||= isTick ? shared || text.shared || namesItself || text.side === "above" : !minor;
    }
    if (isDone) return;
  }
}

// In a table whose rows say several things before their fields, what the row begins with.
function rowTitleOf(control) {
  const row = closest(control, "tr");
  // One that only lays out a form has no columns with a name.
  const hasColumns = [...(row?.closest("table")?.rows ?? [])]
    .slice(0, 3)
    .some((each) => each.querySelectorAll("th")[1]);
  const cells = hasColumns ? [...row.children] : [];
  const at = cells.findLastIndex((cell) => holds(cell, control));
  const run = [];
  for (const cell of cells.slice(0, Math.max(at, 0)).toReversed()) {
    const isField = fieldsIn(cell).length > 0;
    if (isField && run.length > 0) break;
    const text = isField ? "" : textOf(cell);
    if (/\p{L}/u.test(text)) run.unshift(text);
  }
  return run.length > 1 && run[0].length <= 120 ? run[0] : "";
}

// The one that is the control's alone.
const captionOf = remembered((control) => {
  const title = tickRoles.has(declaredRole(control)) ? "" : rowTitleOf(control);
  if (title) return title;
  let minor = "";
  for (const caption of captionsOf(control)) {
    if (caption.shared) break;
    if (!caption.minor) return caption.text;
    minor ||= opensList(control) || caption.side === "right" ? "" : caption.text;
  }
  return attribute(control, "placeholder") ? "" : minor;
});

const sharedCaptionOf = (control) => [...captionsOf(control)].find((each) => each.shared && !each.minor)?.text ?? "";

const groupSelector = "fieldset, [role=group], [role=radiogroup], [role=listbox], [role=tablist]";

// What the groups around a control call themselves.
function groupNamesOf(control) {
  const nameOfGroup = (group) =>
    group.localName === "fieldset" && group.querySelector(":scope > legend")
      ? textOf(group.querySelector(":scope > legend"))
      : textOfIds(group, "aria-labelledby") || attribute(group, "aria-label");
  const isGroup = (each) => each.matches(groupSelector);
  return lineage(control).slice(1, 10).filter(isGroup).map(nameOfGroup);
}

// A drawn select may keep the real field in itself, or just before it, where nobody can use it. What sends the form is
// none: it only follows a field that is hidden for now.
function keptField(control) {
  if (control.form && control.type === "submit") return undefined;
  const inside = control.querySelectorAll("input, select");
  const before = lineage(control)
    .slice(0, 3)
    .map((each) => each.previousElementSibling);
  const isKept = (field) => field?.labels?.length && (isInert(field) || !isVisible(field));
  return [inside.length === 1 && inside[0], ...before.filter((each) => each?.localName === "select")].find(isKept);
}

// A select or a date field may be drawn as a button. Any other button is not pressed for the words beside it.
function captionsAsField(control) {
  const kept = keptField(control);
  if (kept) return [{ text: tiedLabel(kept), isLabel: true }];
  const opens =
    control.matches("[aria-haspopup]:not([aria-haspopup=false])") ||
    looksLikeField(control) ||
    Boolean(momentOn(control));
  if (!opens && declaredRole(control)) return [];
  return [...captionsOf(control)].filter((each) => !each.minor && (opens || each.isLabel));
}

// What a button shows, and so sets: a "date", a "time", or neither.
function momentOn(button) {
  const text = /\d/.test(button.textContent) ? textOf(button) : "";
  if (!text || text.length > 30) return "";
  if (/^\d\d?[:.]\d\d( ?[ap]\.?m\.?)?$/i.test(text)) return "time";
  const words = text.match(/\p{L}+/gu) ?? [];
  const isDay = /^\d{4}-\d\d-\d\d$|^\d\d?([-/.])\d\d?\1\d{2,4}$/.test(text);
  return isDay || (/\d/.test(text) && words.some((word) => monthOfWord(word.toLowerCase()) >= 0)) ? "date" : "";
}

// A wide frame whose words keep to the left.
function looksLikeField(element) {
  const [box, [words]] = [boxOf(element), childrenOf(element).flatMap(textsIn)];
  if (box.width < 100 || box.height > 60 || ![element, element.firstElementChild].some((at) => at && isFramed(at)))
    return false;
  return Boolean(words) && words.box.left - box.left < 44 && styleOf(element).textAlign !== "center";
}

// A pill with a round knob at one end is a switch, also when it does not say so.
const drawnSwitches = new WeakSet();

// The middle of its knob, from its left edge; undefined for anything else.
function knobOf(element) {
  const box = boxOf(element);
  if (box.height < 12 || box.height > 40 || box.width < 1.4 * box.height || box.width > 4 * box.height) return;
  if (parseFloat(styleOf(element).borderTopLeftRadius) < box.height / 2 - 1 || textOf(element).length > 8) return;
  const drawn = ["::after", "::before"].map((part) => {
    const { left, width, height, transform, position } = getComputedStyle(element, part);
    const moved = parseFloat(left) + new DOMMatrix(transform).e;
    return position === "absolute" && new DOMRect(box.left + moved, 0, parseFloat(width), parseFloat(height));
  });
  const children = childrenOf(element).filter(
    (each) => isElement(each) && (isLayer(each) || (isPainted(each) && !textOf(element))),
  );
  const isKnob = (each) => each && Math.abs(each.width - each.height) < 5 && each.height >= 0.5 * box.height;
  const isAtAnEnd = (middle) => Math.abs(middle - box.width / 2) > 3;
  return [...children.map(boxOf), ...drawn]
    .filter(isKnob)
    .map((each) => each.left + each.width / 2 - box.left)
    .find(isAtAnEnd);
}

function isKnobOn(element) {
  const isRight = knobOf(element) > boxOf(element).width / 2;
  return styleOf(element).direction === "ltr" ? isRight : !isRight;
}
