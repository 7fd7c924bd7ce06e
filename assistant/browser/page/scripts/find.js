// Which element a target means. Of the frames' answers the driver takes those with the least rank.

const ranks = { given: 0, exact: 1, otherName: 2, beginning: 3, plainText: 4, hidden: 10 };

// Names are compared without case, accents, and the star or colon of a label.
const plain = (text) =>
  tidy(text.normalize("NFKD").replace(/\p{M}/gu, "").replace(/[‘’]/g, "'").toLowerCase()).replace(
    /\s*[*:…]+$|\s*\.\.\.$/,
    "",
  );
const squeezed = (text) => plain(text).replace(/[^\p{L}\p{N}]/gu, "");
const endsWord = (text, at) => !/[\p{L}\p{N}]/u.test(text[at] ?? " ");
const beginsWith = (text, start) =>
  text.startsWith(start) && (endsWord(text, start.length) || endsWord(start, start.length - 1));

function hasRole(element, wanted) {
  const role = roleOf(element);
  if (wanted === "textbox" || wanted === "input") return takesKeys(element);
  return role === wanted || (wanted === "combobox" && role === "select");
}

const isOnlyLabel = (element) => element.localName === "label" && !declaredRole(element);

function nameRank(element, target) {
  const form = target.loose ? squeezed : plain;
  const [name, wanted] = [form(nameOf(element)), form(target.name)];
  if (!wanted) return nameOf(element) === target.name.trim() ? ranks.exact : Infinity;
  if (name === wanted) return target.fill && isOnlyLabel(element) ? ranks.beginning : ranks.exact;
  const others = [attribute(element, "placeholder"), attribute(element, "title"), dateOpenedBy(element)];
  if (element.hasAttribute("aria-label") || element.hasAttribute("aria-labelledby") || element.labels?.length)
    others.push(textOf(element));
  if (target.fill && !declaredRole(element)) others.push(groupLabel(element));
  if (others.some((other) => other && form(other) === wanted)) return ranks.otherName;
  return beginsWith(name, wanted) ? ranks.beginning : Infinity;
}

// Those around which that text stands closest, in a piece of the page that holds none of the others.
function nearText(elements, near) {
  const wanted = plain(near);
  const holders = countHolders(elements);
  const distance = (element) => {
    const line = lineage(element).slice(0, 9);
    const own = line.filter((each) => holders.get(each) === 1 && !isPage(each));
    const texts = [...own.map((each) => plain(textOf(each, element))), plain(textBeside(element))];
    const isWhole = (text) =>
      text.includes(wanted) && (endsWord(text, text.indexOf(wanted) + wanted.length) || near.endsWith("…"));
    return texts.includes(wanted) ? 0 : texts.some(isWhole) ? 1 : Infinity;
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

// Leaves out those of several that nobody would mean.
function narrow(elements, target) {
  let left = elements;
  const prefer = (test) => {
    if (left.length > 1 && left.length <= 200 && left.some(test)) left = left.filter(test);
  };
  prefer((each) => !isInert(each));
  prefer((each) => closest(each, "[aria-modal=true]"));
  // Other dialogs hide the page behind them from screen readers.
  prefer((each) => !closest(each, "[aria-hidden=true]"));
  if (target.fill) prefer(isField);
  prefer((each) => !left.some((other) => other !== each && holds(each, other)));
  if (target.front) {
    prefer((each) => standing(each) === "front");
    prefer((each) => standing(each) !== "behind");
  }
  const leadsElsewhere = (each) => each.localName === "a" && /^(?!#|javascript:)./.test(attribute(each, "href"));
  return left.every((each) => leadsElsewhere(each) && each.href === left[0].href) ? left.slice(0, 1) : left;
}

// The innermost elements that say just this.
function elementsSaying(name) {
  const [wanted, found] = [plain(name), []];
  walk(document, (element) => {
    if (unread.has(element.localName) || element.localName === "select") return false;
    const own = childrenOf(element).filter((node) => node.nodeType === Node.TEXT_NODE);
    if (own.length && plain(own.map((node) => node.data.slice(0, 300)).join("")) === wanted) found.push(element);
  });
  return found;
}

const answer = (state, rank, elements) => ({
  state,
  rank,
  count: elements.length,
  matches: elements.slice(0, 12).map((element) => ({ ref: refOf(element) })),
});

function findByName(target) {
  const fits = (elements) =>
    target.role ? elements.filter((each) => hasRole(each, target.role.toLowerCase())) : elements;
  const near = (elements) => (target.near ? nearText(elements, target.near) : elements);
  const controls = scanControls().map((each) => each.element);
  const { best, elements } = least(fits(controls), (element) => nameRank(element, target));
  if (elements.length) {
    const left = narrow(near(elements), target);
    return left.length ? answer("found", best, left) : null;
  }
  // A page may listen far above what is pressed, and give no sign of it.
  const saying = elementsSaying(target.name);
  const bare = saying.filter((each) => isVisible(each) && !lineage(each).some((at) => declaredRole(at) || at.control));
  const texts = target.fill ? [] : near(fits(bare));
  if (texts.length) return answer("found", ranks.plainText, narrow(texts, target));
  const hidden = [
    ...saying,
    ...queryAll("input[aria-label], button[aria-label]").filter((each) => nameRank(each, target) === ranks.exact),
  ];
  const unseen = hidden.filter((each) => !isVisible(each));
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
  if (target.mark <= 0) return target.selector ? findBySelector(target) : findByName(target);
  const mark = marks.get(target.mark);
  const element = mark?.element.deref();
  if (!element?.isConnected || !isSameThing(mark, element)) return null;
  return answer(isVisible(faceOf(element)) ? "found" : "hidden", ranks.given, [element]);
}

function identify({ ref }) {
  const element = byRef(ref);
  const alikes = lookAlikes(scanControls());
  return {
    ...who({ ref }),
    same: alikes.count(element),
    context: rowText(alikes.rowOf(element), element),
    field: cut(attribute(element, "name") || attribute(element, "id"), 40),
  };
}
