// Drawn clocks: a column of hours, one of minutes, perhaps one of AM and PM. Each is a list, a select, a field,
// or a number between two arrows. Or a round face, which shows the hours first and then the minutes.

const isHalfOfDay = (text) => /^[ap]\.?m\.?$/i.test(text);

// Those that came since the fill began, in the order of the document: the `cells` of each, and their `texts`.
function clockColumns() {
  const columns = [];
  // A wheel's numbers may hang in a slot, which has no size.
  const slotsIn = (box) => childrenOf(box).filter((each) => each.localName === "slot");
  const fresh = shownElements().filter((each) => !beforeFill.shown.has(each));
  for (const box of fresh.flatMap((each) => [each, ...slotsIn(each)])) {
    const isSelect = box.localName === "select";
    const cells = (isSelect ? [...box.options] : childrenOf(box).filter(isElement)).slice(0, 70);
    const filled = cells.filter((cell) => tidy(cell.textContent));
    const texts = filled.map((cell) => tidy(cell.textContent));
    // Some begin with 12.
    const counts = texts.every(
      (text, at) => /^\d\d?$/.test(text) && (at < 2 || +text > +texts[at - 1] || +texts[at - 1] === 12),
    );
    if (texts.length < 2 || !(counts || texts.every(isHalfOfDay))) continue;
    const isUpright = isSelect || boxOf(filled[1]).top > boxOf(filled[0]).bottom - 4;
    if (isUpright || !counts) columns.push({ cells: filled, texts, counts });
  }
  return columns.filter((column) => column.counts).length >= 2 ? columns : [];
}

const freshControls = () => controlsIn().filter((each) => !beforeFill.shown.has(each));

// The number that stands between the two arrows of the "hour" or the "minute".
function dialOf(unit) {
  const arrows = freshControls().filter((each) => !isField(each) && plain(nameOf(each)).includes(unit));
  const up = arrows.find((each) => /incre|next|up|add/i.test(nameOf(each)));
  const down = arrows.find((each) => /decre|prev|down|subtract/i.test(nameOf(each)));
  if (!up || !down) return null;
  const between = elementAt((boxOf(up).left + boxOf(down).right) / 2, (boxOf(up).top + boxOf(down).bottom) / 2);
  const now = between && (between.value || textOf(between));
  return /^\d\d?$/.test(now) ? { up, down, now: Number(now) } : null;
}

const halvesOfDay = () => freshControls().filter((each) => isHalfOfDay(textOf(each)));

// Two buttons to choose from, which may let go when pressed again, or one that turns into the other.
function stepToHalf(hour) {
  const halves = halvesOfDay();
  const right = halves.find((each) => /^p/i.test(textOf(each)) === hour >= 12);
  const button = halves.length > 1 ? right : !right && halves[0];
  const isSet = !button || (button === right && isTicked(right));
  return isSet ? { state: "set" } : { state: "press", ref: partOfPopup(button) };
}

const faceOfNumber = new WeakMap();

// Its numbers, each of which stands where a hand would point to it, and what they count.
function clockFace() {
  const numbers = textHolders(document).filter((each) => /^\d\d?$/.test(ownText(each)) && !beforeFill.shown.has(each));
  for (const box of new Set(numbers.flatMap((each) => lineage(each).slice(1, 3)))) {
    const cells = numbers.filter((each) => holds(box, each));
    if (cells.length !== 12 && cells.length !== 24) continue;
    const places = cells.map((each) => boxOf(each)).map(({ x, y, width, height }) => [x + width / 2, y + height / 2]);
    const [left, top] = [0, 1].map((side) => places.reduce((sum, place) => sum + place[side], 0) / cells.length);
    const pointsAt = (degrees) => (cell, at) => {
      const angle = (Math.atan2(places[at][0] - left, top - places[at][1]) * 180) / Math.PI;
      return Math.abs(((angle - ownText(cell) * degrees + 900) % 360) - 180) < 10;
    };
    const unit = cells.every(pointsAt(30)) ? "hour" : cells.every(pointsAt(6)) ? "minute" : "";
    if (!unit) continue;
    for (const cell of cells) faceOfNumber.set(cell, parentOf(box) ?? box);
    return { cells, unit };
  }
  return null;
}

async function stepOnFace(part, hour, minute) {
  if (part === 2) return stepToHalf(hour);
  const unit = part ? "minute" : "hour";
  let face = clockFace();
  for (let waits = 0; waits < 60 && face?.unit !== unit; waits++, face = clockFace()) await nextFrame();
  if (face) await comesToRest(faceOfNumber.get(face.cells[0]));
  const round = part ? 60 : (face?.cells.length ?? 0);
  const isWanted = (cell) => ownText(cell) % round === (part ? minute : hour % round);
  const cell = face?.unit === unit && face.cells.find(isWanted);
  return cell ? { state: "press", ref: partOfPopup(cell) } : { state: "unavailable" };
}

const hourField = () =>
  freshControls().find((each) => takesKeys(each) && !each.readOnly && kindOfPart(each) === "hour");
const timeField = () => freshControls().find((each) => each.type === "time" && !each.readOnly);
const showsClock = () =>
  clockColumns().length > 0 ||
  Boolean(timeField() || hourField() || (dialOf("hour") && dialOf("minute")) || clockFace());

// A calendar may keep its clock behind a button that shows the time, or says so.
function clockCame() {
  const about = (each) => `${nameOf(each)} ${attribute(each, "class")}`;
  const says = (each) => momentOn(each) === "time" || /\b(time|clock)\b/i.test(about(each));
  const opens = (each) => (isField(each) ? takesKeys(each) && /\btime\b/i.test(nameOf(each)) : says(each));
  const [button, another] = showsClock() ? [] : freshControls().filter(opens);
  return { shows: showsClock(), button: button && !another ? { ref: partOfPopup(button) } : null };
}

function turnDial(part, hour, minute) {
  if (part === 2) return stepToHalf(hour);
  const dial = dialOf(part ? "minute" : "hour");
  if (!dial) return { state: "unavailable" };
  const round = part ? 60 : halvesOfDay().length ? 12 : 24;
  const ahead = ((part ? minute : hour) - dial.now + 2 * round) % round;
  if (ahead === 0) return { state: "set" };
  // Going round may carry over into the hour. A number that comes again lies beside the one wanted.
  const arrow = (part ? minute > dial.now : ahead <= round / 2) ? dial.up : dial.down;
  choosing.dialled = [...(choosing.dialled ?? []), `${part} ${dial.now}`];
  const isStuck = choosing.dialled.filter((each) => each === choosing.dialled.at(-1)).length > 2;
  return isStuck ? { state: "unavailable" } : { state: "turn", ref: partOfPopup(arrow) };
}

// What sets one `part` of a time: 0 is the hour, 1 the minute, 2 the half of the day. A cell to "press", an arrow to
// "turn" it with, or the "fields" of all parts.
async function clockStep({ part, hour, minute }) {
  await nextFrame();
  if (timeField()) return part ? { state: "set" } : { state: "value", ref: partOfPopup(timeField()) };
  const columns = clockColumns();
  if (columns.length === 0 && hourField())
    return part ? { state: "set" } : { state: "fields", ref: partOfPopup(hourField()) };
  if (columns.length === 0 && dialOf("hour")) return turnDial(part, hour, minute);
  if (columns.length === 0 && (choosing.hasFace ??= Boolean(clockFace()))) return stepOnFace(part, hour, minute);
  const halves = columns.find((column) => !column.counts);
  const column = [...columns.filter((each) => each.counts).slice(0, 2), halves][part];
  if (!column) return { state: "none" };
  const fits = [
    (text) => (halves ? text % 12 === hour % 12 : +text === hour),
    (text) => +text === minute,
    (text) => /^p/i.test(text) === hour >= 12,
  ][part];
  const cell = column.cells[column.texts.findIndex(fits)];
  if (!cell || isUnavailable(cell)) return { state: "unavailable" };
  const [words = cell] = textHolders(cell);
  if (cell.localName !== "option")
    return { state: "press", ref: partOfPopup(words.localName === "slot" ? parentOf(words) : words) };
  selectAtOnce(cell);
  return { state: "set" };
}

// Whether the cell was taken that has just been pressed: where others of its column are marked, it must be too.
async function clockTook() {
  const cell = byRef(choosing.part);
  const column = clockColumns().find(({ cells }) => cells.some((each) => holds(each, cell)));
  const isChosen = (each) => isMarked(each) || /(^|[^a-z])(active|current)/i.test(attribute(each, "class"));
  const isTaken = () => {
    const marked = column.cells.filter(isChosen);
    return marked.length === 0 || marked.length > 3 || marked.some((each) => holds(each, cell));
  };
  for (let waits = 0; waits < 8 && column && !isTaken(); waits++) await pause(50);
  return { taken: !column || !cell?.isConnected || isTaken() };
}

// The times that a text names, each in minutes of the day.
function timesNamed(text) {
  return [...text.matchAll(/(?<![\d:])(\d\d?)[:.h](\d\d)(?::\d\d)?\s*(?:([ap])\.?m)?/gi)].map(
    ([, hour, minute, half]) => (half ? (hour % 12) + (/p/i.test(half) ? 12 : 0) : +hour) * 60 + +minute,
  );
}

async function afterTime({ hour, minute }) {
  await nextTask();
  const opener = byRef(choosing.opener);
  const value = opener?.isConnected ? readingOf(opener) : "";
  const named = timesNamed(value);
  return { value, shows: named.length > 0 ? named.includes(hour * 60 + minute) : opener?.localName !== "input" };
}
