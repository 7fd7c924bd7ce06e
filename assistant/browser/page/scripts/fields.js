// What filling needs to know about a field. The keys themselves are the driver's.

let beforeFill = { shown: new WeakSet(), focus: null };
let typedIn = null; // the field that got keys last

// The field that is drawn in place of one that lies outside the page.
function drawnFieldFor(element) {
  if (element.localName !== "textarea" || !opensList(element) || boxOf(element).right + scrollX > 0) return null;
  const drawn = [...parentOf(element).querySelectorAll("input")].filter((each) => takesKeys(each) && isVisible(each));
  return drawn.length === 1 ? drawn[0] : null;
}

// An editor for code may keep a field for input methods, which takes nothing itself.
const isIdle = (field) =>
  field.localName === "textarea" && field.readOnly && attribute(field, "aria-hidden") === "true";

// A label, or the wrapper of one field, stands for that field.
function fieldIn(element) {
  const drawn = drawnFieldFor(element);
  if (drawn) return drawn;
  if (isIdle(element)) return drawnEditor(element) ?? element;
  if (isField(element) || declaredRole(element)) return element;
  const inner = controlsIn(element).filter((each) => isField(each) && !isIdle(each));
  return element.control ?? (inner.length === 1 ? inner[0] : (fieldOfTag(element) ?? element));
}

// Of a rating, all stars up to the chosen one may say that they are checked.
const isLitStar = (star) =>
  roleOf(star) === "radio" && [star, star.nextElementSibling].every((each) => each && isTicked(each));

function wayToFill(element) {
  const role = roleOf(element);
  // An entry of a list that is still open may leave it when chosen, and so never shows as ticked.
  if (
    element === namedOption?.deref() &&
    role === "option" &&
    holds(openPopup(lastPopup.opener), element) &&
    !isTicked(element)
  )
    return "pick";
  if (element === namedOption?.deref())
    return (tickRoles.has(role) || toggleState(element)) && !isLitStar(element) ? "answer" : "pick";
  if (role === "select") return "select";
  if (role === "input/file") return "file";
  if (tickRoles.has(role) || toggleState(element)) return "tick";
  if (element.localName === "input" && valueTypes.has(element.type) && !element.readOnly) return "value";
  if (takesKeys(element) && !element.readOnly) return "keys";
  if (role === "slider" || (role === "spinbutton" && element.hasAttribute("aria-valuenow"))) return "slide";
  // A range knows no read-only: the page sets it by its handle.
  if (element.type === "range" || bareSlider(element)) return "slide";
  // Pressing these would do something, and open nothing.
  const submits = element.form && (attribute(element, "type") === "submit" || element.type === "image");
  const acts =
    !isField(element) &&
    /^(pay|buy|order|place|purchase|book|confirm|submit|send|delete|remove)\b/i.test(nameOf(element));
  return submits || (role === "link" && leadsElsewhere(element)) || acts ? "none" : "press";
}

function shownElements() {
  const shown = [];
  walk(document, (element) => {
    if (unread.has(element.localName)) return false;
    const style = styleOf(element);
    if (style.display === "none" || isClippedAway(style)) return false;
    if (isVisible(element)) shown.push(element);
  });
  return shown;
}

// Without the field's own list, which may be open already.
function shownBesides(field) {
  const popups = attribute(field, "aria-expanded") === "true" ? listsOf(field).map((list) => layerOf(list, field)) : [];
  const own = popups.filter((popup) => popup && isLayer(popup));
  return shownElements().filter((each) => !own.some((popup) => popup.contains(each)));
}

function prepareFill({ ref }) {
  const field = fieldIn(byRef(ref));
  beforeNextFill(field);
  const way = wayToFill(field);
  if (way === "keys" || way === "press") beforeFill = { shown: new WeakSet(shownBesides(field)), focus: focused() };
  const kind = secretKind(field);
  const line = way === "keys" && field.localName === "input" && !kind ? { line: field.value } : {};
  return { ref: refOf(field), way, type: attribute(field, "type").toLowerCase(), kind, ...line };
}

// Later, so that a dialog which the page raises does not hold our answer up. The events follow the change at once:
// a framework that draws the field anew, as it may on focus, puts the old value back.
function changeSoon(field, change) {
  field.focus();
  setTimeout(() => {
    change();
    field.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    field.dispatchEvent(new Event("change", { bubbles: true }));
  });
}

// Of a text that may name several choices.
const partsOf = (text) =>
  text
    .split(/[,;\n]/)
    .map(tidy)
    .filter(Boolean);

function chooseOption({ ref, label, whole }) {
  const select = byRef(ref);
  const options = [...select.options].filter((option) => !option.matches(":disabled"));
  const named = (text) => optionNamed(options, text, whole);
  const several = select.multiple && !named(label) ? partsOf(label).map(named) : [named(label)];
  if (several.length === 0 || !several.every(Boolean)) {
    return { taken: false, options: optionsText(optionNames(options), 30) };
  }
  changeSoon(select, () => {
    for (const option of several) option.selected = true;
  });
  const chosen = select.multiple ? options.filter((option) => option.selected || several.includes(option)) : several;
  const value = chosen.map((option) => tidy(option.label)).join(", ");
  return { taken: true, value: secretKind(select) ? "" : cut(value, 200, "…") };
}

const optionNames = (options) =>
  namesApart(
    options.map((option) => option.label),
    (at) => options[at].value,
    (at) => tidy(closest(options[at], "optgroup")?.label ?? ""),
  );

function optionNamed(options, label, whole) {
  const [fit, names] = [fitTo(label), optionNames(options)];
  const { best, elements: places } = least([...names.keys()], (at) => fit(names[at]));
  if (best <= nameFits.same) return options[places[0]];
  const only = places.length === 1 && !whole ? options[places[0]] : null;
  return options.find((option) => option.value === label) ?? only;
}

// "2027-01-05 8:22 PM" as 2027-01-05T20:22.
function withTimeOfDay(value, before) {
  const [minutes] = timesNamed(value);
  const pad = (number) => String(number).padStart(2, "0");
  const time = `${before}${pad(Math.floor(minutes / 60))}:${pad(minutes % 60)}`;
  return minutes === undefined ? value : value.replace(/[ T]*\d?\d:\d\d(:00)?\s*([ap]\.?m\.?)?$/i, time);
}

function setValue({ ref, value }) {
  const field = byRef(ref);
  const wanted = withTimeOfDay(value, field.type === "datetime-local" ? "T" : "");
  const trial = field.cloneNode();
  trial.value = wanted;
  const isSame = { range: Number(trial.value) === Number(wanted), color: trial.value === wanted.toLowerCase() };
  const taken = isSame[field.type] ?? (trial.value !== "" || wanted === "");
  if (taken) changeSoon(field, () => (field.value = wanted));
  return { taken, value: (taken ? trial : field).value };
}

function focus({ ref }) {
  const field = fieldIn(byRef(ref));
  stayAt(field);
  return { kept: holds(field, focused()) };
}

// What a key would press: the element that has the focus or, for Enter in a field, its form's first button.
function pressedByKey({ key }) {
  const now = focused();
  if (!now || isPage(now)) return null;
  const sends = (each) => each.form === now.form && (each.type === "submit" || each.type === "image");
  const sendsForm = key === "Enter" && now.form && now.localName !== "textarea" && roleOf(now) !== "button";
  return { ref: refOf((sendsForm && queryAll("button, input").find(sends)) || now) };
}

// The boxes of a code, one for each character; none for any other field.
function codeBoxes(field) {
  const isBox = (each) =>
    each.localName === "input" &&
    (each.maxLength === 1 ||
      (boxOf(each).width < 70 && /one-time-code|numeric/.test(`${each.autocomplete} ${each.inputMode}`)));
  if (!isBox(field)) return [];
  const groups = lineage(field)
    .slice(1, 5)
    .map((each) => [...each.querySelectorAll("input")].filter(isBox));
  return groups.find((boxes) => boxes.length >= 3) ?? [];
}

function keepsFocus({ ref }) {
  const [field, now] = [byRef(ref), focused()];
  const isRedrawn = !field?.isConnected && now && takesKeys(now) && nameOf(now) === typedIn?.name;
  if (isRedrawn) references.set(ref, new WeakRef(now));
  if (isRedrawn || !field) return { kept: Boolean(isRedrawn) };
  return { kept: field === now || (field.isContentEditable && field.contains(now)) || codeBoxes(field).includes(now) };
}

// What an editor still holds after a Backspace, without the words that it shows when it is empty.
async function restOf(editor) {
  const fixed = [...editor.querySelectorAll("[contenteditable=false]")];
  const rest = () => fixed.reduce((text, each) => text.replace(each.innerText, ""), editor.innerText);
  for (let waits = 0; waits < 5 && /[^\s\u200b\ufeff]/.test(rest()); waits++) await pause(30);
  return rest();
}

// Selects what one Backspace is to delete, for the `round`th time. `more`: something may be left then. Another box of a
// code is, and all the text of an editor that had not yet taken over the selection.
async function selectOldText({ ref, round = 0 }) {
  const own = byRef(ref);
  const full = codeBoxes(own).filter((box) => box.value);
  const field = full.at(-1) ?? own;
  const isEditor = field.isContentEditable;
  const text = !isEditor ? field.value : round ? tidy(await restOf(field)) : field.textContent;
  // Editors keep an invisible character in an empty paragraph. A Backspace there would delete the paragraph.
  if (!/[^\u200b\ufeff]/.test(text)) return { some: false };
  field.focus();
  if (!isEditor) field.select();
  else {
    const heard = new Promise((resolve) => document.addEventListener("selectionchange", resolve, { once: true }));
    getSelection().selectAllChildren(field);
    await Promise.race([heard, pause(250)]);
    await pause(100 * round);
  }
  return { some: focused() === field, more: full.length > 1 || (isEditor && round < 3) };
}

function beginTyping({ ref }) {
  const field = byRef(ref);
  if (codeBoxes(field).length) field.focus();
  typedIn = { field: new WeakRef(field), name: nameOf(field) };
  return { isEditor: field.isContentEditable, isParagraph: isOneParagraph(field) };
}

const isForNumbers = (field) =>
  field.matches("input:is([type=number], [role=spinbutton], [inputmode=numeric], [inputmode=decimal])") ||
  (field.localName === "input" && /^-?\d{1,3}([.,]\d+)?$/.test(field.value));

// A field for numbers may take its value, and keep it within its limits, only when it is left. Other fields are
// not left: their suggestions would go.
async function commitNumber({ ref }) {
  const field = byRef(ref);
  if (field !== focused() || !isForNumbers(field) || codeBoxes(field).length) return;
  if (suggests(field) || isSearchField(field)) return;
  field.blur();
  await nextFrame();
  if (isPage(focused())) field.focus();
}

// Of several, each may have become a tag as soon as its comma had come. The last one still stands in the field.
function partsBefore(value, text) {
  const [last, ...others] = partsOf(text ?? "").reverse();
  return others.length > 0 && plain(value) === plain(last) ? others : [];
}

async function readBack({ ref, text }) {
  await nextTask();
  const field = byRef(ref);
  if (!field?.isConnected || secretKind(field)) return {};
  const boxes = codeBoxes(field);
  const value = boxes.length ? boxes.map((box) => box.value).join("") : shownValue(field);
  const mayList = field.localName === "input" && !isSearchField(field) && amountsIn(value).length === 0;
  const parts = mayList ? partsOf(value) : [];
  const isCut = /^(input|textarea)$/.test(field.localName) && boxes.length === 0 && isCutShort(text ?? "", field.value);
  const others = partsBefore(value, text);
  const areTags = others.length > 0 && others.every((each) => isTagNow(each, field));
  const isSaid = () => areTags || (!isCut && (isStillSaid(text, value) || isCorrected(field, text)));
  const otherwise = Boolean(text && value) && !isSaid();
  return {
    value,
    otherwise,
    tookOthers: others.length > 0,
    awaitsEnter: /\b(press|hit) (enter|return)\b/i.test(`${nameOf(field)} ${attribute(field, "placeholder")}`),
    list: parts.length > 1 && parts.every((part) => part.length <= 30),
  };
}

function fileInput({ selector, count }) {
  const isFile = (each) => each?.localName === "input" && each.type === "file";
  const input = queryAll(selector)
    .flatMap((each) => [each, each.control, ...each.querySelectorAll("input")])
    .find(isFile);
  if (input && count > 1 && !input.multiple) throw new Error("that field takes only one file");
  return input ?? null;
}
