// What a call has filled, for the one last look before it is told as done.

let filled = { call: 0, list: [] };

const tickWords = ["ticked", "not ticked"];

function showing(field) {
  const role = declaredRole(field);
  if (tickRoles.has(role) || toggleState(field)) return tickWords[isTicked(field) ? 0 : 1];
  if (secretKind(field)) return rawValue(field) ? "filled" : "";
  return isField(field) && field.localName !== "input" ? rawValue(field) || readingOf(field) : readingOf(field);
}

function noteFill({ ref, call }) {
  const field = byRef(ref);
  if (filled.call !== call) filled = { call, list: [] };
  if (!field?.isConnected) return;
  filled.list = filled.list.filter((each) => each.field !== field);
  filled.list.push({
    field,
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
  if (Number(bare(now) || NaN) === 0) return Number(bare(before)) === 0;
  if (bare(now).includes(bare(before)) || (now && bare(before).includes(bare(now)))) return true;
  const value = (part) => String(/^\p{N}+$/u.test(part) ? Number(part) : (monthOfWord(part) ?? -1) + 1 || part);
  const parts = new Set(partsOf(now).map(value));
  return partsOf(before).every((part) => parts.has(value(part)) || /^[^\p{L}\p{N}]+$/u.test(part));
}

const isKept = (before, now) =>
  tickWords.includes(before) ? now === before : isStillSaid(before, now);

// It may have been drawn anew.
function fieldNow({ field, name, role }) {
  if (field.isConnected) return field;
  const twins = controlsIn().filter((each) => roleOf(each) === role && nameOf(each) === name);
  return twins.length === 1 ? twins[0] : null;
}

// Another answer to the same question may have been given since.
function isReplaced(field) {
  if (roleOf(field) !== "radio") return false;
  const group = closest(field, "[role=radiogroup], fieldset") ?? field.form ?? document;
  const others = [...group.querySelectorAll("input[type=radio], [role=radio]")];
  return others.some((each) => each !== field && attribute(each, "name") === attribute(field, "name") && isTicked(each));
}

let leftLast = null;

// Keys that come next are meant for the field that was left only for a look.
function resume() {
  const field = leftLast?.deref();
  leftLast = null;
  if (field?.isConnected && (!focused() || isPage(focused()))) field.focus();
}

// Leaves the last field first: some show a choice only until then.
async function lookAgain({ call }) {
  if (filled.call !== call || filled.list.length === 0) return null;
  const last = focused();
  const isLeft = last && !isPage(last) && !entriesOf(last).some(isOffer);
  if (isLeft) last.blur();
  const lostNow = () =>
    filled.list.flatMap((each) => {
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
  if (isLeft) leftLast = new WeakRef(last);
  const opener = byRef(lastPopup.opener);
  const isOurs = filled.list.some((each) => each.field === opener);
  return { lost, open: isOurs && openPopup(lastPopup.opener) ? lastPopup.opener : 0 };
}
