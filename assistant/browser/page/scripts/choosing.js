// What a press on a field has opened, and what the widget shows of a choice. The lists themselves are entries.js.

// Of the latest fill: the `opener` that was pressed, its `value`, and how it read `before`, with which `choices`.
let choosing = { choices: [] };
let lastPopup = {}; // the one that was worked in last: its `layer`, and its `opener`

const ownText = (element) =>
  tidy(
    childrenOf(element)
      .map((node) => (node.nodeType === Node.TEXT_NODE ? node.data.slice(0, 300) : ""))
      .join(""),
  );

function isOutlined(element) {
  const style = styleOf(element);
  const isLine = parseFloat(style.borderBottomWidth) > 0 && !/^rgba\(.*, 0\)$/.test(style.borderBottomColor);
  return isLine || (style.boxShadow !== "none" && element.localName !== "input");
}

// The box that a person takes for the field: a bare input may share it with the chosen entries and an icon.
function widgetBox(field) {
  let box = field;
  if (field.localName !== "input") return box;
  const name = nameOf(field);
  for (const outer of lineage(field).slice(1, 6)) {
    if (isOutlined(box) || isPage(outer) || boxOf(outer).height > 160) break;
    const isLabel = (each) => ownText(each) === name && !isOutlined(outer) && !isLayer(layerOf(each, field) ?? each);
    const isForeign = (each) => each !== field && (each.localName === "input" || isLabel(each));
    const held = [outer, ...outer.querySelectorAll("*")].slice(0, 200);
    if (held.some((each) => isForeign(each) && isVisible(each) && !holds(box, each))) break;
    box = outer;
  }
  return box;
}

// The texts that stand in that box, one for each chosen entry.
function choicesOf(field) {
  const [box, name] = [widgetBox(field), nameOf(field)];
  const frame = boxOf(box);
  const isInside = (own) => own.height > 1 && own.top < frame.bottom - 2 && own.bottom > frame.top + 2;
  const isChoice = (each) => isInside(boxOf(each)) && !closest(each, "label, legend, [role=status], [role=log]");
  const texts = textHolders(box).slice(0, 50).filter(isChoice).map(ownText);
  const said = texts.filter((text) => /[\p{L}\p{N}]/u.test(text));
  const holdsItsLabel = said.length > 1 && isField(field) && field.localName !== "input";
  return holdsItsLabel ? said.filter((text) => text !== name) : said;
}

const readingOf = (field) =>
  secretKind(field) ? "" : cut((field.localName === "input" && field.value) || choicesOf(field).join(", "), 200, "…");

const isAmong = (choices, wanted) =>
  choices.some((text) => [text, ...text.split(",")].some((part) => plain(part) === plain(wanted)));

// A part of a list or a calendar that is about to be pressed.
function partOfPopup(element) {
  const opener = byRef(choosing.opener);
  const popup = opener && layerOf(element, opener);
  if (popup && isLayer(popup)) lastPopup = { layer: refOf(popup), opener: choosing.opener };
  choosing.part = refOf(element);
  return choosing.part;
}

// One that has faded out may still be laid out.
const isShowing = (element) =>
  Boolean(element?.isConnected) &&
  isVisible(element) &&
  element.checkVisibility({ opacityProperty: true }) &&
  !lineage(element).some((each) => isClippedAway(styleOf(each)));

function openPopup(opener = choosing.opener) {
  const popup = lastPopup.opener === opener && byRef(lastPopup.layer);
  if (!popup?.isConnected) return null;
  const drawn = (each) => (each.localName === "slot" ? parentOf(each) : each); // a slot has no size
  const texts = textHolders(popup).slice(0, 100).map(drawn);
  return (texts.length ? texts.some(isShowing) : isShowing(popup)) ? popup : null; // all entries may be chosen
}

// A select that is left may shrink, and move the next field away between the press and the release.
async function leaveLastList(field) {
  const [opener, now] = [byRef(lastPopup.opener), focused()];
  const popup = openPopup(lastPopup.opener);
  if (!popup || holds(popup, field) || holds(opener, field) || holds(field, now) || !holds(opener, now)) return;
  if (calendarMonths().length > 0) return;
  now.blur();
  await nextFrame();
}

// A list that has just been chosen from may be closing, and not say so yet.
async function comesToRest(popup) {
  const look = () => `${boxOf(popup).height} ${boxOf(popup).top} ${styleOf(popup).opacity}`;
  for (let waits = 0; waits < 30; waits++) {
    const before = look();
    await nextFrame();
    await nextFrame();
    if (look() === before && !popup.getAnimations({ subtree: true }).some(isTransition)) return;
  }
}

// Whether its list or calendar is open already: a second press would close it.
async function beginChoosing({ ref, date }) {
  const field = byRef(ref);
  await leaveLastList(field);
  if (openPopup(ref)) await comesToRest(openPopup(ref));
  // The two fields of a range share theirs.
  const beside = byRef(lastPopup.opener);
  const isShared = date && beside?.isConnected && beside !== field && areNeighbours(field, beside);
  const left = openPopup(ref) ?? (isShared ? openPopup(lastPopup.opener) : null);
  // Also of a list that was only just closing when the fill began: it opens again with the same entries.
  const own = left ?? (lastPopup.opener === ref ? byRef(lastPopup.layer) : null);
  choosing = { opener: ref, value: shownValue(field), before: readingOf(field), choices: choicesOf(field) };
  if (own) for (const each of [own, ...own.querySelectorAll("*")]) beforeFill.shown.delete(each);
  const says = attribute(field, "aria-expanded") === "true";
  const hasFocus = holds(field, focused()) && !isDisabled(field);
  const showsEntries = () => listsOf(field).some(isShowing) || entriesOf(field).length > 0;
  const isTyped = takesKeys(field) && !field.readOnly;
  if (!hasFocus) return { open: (Boolean(left) || (says && showsEntries())) && !isTyped };
  return { open: Boolean(left) || says || (date && calendarMonths().length > 0) };
}

// A select may have a field of that type in it.
const isSearchField = (field) =>
  (field.type === "search" && !closest(field, "[role=combobox]")) ||
  /^(q|query|search)$/i.test(attribute(field, "name")) ||
  Boolean(closest(field, "search, [role=search]"));

const suggests = (field) =>
  opensList(field) ||
  /list|both/.test(attribute(field, "aria-autocomplete")) ||
  Boolean(closest(parentOf(field), "[role=combobox]"));

const areNeighbours = (one, other) => Boolean(other) && Math.abs(boxOf(one).top - boxOf(other).top) < 8;

// What the press on a field has brought.
function opened({ ref, text, date, time, several }) {
  const own = byRef(ref);
  const now = focused();
  const canType = (each) => each && takesKeys(each) && !each.readOnly && isVisible(faceOf(each));
  const wasShown = (each) => each && beforeFill.shown.has(faceOf(each));
  const isOwn = now === own || (own && codeBoxes(own).includes(now));
  const came = now !== beforeFill.focus && (!wasShown(now) || !canType(own) || holds(own, now));
  let field = canType(now) && (isOwn || came) ? (isOwn ? own : now) : null;

  // An editor for code may take its keys by a tiny field.
  if (!field && own && isKeyhole(now) && belongsToEditor(own, now)) field = now;

  const months = date ? calendarMonths() : [];
  // The two fields of a range share theirs, which stays open.
  const isShared = (day) =>
    own && isShowing(day) && openPopup(lastPopup.opener)?.contains(day) && areNeighbours(own, byRef(lastPopup.opener));
  const isItsOwn = (day) => !beforeFill.shown.has(day) || !field || beforeFill.focus === own || isShared(day);
  const day = months.map((month) => month.days[14]).find(isItsOwn);
  const calendar = Boolean(day);
  const clock = time && showsClock();
  if (!field && !calendar && !clock && !canType(own)) {
    // A panel or a box with one field, which it has not focused.
    const isFresh = (each) => !wasShown(each) || (holds(own, each) && entriesOf(own).length === 0);
    const fresh = controlsIn().filter((each) => canType(each) && isFresh(each));
    if (fresh.length === 1) [field] = fresh;
    field?.focus();
  }
  // A text is written there, whatever the press has brought beside it: an editor's panels are no list to choose from. One
  // that hangs over the page and holds just that text is.
  const offered = entriesOf(own);
  const offers = (each) => isLayer(layerOf(each, own)) && isSameName(textOf(each), text);
  const isWritten = Boolean(field?.isContentEditable) && !suggests(field) && !offered.some(offers);
  const entries = isWritten ? [] : offered;
  const list = entries.length > 0;
  // From now on it is known as ours, and can be closed.
  if (calendar || list) partOfPopup(day ?? entries[0]);
  const isSelect = () => (list || suggests(own) || hidesSelect(parentOf(own))) && !isSearchField(own);
  const maySelect = Boolean(field) && !isWritten && (field !== own || isSelect());
  const isMissing = date ? !calendar : !clock && !list && (time || (several && opensList(own)));
  const button = isMissing && own?.isConnected && openingButton(own, { date, time });
  return {
    ...{ calendar, clock, list, maySelect },
    field: field && { ...who({ ref: refOf(field) }), code: editsCode(field) },
    isMac: /Mac/.test(navigator.platform),
    button: button && { ref: refOf(button) },
  };
}

// A field that makes a tag of what is typed: it is bare in a box that says so, or that holds tags to remove. What only
// speaks of Enter may send by it.
function takesTags(field) {
  const box = field.localName === "input" && widgetBox(field);
  if (!box || box === field || isSearchField(field)) return false;
  const markup = [...lineage(field).slice(0, lineage(field).indexOf(box) + 2)].map((each) => attribute(each, "class"));
  const isCalledSo = (text) => /\btags\b|\b(a|add|new) tag\b|\btag\W*$/i.test(text);
  return (
    [nameOf(field), attribute(field, "placeholder")].some(isCalledSo) ||
    /(^|[^a-z])(input-?)?(tag|chip|token)s?(-?(input|box|field)|[^a-z]|$)/i.test(markup.join(" "))
  );
}

// The field in whose box a tag stands.
function fieldOfTag(tag) {
  const inputs = lineage(tag)
    .slice(1, 4)
    .flatMap((box) => [...box.querySelectorAll("input")].slice(0, 3));
  return inputs.find((input) => takesKeys(input) && takesTags(input) && holds(widgetBox(input), tag));
}

// What there is to do about typed text that no entry was picked for.
function afterTyping({ ref }) {
  const field = byRef(ref);
  if (!field?.isConnected || field.localName !== "input" || passwordFields.has(field)) return {};
  const texts = entriesOf(field).map((entry) => textOf(entry));
  const tags = takesTags(field) || texts.some((text) => /^press (enter|return) to (add|create)\b/i.test(text));
  if (isSearchField(field)) return { tags };
  const hangs = (entry) =>
    entry.matches(entrySelector) || lineage(entry).some((each) => isLayer(each) && !holds(each, field));
  const offers = entriesOf(field).filter((entry) => hangs(entry) && isOffer(entry));
  const creates = texts.find((text) => /^(add|create)\b/i.test(text) && text.includes(field.value)) ?? "";
  return { offers: offers.length > 0, tags, creates, typed: field.value !== "" };
}

// Of a list that stays open beside an emptied field, Enter takes the entry in front.
function enterChooses({ ref }) {
  const field = byRef(ref);
  const isEmpty = Boolean(field?.isConnected) && takesKeys(field) && !tidy(field.value ?? field.textContent);
  const isClosed = attribute(field, "aria-expanded") === "false"; // what is drawn since then is the choice
  return { chooses: isEmpty && !isClosed && entriesOf(field).some(isOffer) };
}

// A drawn select forgets what was typed when its field is left. Its list may have a field of its own to search with.
async function keepsTyped({ ref }) {
  const field = byRef(ref);
  const isSearch = field !== byRef(choosing.opener) && holds(openPopup(), field);
  const typed = field.value;
  field.blur();
  for (let waits = 0; waits < 6 && field.value === typed; waits++) await pause(50);
  const kept =
    (field.value === typed && isShowing(field) && !isSearch) ||
    isAmong(choicesOf(byRef(choosing.opener) ?? field), typed);
  if (kept) field.focus();
  return { kept };
}

// "3 selected", and then "2 selected". At "1 selected" the last one goes, and its mark with it. One that is marked only
// now was chosen: "24 hotels" are fewer by that.
function countsFewer(before, now, entry) {
  const isNew = !choosing.marked && isShowing(entry) && isMarked(entry) && !isInFront(entry, byRef(choosing.opener));
  if (isNew) return false;
  const [many, fewer] = [before, now].map((text) => Number(/\d+/.exec(text)?.[0] ?? 0));
  const isSameText = before.replace(/\d+/g, "") === now.replace(/\d+/g, "");
  return fewer < many && (isSameText || (choosing.marked && isShowing(entry) && !isMarked(entry)));
}

// What the widget makes of the entry that was pressed. `ignored`: nothing shows that it was. `dropped`: it was chosen
// already, and the press has taken it out; `again` is where to press for it once more.
async function afterPick({ ref, picked }) {
  typedIn = null; // no suggestions are on their way any more
  await nextTask();
  const [opener, field, entry] = [choosing.opener, ref, choosing.part].map(byRef);
  const readings = [opener, field].filter(isShowingField).map(readingOf);
  const [first] = wordsOf(picked);
  const shown = readings.find((reading) => wordsOf(reading).includes(first));
  if (shown !== undefined && openPopup()) await comesToRest(openPopup());
  const reading = isShowingField(opener) ? readingOf(opener) : null;
  const isSame = reading === choosing.before && field?.value === choosing.typed;
  const dropped =
    reading !== null &&
    ((choosing.had && !isAmong(choicesOf(opener), choosing.had)) ||
      (shown === undefined && countsFewer(choosing.before, reading, entry)));
  return {
    value: shown ?? readings[0] ?? "",
    shows: shown !== undefined || readings.length === 0,
    ignored: isSame && isField(opener) && isShowing(entry) && !isMarked(entry),
    dropped: Boolean(dropped),
    again: dropped && isShowing(entry) ? { ref: choosing.part } : null,
  };
}
const isShowingField = (field) => Boolean(field?.isConnected) && isVisible(widgetBox(field));

// Whether a fill that was refused has left another text in the field. A mask goes when the field is left.
async function leftBehind({ leave }) {
  const field = byRef(choosing.opener);
  if (leave && field === focused()) field?.blur();
  await nextFrame();
  const value = isShowingField(field) && takesKeys(field) ? shownValue(field) : choosing.value;
  return { changed: value !== choosing.value, value, wasEmpty: choosing.value === "" };
}

// The button of a popup that keeps a choice to itself until then. What may send a form is none.
function confirmButton() {
  const [popup, opener] = [openPopup(), byRef(choosing.opener)];
  if (!popup || !opener) return null;
  const anyLanguage =
    "确定|确认|確定|完成|決定|확인|применить|готово|ubernehmen|anwenden|fertig|valider|appliquer|aceptar|aplicar|conferma|applica|toepassen";
  const words = new RegExp(`^(ok|apply|done|${anyLanguage}${isField(opener) ? "|select|set|choose|confirm" : ""})$`);
  const confirms = (each) => !isField(each) && !each.matches(entrySelector) && words.test(plain(nameOf(each)));
  const buttons = scanControls(popup).filter(({ element }) => confirms(element) && !isUnavailable(element));
  // That of a clock comes after the one of its calendar.
  const last = buttons.at(-1);
  return last && buttons.length <= 2 ? { ref: refOf(last.element), more: buttons.length > 1 } : null;
}

// Of what a fill has opened and failed in. Some lists take the entry in front when their field is left. Escape would
// also close a dialog around them.
function mayEscape({ ref }) {
  const field = byRef(ref);
  const isFresh = (each) => isLayer(each) && !beforeFill.shown.has(each) && !holds(each, field);
  const isOpen = () => entriesOf(field).length > 0 || Boolean(openPopup()) || lineage(focused()).some(isFresh);
  return { escape: Boolean(field) && !closest(field, dialogSelector) && isOpen() };
}

// While our popup is open: a point at which there is only the background of what holds the element.
function blankSpot({ ref }) {
  const [element, popup] = [byRef(ref), openPopup(lastPopup.opener)];
  if (!element || !popup || holds(popup, element)) return { state: "none" };
  const dialog = closest(element, dialogSelector);
  const isPlain = (each) => !declaredRole(each) && !each.control && styleOf(each).cursor !== "pointer";
  const isBlank = (hit) =>
    hit && holds(hit, element) && holds(hit, byRef(lastPopup.opener)) && lineage(hit).every(isPlain) && !ownText(hit);
  // What dims the page behind the popup, and belongs to it.
  const isBackdrop = (hit) =>
    hit &&
    holds(parentOf(popup), hit) &&
    !textOf(hit) &&
    /^(button)?$/.test(declaredRole(hit)) &&
    areaOf(hit) > 0.9 * innerWidth * innerHeight;
  const area = dialog ? boxOf(dialog) : new DOMRect(0, 0, document.documentElement.clientWidth, innerHeight);
  for (const across of [0.99, 0.01, 0.75, 0.25]) {
    for (const down of [0.5, 0.2, 0.8]) {
      const [x, y] = [area.x + across * area.width, area.y + down * area.height];
      const hit = elementAt(x, y);
      if (isBackdrop(hit) || (isBlank(hit) && (!dialog || holds(dialog, hit))))
        return { state: "ready", x, y, ref: refOf(hit) };
    }
  }
  return { state: "none" };
}
