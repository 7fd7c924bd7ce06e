// Which element a target means. Of the frames' answers the driver takes those with the least rank.

const ranks = { given: 0, exact: 1, same: 2, otherName: 3, caption: 4, beginning: 5, plainText: 6, hidden: 10 };

// For what a page says, without case, accents, and the star or colon of a label.
const plain = (text) =>
  tidy(text.normalize("NFKD").replace(/\p{M}/gu, "").replace(/[‘’]/g, "'").toLowerCase()).replace(
    /\s*[*:…]+$|\s*\.\.\.$/,
    "",
  );

function hasRole(element, wanted) {
  const role = roleOf(element);
  if (wanted === "textbox" || wanted === "input") return takesKeys(element);
  return role === wanted || (wanted === "combobox" && role === "select");
}

const fitOfTarget = ({ name, fixed }) => (fixed ? fitToFixed(name) : fitTo(name));

function nameRank(element, target, fit = fitOfTarget(target)) {
  const own = fit(nameOf(element));
  if (own === nameFits.exact) return ranks.exact;
  if (own === nameFits.same) return ranks.same;
  const others = [attribute(element, "placeholder"), attribute(element, "title"), dateOpenedBy(element)];
  if (element.hasAttribute("aria-label") || element.hasAttribute("aria-labelledby") || element.labels?.length)
    others.push(textOf(element), tiedLabel(element));
  // A select may be called by its choice and its label together.
  if (isField(element) || element.hasAttribute("aria-haspopup"))
    others.push(...partsByIds(element, "aria-labelledby").map((part) => textOf(part)));
  if (others.some((other) => other && fit(other) <= nameFits.same)) return ranks.otherName;
  // "Passenger 1 name" was once written down as "Passenger".
  const isShortened = target.fill && isField(element) && !tickRoles.has(roleOf(element));
  if (target.fixed && /\p{Sc}\s?\d|\d\s?\p{Sc}/u.test(target.name) && showsNews(element)) {
    const price = /[-+−(]*(\p{Sc}\s?\d[\d.,]*|\d[\d.,]*\s?(\p{Sc}|%))\)*/gu;
    return fitToFixed(target.name.replace(price, " … "))(nameOf(element)) <= nameFits.same ? ranks.otherName : Infinity;
  }
  if (target.fixed) return isShortened && leadsToFigure(nameOf(element), target.name) ? ranks.beginning : Infinity;
  if (own === nameFits.begins) return ranks.beginning;
  const icon = iconWords.find((group) => group.includes(plain(target.name)));
  return icon && !isField(element) && icon.includes(plain(nameOf(element))) && !element.textContent.trim()
    ? ranks.beginning
    : Infinity;
}

// Those around which that text stands closest, in a piece of the page that holds none of the others. It is a record's
// own name: whole, unless it ends in "…", and the first in the record, unless it begins so. Of "Ann" and "Ann Smith"
// the other is another record, and so is the one that names Ann as its manager.
function nearText(elements, near) {
  const wanted = plain(near.replace(/^… /, ""));
  const isTimeOrPrice = /\p{Sc}|\d[:.,]\d/u.test(near); // which no record is called, though it may be known by it
  const isFirst = !near.startsWith("…") && !isTimeOrPrice;
  const holders = countHolders(elements);
  const cells = elementsSaying((text) => text === wanted).slice(0, 50);
  const isTitle = cells.some((cell) => closest(cell, `${headingSelector}, legend`));
  const fit = fitToFixed(near);
  const distance = (element) => {
    if (isField(element) && !recordAround(element, elements)) {
      if (titlesOf(element).some((title) => fit(title) <= nameFits.same)) return 0;
      if (isTitle) return Infinity; // that of another part of the form, whose own field may be folded away
    }
    const line = lineage(element).slice(0, 9);
    const alone = line.filter((each) => holders.get(each) === 1 && !isPage(each));
    // The last record of a list stands alone on the whole page, whose other texts are not about it.
    const record = alone.findLastIndex((each) => each.matches(recordSelector));
    const own = record < 0 ? alone : alone.slice(0, record + 1);
    if (isFirst && !isFirstIn(rowText(own.at(-1), element), wanted)) return Infinity;
    const texts = [...own.map((each) => plain(textOf(each, element))), plain(captionOf(element))];
    if (texts.includes(wanted) || own.some((each) => cells.some((cell) => holds(each, cell)))) return 0;
    const isHeld = (text) => {
      if (near.endsWith("…")) return text.includes(wanted);
      return isTimeOrPrice ? wordsBefore(text, wanted) : leadsToFigure(text, wanted);
    };
    return texts.some(isHeld) ? 1 : Infinity;
  };
  return least(elements, distance).elements;
}

function least(elements, measure) {
  const measures = elements.map(measure);
  const best = measures.reduce((a, b) => Math.min(a, b), Infinity);
  return { best, elements: best === Infinity ? [] : elements.filter((_, i) => measures[i] === best) };
}

// What is out of view lies neither in front nor behind: where the page is scrolled to must decide nothing.
function standing(element) {
  const box = boxOf(faceOf(element));
  const hit = elementAt(box.left + box.width / 2, box.top + box.height / 2);
  if (!hit) return "";
  if (!reaches(hit, element)) return "behind";
  const isRaised = (each) => each.matches(dialogSelector) || styleOf(each).position === "fixed";
  return lineage(element).some(isRaised) ? "front" : "";
}

// A dialog may say nothing of being modal. Its backdrop still dims the whole view.
function isBehindBackdrop(element) {
  const isWhole = (each) => styleOf(each).position === "fixed" && areaOf(each) > 0.9 * innerWidth * innerHeight;
  const edge = elementAt(0.01 * innerWidth, innerHeight / 2);
  const backdrop = lineage(edge).find(isWhole);
  if (!backdrop || holds(backdrop, element)) return false;
  if (!isPainted(edge) && !backdrop.querySelector(dialogSelector)) return false;
  return !closest(element, dialogSelector) && standing(element) !== "front";
}

// By a dialog. Some hide the page behind them from screen readers only.
const isShutOut = (element) =>
  isInert(element) || Boolean(closest(element, "[aria-hidden=true]")) || isBehindBackdrop(element);

// A small select or a box to tick beside a field to type in; or the field that a drawn select keeps under itself.
function isSideOf(part, main) {
  const [own, whole] = [part, main].map(faceOf).map(boxOf);
  if (sideOf(own, whole) === "over" && opensList(main) && !opensList(part)) return true;
  const isInLine = /left|right|over/.test(sideOf(own, whole));
  return takesKeys(main) && !takesKeys(part) && isInLine && whole.width > 1.5 * own.width;
}

// The two fields of a range, or the parts of a time, when the text has something for each: the first leads to all.
function arePartsFor(fields, text) {
  if (fields.length < 2 || fields.length > 7 || !fields.every((each) => areNeighbours(each, fields[0]))) return false;
  const moment = "\\d{4}-\\d\\d-\\d\\d([ T]\\d\\d?:\\d\\d( ?[ap]m)?)?";
  if (new RegExp(`^${moment}\\D{1,9}${moment}$`, "i").test(text)) return fields.length === 2;
  return (
    /^\d\d?:\d\d( ?[ap]m)?$/i.test(text) && ["hour", "minute"].every((kind, at) => kindOfPart(fields[at]) === kind)
  );
}

// Leaves out those of several that nobody would mean.
function narrow(elements, target) {
  let left = elements;
  const prefer = (test) => {
    if (left.length > 1 && left.length <= 200 && left.some(test)) left = left.filter(test);
  };
  prefer((each) => !isShutOut(each));
  prefer((each) => closest(each, "[aria-modal=true]"));
  if (target.fill) prefer(isField);
  // A box to tick has only borrowed the words of the link beside it.
  if (!target.fill) prefer((each) => !isField(each) || nameOf(each) !== captionOf(each));
  prefer((each) => !left.some((other) => other !== each && holds(each, other)));
  if (target.fill) prefer((each) => (codeBoxes(each)[0] ?? each) === each);
  if (target.fill) prefer((one) => left.every((each) => each === one || isSideOf(each, one)));
  const kind = /^\d{4}-\d\d-\d\d$/.test(target.option) ? "date" : /^\d\d?:\d\d/.test(target.option) && "time";
  if (target.fill && kind && left.every(momentOn)) prefer((each) => momentOn(each) === kind);
  if (target.fill && arePartsFor(left, target.option)) left = left.slice(0, 1);
  if (target.front) {
    prefer((each) => standing(each) === "front");
    prefer((each) => standing(each) !== "behind");
  }
  return left.every((each) => leadsElsewhere(each) && each.href === left[0].href) ? left.slice(0, 1) : left;
}

// The innermost elements whose own words pass the test.
function elementsSaying(test) {
  const found = [];
  walk(document, (element) => {
    if (unread.has(element.localName) || element.localName === "select") return false;
    const own = ownText(element);
    if (own && test(plain(own))) found.push(element);
  });
  return found;
}

// Not a word in the middle of its sentence, and not what a field holds.
function isLineOf(text, control) {
  const hasWords = (each) => childrenOf(each).some((node) => !isElement(node) && /\p{L}/u.test(node.data));
  if (isField(control) && !tickRoles.has(declaredRole(control)) && holds(control, text)) return false;
  return text === control || styleOf(text).display !== "inline" || !hasWords(parentOf(text));
}

// The controls that a caption stands for. `onlyFields`: something else has that very name.
function captionedBy(controls, target, onlyFields) {
  const fitOf = fitOfTarget(target);
  const costs = { [nameFits.exact]: 0, [nameFits.same]: 0, [nameFits.begins]: onlyFields ? Infinity : 1 };
  const fit = (text) => costs[fitOf(text)] ?? Infinity;
  const bestFit = (texts) => Math.min(...texts.map(fit));
  const said = (captions) => [...captions].map((each) => each.text);
  const measure = (control) => {
    if (!isField(control)) return onlyFields ? Infinity : bestFit(said(captionsAsField(control))) + 0.5;
    const isLabelled =
      !tickRoles.has(declaredRole(control)) &&
      labelsOf(control).some((each) => textOf(each, control) && isVisible(each));
    const ofGroup = bestFit(groupNamesOf(control)) + 0.25;
    // The question above several boxes stands nearest to the first of them.
    if (tickRoles.has(declaredRole(control)) && ofGroup < 1) return ofGroup;
    return Math.min(bestFit(isLabelled ? [] : said(captionsOf(control))), ofGroup);
  };
  return least(controls, measure).elements;
}

// Only these can have it as their caption. A page may have thousands of others.
function controlsNear(controls, name) {
  const lettersOf = (text) => nameWords(text).join("");
  const wanted = lettersOf(name);
  const isPart = (text) => {
    const said = /\p{L}/u.test(text) && lettersOf(text.slice(0, 300));
    return said && (said.startsWith(wanted) || wanted.startsWith(said));
  };
  const places = elementsSaying(isPart).slice(0, 50).map(extentOf);
  const isNear = ({ top }) => places.some((place) => top > place.top - 100 && top < place.bottom + 600);
  return controls.filter((each) => isNear(boxOf(faceOf(each))) || controls.length <= 100).slice(0, 300);
}

let namedOption = null; // what the last search found by the text to fill in

// Of several answers under one question, those that `text` names.
function optionAmong(options, text) {
  const wanted = plain(text);
  const fit = fitTo(text);
  if (!wanted || options.length < 2 || options.some((each) => isField(each) && !tickRoles.has(roleOf(each)))) return [];
  const names = options.map((each) => nameOf(each));
  const tests = [
    (name) => fit(name) <= nameFits.same,
    (name) => name.match(/[\d.]+/)?.[0] === wanted,
    (name) => !/\d$/.test(wanted) && fit(name) === nameFits.begins,
  ];
  const test = tests.find((each) => names.some(each));
  const isStar = (each) =>
    !tidy(choiceIn(each, "")) && roleOf(each) !== "checkbox" && sideOf(...[each, options[0]].map(faceOf).map(boxOf));
  const isRating = options.length >= 3 && options.length <= 10 && new Set(names).size === 1 && options.every(isStar);
  const fitting = options.filter((_, i) =>
    isRating ? wanted === `${i + 1}` : new Set(names).size > 1 && test?.(names[i]),
  );
  // A star may be a button around a box to tick.
  const ticks = fitting.filter((each) => tickRoles.has(declaredRole(each)));
  const named = ticks.length === 1 ? ticks : fitting;
  namedOption = named.length === 1 ? new WeakRef(named[0]) : null;
  return named;
}

function fillsCaptioned(all, target, onlyFields) {
  const controls = controlsNear(all, target.name);
  const captioned = captionedBy(controls, target, onlyFields);
  if (captioned.length === 1 && isField(captioned[0])) return captioned;

  const isUnder = (each) => {
    const captions = [each, closest(each, groupSelector)].flatMap((at) => (at ? [...captionsOf(at)] : []));
    return [...groupNamesOf(each), ...captions.map(({ text }) => text)].some((text) => isSameName(target.name, text));
  };
  const pressable = (each) => !isField(each) && wayToFill(each) !== "none" && isUnder(each);
  const takesText = captioned.some((each) => isField(each) && !tickRoles.has(roleOf(each)));
  const groups = [captioned, onlyFields || takesText ? [] : controls.filter(pressable)];
  for (const group of groups) {
    const options = optionAmong(group, target.option);
    if (options.length) return options;
  }
  // The entries of a list that is open stand under the same caption as its box.
  const hangs = (each) => !isField(each) && lineage(each).some((at) => isLayer(at) && !holds(at, captioned[0]));
  return captioned.filter((each) => !hangs(each));
}

const answer = (state, rank, elements) => ({
  state,
  rank,
  count: elements.length,
  matches: elements.slice(0, 12).map((element) => ({ ref: refOf(element) })),
});

// Those that are controls only because a press on them is passed on to what they label.
function labelsAmong(controls) {
  const named = controls.flatMap((each) => partsByIds(each, "aria-labelledby").filter((part) => !holds(part, each)));
  const isAround = (each, part) => holds(each, part) && textOf(each) === textOf(part);
  const isLabel = (each) => closest(each, "label") || named.some((part) => part.contains(each) || isAround(each, part));
  return new Set(controls.filter((each) => !declaredRole(each) && isLabel(each)));
}

// What a dialog calls so goes before what the page behind it does, even if that name fits better.
function findByName(target) {
  const controls = controlsIn();
  const best = findAmong(controls, target);
  if (best?.state !== "found" || !best.matches.every(({ ref }) => isShutOut(byRef(ref)))) return best;
  const inFront = findAmong(
    controls.filter((each) => !isShutOut(each)),
    target,
  );
  return inFront?.rank <= ranks.caption ? inFront : best;
}

function findAmong(all, target) {
  const fits = (elements) =>
    target.role ? elements.filter((each) => hasRole(each, target.role.toLowerCase())) : elements;
  const near = (elements) => (target.near ? nearText(elements, target.near) : elements);
  const found = (rank, elements) => {
    const left = inPlace(narrow(near(elements), target), target.place);
    return left.length ? answer("found", rank, left) : null;
  };
  const controls = fits(all);
  const fit = fitOfTarget(target);
  const byName = (candidates) => least(candidates, (element) => nameRank(element, target, fit));
  const labels = labelsAmong(controls);
  const direct = byName(controls.filter((each) => !labels.has(each)));
  const isFillable = (each) => isField(each) || dateOpenedBy(each) || each.hasAttribute("aria-haspopup");
  const isTaken = direct.best < ranks.caption;
  if (target.fill && !(isTaken && direct.elements.some(isFillable))) {
    const captioned = fillsCaptioned(
      controls.filter((each) => !labels.has(each)),
      target,
      isTaken,
    );
    if (captioned.length) return found(Math.min(direct.best, ranks.caption), captioned);
  }
  const { best, elements } = isTaken || labels.size === 0 ? direct : byName(controls);
  const options = target.fill && elements.length > 1 ? optionAmong(elements.filter(isField), target.option) : [];
  if (elements.length) return found(best, options.length ? options : elements);

  // One line of a control that says more, or a text for which the page listens far above and gives no sign of it.
  const saying = elementsSaying((text) => text.length < 2 * target.name.length + 20 && fit(text) <= nameFits.same);
  const shown = saying.filter((each) => isVisible(each) || styleOf(each).display === "contents");
  const owners = shown.map((each) => lineage(each).find((at) => declaredRole(at) || at.control));
  const owning = owners.map((each) => each?.control ?? each).filter((each, i) => each && isLineOf(shown[i], each));
  const isShortened = target.fixed && !target.fill; // which only the model may do, who sees what is there
  const said = isShortened ? [] : controls.filter((each) => owning.includes(each));
  if (said.length) return found(ranks.plainText, said);
  // A paragraph of an editor is pressed to put the caret there.
  const isFree = (owner) => !owner || owner.isContentEditable;
  const texts = target.fill ? [] : fits(shown.filter((each, i) => isFree(owners[i]) && isVisible(each)));
  if (texts.length) return found(ranks.plainText, texts);
  const hidden = [
    ...saying,
    ...queryAll("input[aria-label], button[aria-label]").filter((each) => nameRank(each, target) <= ranks.same),
  ];
  const unseen = shown.length ? [] : hidden.filter((each) => !isVisible(each));
  return unseen.length ? answer("hidden", ranks.hidden, unseen) : null;
}

function findBySelector(target) {
  let all;
  try {
    all = queryAll(target.selector);
  } catch (error) {
    return { state: "invalid", rank: ranks.given, detail: cut(error.message, 200) };
  }
  const visible = all.filter((each) => isVisible(faceOf(each)));
  if (visible.length) return answer("found", ranks.given, visible);
  return all.length ? answer("hidden", ranks.hidden, all) : null;
}

function find(target) {
  namedOption = null;
  if (target.mark <= 0) return target.selector ? findBySelector(target) : findByName(target);
  const mark = marks.get(target.mark);
  const element = mark?.element.deref();
  if (!element?.isConnected || !isSameThing(mark, element)) return null;
  return answer(isVisible(faceOf(element)) ? "found" : "hidden", ranks.given, [element]);
}

function identify({ ref }) {
  const element = byRef(ref);
  const alikes = lookAlikes(controlsIn());
  return {
    ...who({ ref }),
    same: alikes.count(element),
    context: rowText(alikes.rowOf(element), element),
    record: rowText(closest(element, recordSelector), element),
    field: cut(attribute(element, "name") || attribute(element, "id"), 40),
    holds: holdingsOf(fieldIn(element)),
    ...apartFromTwins(element),
  };
}
