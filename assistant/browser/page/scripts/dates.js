// Date fields: the button that opens their calendar, the form in which they are typed, and what they then show.

// The one that opens a field's calendar, its clock or its list. It stands in the field's box or just beside it, and
// says so.
function openingButton(field, { date, time }) {
  if (field.localName !== "input") return null;
  const own = boxOf(field);
  const isBeside = (box) => box.top < own.bottom && box.bottom > own.top && box.width < 80;
  const saysSo = (each) => {
    const words = [each, ...each.querySelectorAll("*")].slice(0, 5).map((part) => attribute(part, "class"));
    const about = [nameOf(each), textOf(each), ...words].join(" ");
    if (/clear|close|remove|reset|submit/i.test(about)) return false;
    if (/\b(open|show|toggle|select)\b.*\b(picker|options|list|menu)|drop-?down/i.test(about)) return true;
    if (time && /clock|(pick|choose|select).*time|🕐/iu.test(about)) return true;
    if (!date) return false;
    return (
      /dialog|grid/.test(attribute(each, "aria-haspopup")) || /calendar|(pick|choose|select).*date|📅|📆/iu.test(about)
    );
  };
  // Without a frame of its own, it lies deeper in what a person takes for the field.
  const isItsBox = (box, at) => at < 3 || (boxOf(box).height <= 160 && !isOutlined(field));
  for (const box of lineage(field).slice(1, 9).filter(isItsBox)) {
    if (isPage(box)) break;
    const near = scanControls(box).filter((each) => isBeside(each.box) && !isField(each.element));
    const buttons = near.map((each) => each.element).filter(saysSo);
    if (buttons.length) return buttons.length === 1 ? buttons[0] : null;
  }
  return null;
}

function timeAs(minutes, halved) {
  const [hour, minute] = [Math.floor(minutes / 60), String(minutes % 60).padStart(2, "0")];
  return halved
    ? `${hour % 12 || 12}:${minute} ${hour < 12 ? "AM" : "PM"}`
    : `${String(hour).padStart(2, "0")}:${minute}`;
}

// As its placeholder or label asks for it: "dd.mm.yyyy". Else as it was given. A field that shows that day already, with
// another `time`, tells by it how it wants both.
function dateToType({ ref, date, time }) {
  const field = byRef(ref);
  const shown = readingOf(field);
  const inShown = /\d\d?:\d\d(:\d\d)?( ?[ap]\.?m\.?)?/i.exec(shown)?.[0];
  if (time !== undefined && inShown && namesDate(shown, date))
    return { text: shown.replace(inShown, timeAs(time, /m/i.test(inShown))) };
  const [year, month, day] = date.split("-");
  const about = [attribute(field, "placeholder"), nameOf(field), textOfIds(field, "aria-describedby")].join(" ");
  const part = "(dd?|tt|jj|mm?|yyyy|yy|jjjj|aaaa)";
  const form = new RegExp(`\\b${part}( ?[-/.] ?)${part}\\2${part}\\b`, "i").exec(about)?.[0].toLowerCase();
  const digitsOf = (word) => (word[0] === "m" ? month : /^(y|....)/.test(word) ? year.slice(-word.length) : day);
  const whole = form ? form.replace(/[a-z]+/g, digitsOf) : date;
  return { text: time === undefined ? whole : `${whole} ${timeAs(time, /\b[ap]\.?m\b/i.test(about))}` };
}

// Whether a text can stand for that day, in whatever order it names it.
function namesDate(text, date) {
  const [year, month, day] = date.split("-").map(Number);
  const numbers = (text.match(/\d+/g) ?? []).map(Number);
  const years = numbers.filter((number) => number > 1000);
  const months = wordsOf(text)
    .map(monthOfWord)
    .filter((each) => each !== undefined);
  const others = numbers.toSpliced(numbers.indexOf(day), 1);
  const hasMonth = others.includes(month) || (months.length ? months.includes(month - 1) : /\p{L}{3}/u.test(text));
  return numbers.includes(day) && hasMonth && (years.length === 0 || years.includes(year));
}

// What a text comes to that is a date, a time or both: [26, 12, 31, 870] for "31 Dec 2026, 2:30 PM". "3/4/2026" can be
// read in two ways. None for any other text.
function momentsRead(text) {
  const clock = /(?<![\d:])\d\d?:\d\d(:00)?(?![\d:])(\s*[ap]\.?m\b\.?)?/i.exec(text)?.[0] ?? "";
  const parts = plain(text.replace(clock, "")).match(/\d+|[^\d\P{L}]+/gu) ?? [];
  if (clock && parts.length === 0) return [timesNamed(clock)];
  const [numbers, words] = [/^\d/, /^[^\d年月日년월일]/].map((kind) => parts.filter((part) => kind.test(part)));
  const month = words.map(monthOfWord).find((each) => each !== undefined);
  const isNumeric = month === undefined;
  if (numbers.length !== (isNumeric ? 3 : 2) || (isNumeric && words.length > 0)) return [];
  const startsWithYear = numbers[0].length === 4;
  const year = startsWithYear ? numbers.shift() : numbers.pop();
  const [first, second] = isNumeric ? numbers.map(Number) : [month + 1, Number(numbers[0])];
  const ways = [[first, second], ...(isNumeric && !startsWithYear ? [[second, first]] : [])];
  return ways
    .filter((way) => /^(\d\d){1,2}$/.test(year) && way[0] <= 12 && way[1] <= 31)
    .map((way) => [Number(year) % 100, ...way, ...timesNamed(clock)]);
}

// What the field makes of the days that were pressed. The last of two may have a field of its own beside it.
async function afterDate({ dates }) {
  await nextTask();
  const opener = byRef(choosing.opener);
  if (!opener?.isConnected) return { shows: true };
  const own = readingOf(opener);
  const isInput = opener.localName === "input";
  const isWhole = dates.length === 1 || dates.every((date) => namesDate(own, date));
  const readings = isInput && !isWhole ? inputsAround(opener).map(readingOf) : [own];
  const isWord = /\p{L}/u.test(own) && !/\d/.test(own) && own !== choosing.before; // "Tomorrow"
  const isNamed = (date) => readings.some((reading) => namesDate(reading, date));
  const shows = isWord || (namesDate(own, dates[0]) && dates.every(isNamed));
  if (shows && openPopup()) await comesToRest(openPopup());
  const open = Boolean(openPopup());
  // A button's words need not be its date.
  return { value: isInput || shows ? tidy(readings.join(" ")) : "", shows: shows || (!isInput && !open), open };
}

// The input, and those beside or below it in the smallest box that has more than one.
function inputsAround(input) {
  const groups = lineage(input)
    .slice(1, 6)
    .map((box) => [...box.querySelectorAll("input")].filter((each) => isVisible(each)));
  return groups.find((inputs) => inputs.length > 1) ?? [input];
}

const bothEnds = ({ ref }) => inputsAround(byRef(ref)).map((each) => ({ ref: refOf(each) }));

// Two fields in one line, of which the one takes the day and the other the time.
function arePartsOfMoment({ refs }) {
  const [day, time] = refs.map(byRef);
  const both = lineage(day).find((each) => holds(each, time));
  return { are: areNeighbours(day, time) && fieldsIn(both).length <= 2 && boxOf(day).left < boxOf(time).left };
}

// A field may take a typed date only when it is left, and then writes it in its own form, or finds fault with it.
// `time`: in minutes. Either may be missing.
async function commitDate({ ref, date, time }) {
  const field = byRef(ref);
  if (field !== focused() || field.localName !== "input" || secretKind(field)) return { shows: true };
  const before = faultOf(field);
  field.blur();
  await nextFrame();
  await nextFrame();
  const value = readingOf(field);
  const fault = isInvalid(field) || faultOf(field) !== before ? faultOf(field) || "invalid" : "";
  if (isPage(focused())) field.focus();
  const holdsBoth =
    (date === undefined || namesDate(value, date)) && (time === undefined || timesNamed(value).includes(time));
  return { value, fault, shows: holdsBoth && !fault };
}

// A date or a time may be written in parts, each a field of its own. Which one this is; empty for none.
function kindOfPart(element) {
  const isPart = element.matches("select, [role=spinbutton]") || (takesKeys(element) && boxOf(element).width < 160);
  if (!isPart || !isVisible(element)) return "";
  if (element.options?.length === 2 && [...element.options].every(({ label }) => isHalfOfDay(label))) return "half";
  const words = [nameOf(element), ...["data-type", "placeholder", "name"].map((name) => attribute(element, name))];
  const kinds = {
    half: /am ?\/ ?pm|meridiem|day ?period/i,
    year: /^(years?\b|yyyy$)/i,
    month: /^months?\b/i,
    day: /^(days?\b|dd$)/i,
    hour: /^(hours?\b|hh$)/i,
    minute: /^minutes?\b/i,
  };
  return Object.keys(kinds).find((kind) => words.some((word) => kinds[kind].test(word))) ?? "";
}

// Those of a group around the field that has one for each of `kinds`, and no more than that. The half of the day may
// stand a little apart.
function partsAround(field, kinds) {
  if (isField(field) && !kindOfPart(field)) return [];
  let found = [];
  for (const group of lineage(field).slice(0, isField(field) ? 6 : 1)) {
    const all = scanControls(group).map(({ element }) => ({ element, kind: kindOfPart(element) }));
    const parts = all.filter(({ kind }) => kinds.includes(kind) || (kind === "half" && kinds.includes("hour")));
    const count = parts.filter(({ kind }) => kind !== "half").length;
    if (count > kinds.length) break;
    if (count === kinds.length) found = parts;
  }
  return found.some(({ element }) => secretKind(element)) ? [] : found;
}

// What to enter in each part, for one or two `dates` or else a time. A select is given the label of its option.
function partsToFill({ ref, dates, hour, minute }) {
  const kinds = dates.length ? dates.flatMap(() => ["year", "month", "day"]) : ["hour", "minute"];
  const parts = partsAround(byRef(ref), kinds);
  const halved = parts.some(({ kind }) => kind === "half");
  return parts.map(({ element, kind }, at) => {
    const [year, month, day] = dates[Math.floor(at / 3)]?.split("-") ?? [];
    const values = { year, month, day, minute, hour: halved ? hour % 12 || 12 : hour, half: hour < 12 ? "AM" : "PM" };
    const text = String(values[kind]).padStart(2, "0");
    const reads = (label) =>
      +label === +text || (kind === "month" && monthOfWord(wordsOf(label)[0]) === Number(text) - 1);
    const option = [...(element.options ?? [])].find((each) => reads(each.label));
    const select = element.localName === "select";
    return { ref: refOf(element), select, text: option?.label ?? (kind === "half" && !select ? text[0] : text) };
  });
}

async function enterPart({ ref }) {
  const part = byRef(ref);
  part.focus();
  await nextFrame();
  part.select?.();
}

// Leaves the last part, for a page that takes it only then.
async function afterParts({ parts }) {
  focused()?.blur();
  await nextFrame();
  const readings = parts
    .map(({ ref }) => byRef(ref))
    .map((part) => (part.options ? rawValue(part) : (part.value ?? textOf(part))));
  const holdsText = ({ text }, at) =>
    parseInt(readings[at], 10) === +text || plain(readings[at]).startsWith(plain(text));
  return { value: cut(readings.join(" "), 200), taken: parts.every(holdsText) };
}
