// What a call has filled, for the one last look before it is told as done.

let filled = { call: 0, list: [], looked: false };

const tickWords = ["ticked", "not ticked"];

function showing(field) {
  const role = declaredRole(field);
  if (tickRoles.has(role) || toggleState(field)) return tickWords[isTicked(field) ? 0 : 1];
  if (secretKind(field)) return rawValue(field) ? "filled" : "";
  return isField(field) && field.localName !== "input" ? rawValue(field) || readingOf(field) : readingOf(field);
}

let addressBefore = location.href; // the latest fill

function noteFill({ ref, call }) {
  const field = byRef(ref);
  if (filled.call !== call) filled = { call, list: [], looked: false };
  if (!field?.isConnected) return;
  filled.list = filled.list.filter((each) => fieldNow(each) !== field);
  filled.list.push({
    field,
    address: addressBefore,
    name: nameOf(field),
    role: roleOf(field),
    shown: showing(field),
    wasInvalid: isInvalid(field),
  });
}

// A field may write what it was given in its own form: "5/17/1984" as "17 May 1984", "5550100" as "555 0100".
function isStillSaid(before, now) {
  const partsOf = (text) => nameWords(text).flatMap((word) => word.match(/\p{N}+|[^\p{N}]+/gu));
  const bare = (text) => partsOf(text).join("").replace(/[^\p{L}\p{N}]/gu, "");
  // One that was put back to its start shows nothing, "--", "__/__" or 0, which would be found in many a text.
  const isBlank = (text) => /^[\s\p{Pd}\p{Pc}/:.]*$/u.test(text);
  if (isBlank(now)) return isBlank(before);
  // Of figures alone only long ones are written with more: "555 0100" as "+1 555 0100", but not "500" as "50".
  const figures = (text) => bare(text.replace(/[.,]0{1,2}(?=\P{N}*$)/u, "")).replace(/^0+(?=.)/, "");
  if ([before, now].every((text) => /^\p{N}{1,5}$/u.test(figures(text)))) return figures(before) === figures(now);
  if (bare(now).includes(bare(before)) || (now && bare(before).includes(bare(now)))) return true;
  const value = (part) => String(/^\p{N}+$/u.test(part) ? Number(part) : (monthOfWord(part) ?? -1) + 1 || part);
  const parts = new Set(partsOf(now).map(value));
  return partsOf(before).every((part) => parts.has(value(part)) || /^[^\p{L}\p{N}]+$/u.test(part));
}

const isKept = (before, now) =>
  tickWords.includes(before) ? now === before : isStillSaid(before, now);

// Many pages write into the address what their form holds: only another path is another place.
const placeOf = ({ pathname, hash }) => pathname + (/^#!?\/[^?]*/.exec(hash) ?? "");

// It may have been drawn anew. At another place, one of that name may be another field.
function fieldNow(each) {
  const isSame = placeOf(new URL(each.address)) === placeOf(location);
  const isMeant = (field) => nameOf(field) === each.name && isVisible(faceOf(field));
  const twins = isSame ? controlsIn().filter((other) => roleOf(other) === each.role && nameOf(other) === each.name) : [];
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
  return others.some((each) => each !== field && attribute(each, "name") === attribute(field, "name") && isTicked(each));
}

// A form that was sent may have emptied itself, and is then filled for another time.
function beforeNextFill() {
  addressBefore = location.href;
  const isLost = (each) => !fieldNow(each) || !isKept(each.shown, showing(fieldNow(each)));
  if (filled.looked && filled.list.every(isLost)) filled.list = [];
  filled.looked = false;
}

let leftLast = null;

// Keys that come next are meant for the field that was left only for a look.
function resume() {
  const field = leftLast?.deref();
  leftLast = null;
  if (field?.isConnected && (!focused() || isPage(focused()))) field.focus();
}

// Leaves the last field first: some show a choice only until then. `stay`: the next key is meant for it.
async function lookAgain({ call, stay }) {
  if (filled.call !== call || filled.list.length === 0) return null;
  const last = focused();
  const isLeft = !stay && last && !isPage(last) && !entriesOf(last).some(isOffer);
  if (isLeft) last.blur();
  const all = filled.list.filter((each) => !stay || !holds(each.field, last));
  const lostNow = () =>
    all.flatMap((each) => {
      const field = fieldNow(each);
      const now = field ? showing(field) : each.shown;
      const said = { name: each.name, shown: each.shown, now };
      if (!isKept(each.shown, now) && !isReplaced(field)) return [said];
      // It may go on showing a text that it could not read.
      return field && isInvalid(field) && !each.wasInvalid ? [{ ...said, fault: faultOf(field) || "invalid" }] : [];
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
