// Drawn calendars, known by what they show: day numbers in their order, a month's name, arrows.

// Every month of which all days show: its cells, from the first. The days of its neighbours are not among them.
function calendarMonths() {
  const byDepth = new Map();
  const visit = (element, depth) => {
    if (unread.has(element.localName) || element.localName === "select" || styleOf(element).display === "none") return;
    const own = ownText(element);
    if (/^\d\d?$/.test(own) && isVisible(element)) {
      if (!byDepth.has(depth)) byDepth.set(depth, []);
      byDepth.get(depth).push({ element, number: Number(own) });
    }
    const next = isWrapperOfDay(element) ? depth : depth + 1;
    for (const child of childrenOf(element)) if (isElement(child)) visit(child, next);
  };
  if (document.body) visit(document.body, 0);
  const runs = [...byDepth.values()].flatMap(runsOfDays).filter((days) => isGrid(days) && !isCutOff(days[14]));
  const inOrder = (a, b) =>
    Math.round((boxOf(a[0]).top - boxOf(b[0]).top) / 100) || boxOf(a[0]).left - boxOf(b[0]).left;
  return runs.sort(inOrder).map((days) => ({ days }));
}

// A day that can't be chosen may lack the button or link that the others have, and a chosen one may have words for
// screen readers beside it. The last week may have one day only.
function isWrapperOfDay(element) {
  if (element.matches("tr, [role=row]")) return false;
  const isSaid = (child) => boxOf(child).width === 1;
  const { childElementCount: count, children } = element;
  return element.matches("a, button") || count === 1 || (count === 2 && [...children].some(isSaid));
}

function runsOfDays(cells) {
  const runs = [];
  for (let start = 0; start < cells.length; start++) {
    if (cells[start].number !== 1) continue;
    const days = [];
    let at = start;
    for (; at < cells.length; at++) {
      const wanted = days.length + 1;
      // A week's number stands before its days, and may equal the first of them.
      if (cells[at].number === wanted && cells[at + 1]?.number !== wanted) days.push(cells[at].element);
      else if (cells[at + 1]?.number !== wanted) break;
    }
    if (days.length >= 28 && days.length <= 31) runs.push(days);
    start = Math.max(start, at - 1);
  }
  return runs;
}

// The views before and after the present one may lie ready beside it.
function isCutOff(cell) {
  const [box, line] = [boxOf(cell), lineage(cell).slice(1, 12)];
  const middle = box.left + box.width / 2;
  const cuts = (outer) => middle < boxOf(outer).left || middle > boxOf(outer).right;
  return line.some((outer) => !isPage(outer) && styleOf(outer).overflowX !== "visible" && cuts(outer));
}

function isGrid(days) {
  const middle = (day) => boxOf(day).left + boxOf(day).width / 2;
  return (
    boxOf(days[14]).top > boxOf(days[7]).top &&
    Math.abs(middle(days[10]) - middle(days[17])) < 8 &&
    middle(days[10]) !== middle(days[11])
  );
}

let monthNames = null; // in lower case, to the month's number from 0
function monthOfWord(word) {
  if (!monthNames) {
    monthNames = new Map([["sept", 8]]);
    const own = /^[a-z]{2,3}\b/i.exec(document.documentElement.lang)?.[0] ?? "en";
    for (const language of ["ru", "pl", "tr", "sv", "nl", "pt", "it", "es", "fr", "de", own, "en"]) {
      for (const month of /** @type {const} */ (["short", "long"])) {
        const format = new Intl.DateTimeFormat(language, { month, calendar: "gregory" });
        for (let number = 0; number < 12; number++)
          monthNames.set(wordsOf(format.format(new Date(2001, number, 15)))[0], number);
      }
    }
  }
  return monthNames.get(word);
}

// The months that a text names with their year, each as year × 12 + month.
function monthsNamed(text) {
  const numeric = [...text.matchAll(/\b(\d{4}) ?[-/.年년] ?(\d\d?)(?!\d)/g)];
  if (numeric.length) return numeric.map(([, year, month]) => year * 12 + Number(month) - 1);
  const [, inEastAsia] = /(?<!\d)(\d\d?) ?[月월]/.exec(text) ?? [];
  const itsYear = /(?<!\d)(19|20|21)\d\d(?!\d)/.exec(text)?.[0];
  if (inEastAsia && itsYear) return [Number(itsYear) * 12 + Number(inEastAsia) - 1];
  const words = wordsOf(text.replace(/(\p{L})(?=\d)/gu, "$1 "));
  const isYear = (word) => /^(19|20|21)\d\d$/.test(word ?? "");
  return words.flatMap((word, at) => {
    const month = monthOfWord(word);
    const year = [...words.slice(at + 1, at + 4), words[at - 1]].find(isYear);
    return month === undefined || !year ? [] : [year * 12 + month];
  });
}

// With what its selects and fields show, and without the days.
function headingText(node, days) {
  if (node.nodeType === Node.TEXT_NODE) return node.data.slice(0, 100);
  if (!isElement(node) || days.has(node) || unread.has(node.localName) || styleOf(node).display === "none") return "";
  if (node.localName === "select") return ` ${node.selectedOptions[0]?.label ?? ""} `;
  const isHeading = ({ value }) => /^(\d{4} ?年?|\d\d? ?月)$/.test(value) || monthOfWord(wordsOf(value)[0]) >= 0;
  if (node.localName === "input") return isHeading(node) ? ` ${node.value} ` : "";
  return ` ${childrenOf(node)
    .map((child) => headingText(child, days))
    .join("")} `;
}

// From a day's own label, else from the headings of the smallest box that has one for each of its months.
function dateMonth(month, all) {
  const fits = (number) => new Date(Math.floor(number / 12), (number % 12) + 1, 0).getDate() === month.days.length;
  for (const cell of lineage(month.days[14]).slice(0, 3)) {
    const labels = ["aria-label", "title", "datetime", "data-date", "data-day"].map((name) => attribute(cell, name));
    const number = labels
      .filter((label) => /\b15(?!\d)/.test(label))
      .map((label) => monthsNamed(label).at(-1))
      .find(fits);
    if (number) return number;
  }
  const days = new Set(all.flatMap((each) => each.days));
  for (const box of boxesAround(month)) {
    const held = all.filter((each) => holds(box, each.days[0]));
    const named = [...new Set(monthsNamed(tidy(headingText(box, days))))];
    if (named.length >= held.length) return fits(named[held.indexOf(month)]) ? named[held.indexOf(month)] : null;
  }
  return null;
}

function boxesAround(month) {
  const line = lineage(month.days[0]);
  const first = line.findIndex((each) => holds(each, month.days.at(-1)));
  const boxes = line.slice(first, first + 8).filter((each) => !isPage(each));
  const popup = boxes.findIndex((each) => styleOf(each).position === "fixed" || each.matches(dialogSelector));
  return popup < 0 ? boxes : boxes.slice(0, popup + 1);
}

// Tests of an arrow's words. A double arrow goes by months only where it says so, or there is no single one.
const byYears = (says) => says(/\byear\b|double/) && !says(/month|decade/);
const byMonths = (says) => !says(/year|decade|super/) && (says(/month/) || !says(/[«»]|double/));
const byAny = () => true;
const doubled = (says) => says(/[«»]|double/) && !says(/year|decade|super/);

function arrowOf(month, forward, kind) {
  const words = forward
    ? /next|forward|right|later|weiter|nachst|suivant|siguiente|^[›>→❯▶»]$/
    : /prev|back|left|earlier|zuruck|vorherig|precedent|anterior|^[‹<←❮◀«]$/;
  const grid = boxOf(month.days[Math.floor(month.days.length / 2)]);
  for (const box of boxesAround(month)) {
    const controls = controlsIn(box).filter((each) => !isField(each) && !/\d/.test(each.textContent));
    // "Go to January 2027"
    const neighbour = month.number + (forward ? 1 : -1);
    const leadsThere = controls.find((each) => kind === byMonths && monthsNamed(nameOf(each)).includes(neighbour));
    if (leadsThere) return leadsThere;
    const icon = (each) => (nameOf(each) ? "" : attribute(each.querySelector("svg, i") ?? each, "class"));
    const about = (each) =>
      [nameOf(each), attribute(each, "class"), attribute(each, "data-action"), icon(each)].map(plain);
    // The "Next" of the form around it is no arrow: it stands below the days, and says nothing of months.
    const isAbove = (each) => boxOf(each).top < grid.bottom || about(each).some((text) => /month/.test(text));
    const says = (each, pattern) => about(each).some((text) => pattern.test(text));
    const arrows = controls.filter((each) => isAbove(each) && kind((pattern) => says(each, pattern)));
    const named = arrows.filter((each) => says(each, words));
    if (named.length) return named.find((each) => says(each, /month/)) ?? named[0];
    // Two icons without a word, above the days. One above the other, they are those of the year's field.
    const icons = arrows
      .filter((each) => (kind === byMonths || kind === byAny) && !nameOf(each))
      .sort((a, b) => boxOf(a).left - boxOf(b).left);
    if (icons.length === 4 && kind === byMonths) return icons[forward ? 2 : 1];
    if (icons.length === 2 && boxOf(icons[1]).left > boxOf(icons[0]).left) return icons[forward ? 1 : 0];
  }
  return null;
}

function isUnavailable(cell) {
  // "disabled-interactive" only says how it would behave.
  const says = (each) =>
    /disabled(?!-interactive)|unavailable|blocked|not-?allowed/i.test(attribute(each, "class").replace(/\S*:\S*/g, ""));
  return isDisabled(cell) || styleOf(cell).cursor === "not-allowed" || lineage(cell).slice(0, 2).some(says);
}

const isChosenDay = (cell) =>
  lineage(cell)
    .slice(0, 3)
    .some(
      (each) =>
        each.matches("[aria-selected=true], [aria-pressed=true], [aria-checked=true]") ||
        /(^|[^a-z])(selected|active|start|chosen)/i.test(`${attribute(each, "class")} ${attribute(each, "part")}`),
    );

// Of several calendars, the one that the press has opened, else the nearest.
function monthsOfField(field) {
  const all = calendarMonths();
  const standing = (month) => beforeFill.shown.has(boxesAround(month)[0]);
  const fresh = all.filter((month) => !standing(month));
  const own = field?.isConnected ? boxOf(field) : { x: 0, y: 0 };
  const distance = (month) => Math.hypot(boxOf(month.days[0]).x - own.x, boxOf(month.days[0]).y - own.y);
  const months = (fresh.length ? fresh : all).map((month) => ({ ...month, number: dateMonth(month, all) }));
  return months.filter((month) => month.number).sort((a, b) => distance(a) - distance(b));
}

// Without the focus, for which a calendar may close.
function selectAtOnce(option) {
  const select = option.closest("select");
  partOfPopup(select);
  option.selected = true;
  for (const type of ["input", "change"]) select.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
}

const farMonths = 36; // from there on, a list of years is worth the detour
const monthOfCell = (cell) =>
  wordsOf(ownText(cell)).length === 1 ? monthOfWord(wordsOf(ownText(cell))[0]) : undefined;
const isYearCell = (cell) => /^\d{4}$/.test(ownText(cell));

// Sets a select of years above the days to that year, or as near as it goes. False when that changes nothing.
function selectYear(month, year) {
  const isYears = (select) =>
    isVisible(select) && [...select.options].some((each) => /^\d{4}$/.test(each.label.trim()));
  const selects = boxesAround(month).flatMap((box) => [...box.querySelectorAll("select")].filter(isYears));
  const options = [...(selects[0]?.options ?? [])].filter((each) => !each.disabled && Number(each.label));
  const [option] = least(options, (each) => Math.abs(each.label - year)).elements;
  if (!option || option.selected) return false;
  selectAtOnce(option);
  return true;
}

// A heading that names the year, and can be pressed for a view of months or years.
function yearHeading(box) {
  const controls = controlsIn(box);
  const isHeading = (each) =>
    !isField(each) && /^\D{0,16}\d{4}\D{0,6}$/.test(tidy(each.textContent)) && !isUnavailable(each);
  const namesMonth = (each) =>
    !isField(each) && /^\p{L}+,? '?\d\d$/u.test(textOf(each)) && monthOfWord(wordsOf(textOf(each))[0]) >= 0;
  return controls.find(isHeading) ?? controls.find(namesMonth);
}

// In the view of years or months that a heading has opened: what leads to that month. Null when there is no such view.
function stepInOverview(box, year, month) {
  const cells = [...new Set([...textHolders(box), ...shownElements().filter((each) => !beforeFill.shown.has(each))])];
  const alike = (test) => {
    const isInSight = (cell) => test(cell) && isShowing(cell) && !isCutOff(cell);
    const groups = Map.groupBy(cells.filter(isInSight), (cell) => lineage(cell).length);
    return [...groups.values()].sort((a, b) => b.length - a.length)[0] ?? [];
  };
  const turn = (element, view) =>
    element && !isUnavailable(element) ? { state: "turn", ref: refOf(element), view } : { state: "end", view };

  const years = alike(isYearCell);
  if (years.length >= 6) {
    const cell = years.find((each) => Number(ownText(each)) === year);
    const arrow = () => arrowOf({ days: years }, year > Number(ownText(years[0])), byAny);
    return turn(cell ?? arrow(), `the years from ${ownText(years[0])}`);
  }
  const months = alike((cell) => monthOfCell(cell) !== undefined);
  if (months.length !== 12) return null;
  const shown = Number(/\b\d{4}\b/.exec(headingText(box, new Set(months)))?.[0]);
  const heading = Math.abs(shown - year) > 3 && !choosing.triedYears && yearHeading(box);
  if (heading) return { ...turn(heading, "the months"), mayFail: "triedYears" };
  const cell = months.find((each) => monthOfCell(each) === month);
  return turn(shown === year ? cell : arrowOf({ days: months }, year > shown, byAny), `the months of ${shown}`);
}

// What to press next: the "day", or something to "turn" the present `view` with, which is so many months `away`.
// What `mayFail` is named again as `failed` when the press has changed nothing.
function calendarStep({ ref, date, failed }) {
  const [year, monthOfYear, day] = date.split("-").map(Number);
  if (monthOfYear < 1 || monthOfYear > 12 || day < 1 || day > new Date(year, monthOfYear, 0).getDate())
    return { state: "invalid" };
  if (failed) choosing[failed] = true;
  const zoomed = byRef(choosing.zoomed);
  if (zoomed?.getAnimations({ subtree: true }).some((each) => isComingOrGoing(each, 0))) return { state: "none" };
  const overview = zoomed?.isConnected && stepInOverview(zoomed, year, monthOfYear - 1);
  if (overview) return overview;

  const wanted = year * 12 + monthOfYear - 1;
  const months = monthsOfField(byRef(ref));
  if (months.length === 0) return { state: "none" };
  const month = months.find((each) => each.number === wanted);
  const cell = month?.days[day - 1];
  if (cell && isUnavailable(cell)) return { state: "unavailable" };
  // A column of months that is still scrolling takes a press for a part of that.
  if (cell) return { state: "day", ref: partOfPopup(cell), unheard: Boolean(columnOf(month)) && !isChosenDay(cell) };
  return stepAmongMonths(least(months, (month) => Math.abs(wanted - month.number)).elements[0], wanted);
}

// A calendar without arrows may be one long column of months.
const columnOf = (month) =>
  boxesAround(month).find(
    (each) => /auto|scroll/.test(styleOf(each).overflowY) && each.scrollHeight > each.clientHeight + 40,
  );

// False when it does not move.
function scrollMonths(month, away) {
  const column = columnOf(month);
  if (!column) return false;
  const [before, height] = [column.scrollTop, boxOf(month.days.at(-1)).bottom - boxOf(month.days[0]).top];
  column.scrollBy({ top: away * height, behavior: "instant" });
  return column.scrollTop !== before;
}

function stepAmongMonths(nearest, wanted) {
  const away = wanted - nearest.number;
  const view = `${Math.floor(nearest.number / 12)}-${String((nearest.number % 12) + 1).padStart(2, "0")}`;
  if (Math.abs(away) >= 12 && selectYear(nearest, Math.floor(wanted / 12))) return { state: "set" };
  const byYear = Math.abs(away) >= 12 && arrowOf(nearest, away > 0, byYears);
  const years = Boolean(byYear) && !isUnavailable(byYear);
  const box = !years && Math.abs(away) > farMonths && !choosing.triedHeading && boxesAround(nearest).find(yearHeading);
  if (box) {
    choosing.zoomed = refOf(boxesAround(nearest).findLast((each) => !holds(each, byRef(choosing.opener))) ?? box);
    return { state: "turn", ref: refOf(yearHeading(box)), view: `the heading of ${view}`, mayFail: "triedHeading" };
  }
  const arrow = years ? byYear : (arrowOf(nearest, away > 0, byMonths) ?? arrowOf(nearest, away > 0, doubled));
  if (!arrow && scrollMonths(nearest, away)) return { state: "set" };
  if (!arrow || isUnavailable(arrow)) return { state: "end", view };
  return { state: "turn", ref: partOfPopup(arrow), view, away, years };
}
