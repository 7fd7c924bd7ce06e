// What a call has filled, for the one last look before it is told as done.

let filled = { call: 0, list: [], looked: false };

const tickWords = ["ticked", "not ticked"];

function showing(field) {
  const role = declaredRole(field);
  if (tickRoles.has(role) || toggleState(field)) return tickWords[isTicked(field) ? 0 : 1];
  if (secretKind(field)) return rawValue(field) ? "filled" : "";
  return isField(field) && field.localName !== "input" ? rawValue(field) || readingOf(field) : readingOf(field);
}

let fillStart = { address: location.href, faults: 0 }; // of the latest fill

// A mark may stay until the form is sent again: only a new one says something of what was filled.
const faultsOn = (field) => Number(isInvalid(field)) + Number(looksInvalid(field));

function noteFill({ ref, call }) {
  const field = byRef(ref);
  if (filled.call !== call) filled = { call, list: [], looked: false };
  if (!field?.isConnected) return;
  filled.list = filled.list.filter((each) => fieldNow(each) !== field);
  filled.list.push({
    field,
    ...fillStart,
    name: nameOf(field),
    role: roleOf(field),
    shown: showing(field),
  });
}

// What a text such as "$1,234.50" or "12 kg" comes to. "2.500" may be two and a half.
function amountsIn(text) {
  const [, before, number] = /^(\D*)(\d{1,3}(?:[.,\s'’]\d{3})*(?:[.,]\d+)?|\d+(?:[.,]\d+)?)\D*$/.exec(text) ?? [];
  if (!number) return [];
  const sign = /(^|[^\p{L}])[-−]\P{L}*$/u.test(before) ? -1 : 1;
  const [, whole, mark, decimals] = /^(.*?)(?:([.,])(\d+))?$/s.exec(number);
  const numberOf = (...parts) => sign * Number(parts.map((part) => part.replace(/\D/g, "")).join("."));
  return [
    ...(!decimals || decimals.length === 3 ? [numberOf(number)] : []),
    ...(decimals && !whole.includes(mark) ? [numberOf(whole, decimals)] : []),
  ];
}

// Words and numbers, and their letters and digits alone, with the places in those where one begins.
function wordsAndNumbers(text) {
  const parts = nameWords(text).flatMap((word) => word.match(/\p{N}+|[^\p{N}]+/gu));
  const bareParts = parts.map((part) => part.replace(/[^\p{L}\p{N}]/gu, ""));
  const whole = bareParts.join("");
  const bare = whole.replace(/^0+(?=\d{6})/, "");
  const starts = new Set([0, bare.length]);
  for (let at = bare.length - whole.length, i = 0; i < bareParts.length; at += bareParts[i++].length) starts.add(at);
  return { parts, bare, starts };
}

// What `text` holds before and after `part`, which is a piece of it in whole words: "US" is none of "Australia".
function besidesPart(text, part) {
  const { bare, starts } = wordsAndNumbers(text);
  const wanted = wordsAndNumbers(part).bare;
  // "+447700900123" is "07700 900123" with its country's code.
  const hasCode = /^\W*(\+|00)\d/.test(text) && /^\d{6,}$/.test(wanted);
  const hasNoBlanks = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u.test(wanted);
  const isPiece = (at, end) =>
    hasNoBlanks ||
    (hasCode && at <= 3 && end === bare.length) ||
    (starts.has(at) && (starts.has(end) || (/\p{L}{3}$/u.test(wanted) && /^\p{L}/u.test(bare.slice(end)))));
  for (let at = bare.indexOf(wanted); at >= 0; at = bare.indexOf(wanted, at + 1))
    if (isPiece(at, at + wanted.length)) return [bare.slice(0, at), bare.slice(at + wanted.length)];
  return null;
}

// A field may write what it was given in its own form: "5/17/1984" as "17 May 1984", "5550100" as "555 0100".
function isStillSaid(before, now) {
  // One that was put back to its start shows nothing, "--", "__/__" or 0, which would be found in many a text.
  const isBlank = (text) => /^[\s\p{Pd}\p{Pc}/:.]*$/u.test(text);
  if (isBlank(now)) return isBlank(before);
  const [moments, others] = [before, now].map(momentsRead);
  if (moments.length > 0 && moments[0].length === others[0]?.length)
    return moments.some((each) => others.some((other) => `${each}` === `${other}`));
  // Of numbers only long bare ones are written with more: "555 0100" as "+1 555 0100", but not "500" as "50".
  const [given, shown] = [before, now].map(amountsIn);
  const isSame = given.some((each) => shown.includes(each));
  if (isSame && !/\p{L}/u.test(before)) return true;
  const isLong = (text) => amountsIn(text)[0] >= 1e5 && !/[.,]/.test(text);
  const isOther = given.length > 0 && shown.length > 0 && !isSame;
  if (isOther && !(isLong(before) && isLong(now))) return false;
  if (besidesPart(now, before)) return true;
  // It may leave out a country's code or the unit, but no last digit.
  const left = besidesPart(before, now);
  if (left && !/\p{L}/u.test(left[0]) && !(/\p{N}$/u.test(now) && /\p{N}/u.test(left[1]))) return true;
  const value = (part) => String(/^\p{N}+$/u.test(part) ? Number(part) : (monthOfWord(part) ?? -1) + 1 || part);
  const parts = wordsAndNumbers(now).parts.map(value);
  // Each number once: "12/12" is not "12/11".
  const isFound = (part) => parts.includes(part) && (!/^\d/.test(part) || parts.splice(parts.indexOf(part), 1));
  return wordsAndNumbers(before).parts.every((part) => isFound(value(part)) || /^[^\p{L}\p{N}]+$/u.test(part));
}

// As by a field that takes only so many characters. One for numbers may leave out the unit. A mask sets its own marks
// between the digits.
function isCutShort(text, value) {
  const isFigures = !/\p{L}/u.test(text + value);
  const said = (each) => (isFigures ? each.replace(/\P{N}/gu, "") : joined(nameWords(each)));
  const [whole, kept] = [text, value].map(said);
  const isAmount = !/\p{L}/u.test(value) && amountsIn(text).some((each) => amountsIn(value).includes(each));
  return kept !== "" && whole !== kept && whole.startsWith(kept) && !isAmount;
}

// "Apply" beside a coupon's field, or Enter in it, hands over what it holds: the page may empty it then.
function noteHandedOver(event) {
  const [target] = event.composedPath();
  const isButton = "button, [role=button], input:is([type=submit], [type=button])";
  const button = event.type === "click" && closest(target, isButton);
  if (!button && event.key !== "Enter") return;
  const isBeside = (at) => fieldsIn(at).length === 1 && (holds(at, button) || at.nextElementSibling === button);
  for (const each of filled.list)
    each.handedOver ||= button ? lineage(each.field).some(isBeside) : each.field === target;
}
addEventListener("click", noteHandedOver, { capture: true });
addEventListener("keydown", noteHandedOver, { capture: true });

// A field for tags may make one when it is left, which stands beside it then. That of a mail's recipient may show a
// name, and hold the address as its title.
function isTagNow(text, field) {
  const says = (value) => plain(value) === plain(text) || plain(value).endsWith(`<${plain(text)}>`);
  const isTitled = (each) => !holds(each, field) && [...(each.attributes ?? [])].some(({ value }) => says(value));
  const isTag = (each) =>
    !holds(field, each) && (says(ownText(each)) || (text.includes("@") && lineage(each).slice(0, 3).some(isTitled)));
  return lineage(field)
    .slice(1, 4)
    .filter((box) => boxOf(box).height < 160)
    .some((box) => textHolders(box).some(isTag));
}

function isTagged({ ref, text }) {
  const field = byRef(ref);
  return { tagged: /[,;]\s*$/.test(text) && Boolean(field) && partsOf(text).every((part) => isTagNow(part, field)) };
}

// Several choices may be folded up once their field is left: "French, +2".
function isFolded(before, now) {
  const [all, shown] = [before, now].map(partsOf);
  const more = Number(/^\+ ?(\d+)( \p{L}+)?$/u.exec(shown.pop() ?? "")?.[1]);
  return shown.length > 0 && more === all.length - shown.length && shown.every((each) => all.includes(each));
}

const isKept = (before, now) =>
  tickWords.includes(before) ? now === before : isStillSaid(before, now) || isFolded(before, now);

// Many pages write into the address what their form holds: only another path is another place.
const placeOf = ({ pathname, hash }) => pathname + (/^#!?\/[^?]*/.exec(hash) ?? "");

// It may have been drawn anew. At another place, one of that name may be another field.
function fieldNow(each) {
  const isSame = placeOf(new URL(each.address)) === placeOf(location);
  const isMeant = (field) => nameOf(field) === each.name && isVisible(faceOf(field));
  const twins = isSame
    ? controlsIn().filter((other) => roleOf(other) === each.role && nameOf(other) === each.name)
    : [];
  const field = each.field.isConnected ? each.field : twins.length === 1 ? twins[0] : null;
  // What was searched with may empty itself once it has led on.
  const hasLedOn = each === filled.list.at(-1) && each.address !== location.href;
  if (!field || (hasLedOn && takesKeys(field) && !showing(field))) return null;
  return isSame || isMeant(field) ? field : null;
}

// Another answer to the same question may have been given since.
function isReplaced(field) {
  if (roleOf(field) !== "radio") return false;
  const group = closest(field, "[role=radiogroup], fieldset") ?? field.form ?? document;
  const others = [...group.querySelectorAll("input[type=radio], [role=radio]")];
  const isLater = (each) => pressedAt.get(each) > (pressedAt.get(field) ?? 0);
  return others.some((each) => isLater(each) && attribute(each, "name") === attribute(field, "name") && isTicked(each));
}

// A form that was sent may have emptied itself, and is then filled for another time.
function beforeNextFill(field) {
  fillStart = { address: location.href, faults: faultsOn(field) };
  const isLost = (each) => !fieldNow(each) || !isKept(each.shown, showing(fieldNow(each)));
  if (filled.looked && filled.list.every(isLost)) filled.list = [];
  filled.looked = false;
}

let leftLast = null;
let wentTo = null;

// As Tab would: what floats over the page may close when nothing in it has the focus, and its button with it.
function leave(field) {
  const isBar = closest(field, "header, nav, [role=banner], [role=navigation]"); // whose menus open on focus
  const layer = !isBar && lineage(field).find((each) => isElement(each) && isLayer(each));
  // Many a tab or entry is chosen as soon as it has the focus.
  const isQuiet = (each) => /^(button|link)$/.test(declaredRole(each)) && !isDisabled(each);
  const buttons = layer ? controlsIn(layer).filter(isQuiet) : [];
  const isNext = (each) => field.compareDocumentPosition(each) & Node.DOCUMENT_POSITION_FOLLOWING;
  wentTo = buttons.find(isNext) ?? buttons[0];
  wentTo?.focus({ preventScroll: true });
  if (focused() === field) field.blur();
  if (wentTo && focused() === wentTo) expectPerson(wentTo);
}

// Who takes over now and presses Enter means the field, and not the button beside it, which may delete.
function expectPerson(button) {
  const wait = new AbortController();
  const until = { capture: true, signal: wait.signal };
  button.addEventListener("keydown", passOn, until);
  for (const type of ["keydown", "mousedown", "blur"]) button.addEventListener(type, () => wait.abort(), until);
}

// The page hears of the key at the field, too: a button of its own making would press itself.
function passOn(event) {
  resume();
  const field = focused();
  if (!field || field === event.currentTarget) return;
  event.stopImmediatePropagation();
  if (!field.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
}

// The next keys are meant for this one.
function stayAt(element) {
  leftLast = null;
  element.focus();
}

// Keys that come next are meant for the field that was left only for a look.
function resume() {
  const field = leftLast?.deref();
  leftLast = null;
  if (field?.isConnected && (!focused() || isPage(focused()) || focused() === wentTo)) field.focus();
}

// Leaves the last field first: some show a choice only until then. `stay`: the next key is meant for it.
async function lookAgain({ call, stay }) {
  if (filled.call !== call || filled.list.length === 0) return null;
  const last = focused();
  const isLeft = !stay && last && !isPage(last) && last !== wentTo && !entriesOf(last).some(isOffer);
  if (isLeft) leave(last);
  const all = filled.list.filter((each) => !stay || !holds(each.field, last));
  const lostNow = () =>
    all.flatMap((each) => {
      const field = fieldNow(each);
      const now = field ? showing(field) : each.shown;
      const said = { name: each.name, shown: each.shown, now };
      if (!now && (each.handedOver || (field && isTagNow(each.shown, field)))) return [];
      if (!isKept(each.shown, now) && !isReplaced(field)) return [said];
      // It may go on showing a text that it could not read.
      return field && faultsOn(field) > each.faults ? [{ ...said, fault: faultOf(field) || "invalid" }] : [];
    });
  await nextFrame();
  await nextFrame();
  for (let waits = 0; waits < 10 && lostNow().length > 0; waits++) await pause(50);
  const lost = lostNow();
  filled.looked = true;
  if (isLeft) leftLast = new WeakRef(last);
  const opener = byRef(lastPopup.opener);
  const isOurs = !stay && filled.list.some((each) => each.field === opener);
  return { lost, open: isOurs && openPopup(lastPopup.opener) ? lastPopup.opener : 0 };
}
