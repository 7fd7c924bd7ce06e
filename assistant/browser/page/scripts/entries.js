// The entries of a drawn list: suggestions, or the options of a drawn select. Known by what they show.

const entrySelector = "[role=option], [role=menuitem], [role=menuitemradio], [role=treeitem]";

function listsOf(field) {
  const ids = [field, closest(parentOf(field), "[role=combobox]") ?? parentOf(field)].flatMap((each) =>
    each ? `${attribute(each, "aria-controls")} ${attribute(each, "aria-owns")}`.split(/\s+/) : [],
  );
  return ids.map((id) => id && field.getRootNode().getElementById?.(id)).filter(Boolean);
}

// A list without roles: it has come since the fill began, and hangs at the field.
function bareEntries(field, shown) {
  const own = boxOf(faceOf(field));
  const isNear = (box) => box.left < own.right + 20 && box.right > own.left - 20 && box.height < 120;
  const isTickBox = (each) => each.localName === "label" && tickRoles.has(each.control?.type);
  const controls = new Set([...controlsIn(), ...shown.filter(isTickBox)]);
  const fresh = shown.filter(
    (each) => !beforeFill.shown.has(each) && isNear(boxOf(each)) && !holds(each, field) && !isField(each),
  );
  // It floats up.
  const isLabel = (each) => (each.localName === "label" && !isTickBox(each)) || textOf(each) === nameOf(field);
  const isRow = (each) => each.localName === "li" || controls.has(each) || each.parentElement?.childElementCount > 1;
  const rows = fresh.filter(
    (each) =>
      ((isRow(each) && !/^(inline|contents)$/.test(styleOf(each).display)) || controls.has(each)) && !isLabel(each),
  );
  const sure = rows.filter((each) => (each.localName === "li" || controls.has(each)) && textOf(each));
  const hangs = (each) =>
    Math.min(Math.abs(boxOf(each).top - own.bottom), Math.abs(own.top - boxOf(each).bottom)) < 160;
  if (!rows.some(hangs)) return [];
  const found = (sure.length ? sure : rows).slice(0, 300);
  return found.filter((each) => textOf(each) && !found.some((other) => other !== each && holds(each, other)));
}

function entriesOf(field) {
  if (!field) return [];
  const shown = shownElements();
  const lists = listsOf(field);
  const otherFields = queryAll("[role=combobox]").filter(
    (each) => beforeFill.shown.has(each) && !holds(each, field) && !holds(field, each),
  );
  const foreign = otherFields.flatMap(listsOf).filter((list) => !lists.includes(list));
  // A tag may call itself an option, in the box of the field or of the one that it has opened. It has a button that
  // takes it out.
  const tagged = [field, focused()].find((each) => each && takesTags(each));
  const tags = tagged && widgetBox(tagged);
  const isInTags = (each) => Boolean(tags) && holds(tags, each);
  const hangs = (each) => lineage(each).slice(0, lineage(each).indexOf(tags)).some(isLayer);
  const isTag = (each) => isInTags(each) && (each.querySelector("button, [role=button]") || !hangs(each));
  // A select may ask in a dialog of its own, with boxes to tick and a button that confirms.
  const isAsked = (each) =>
    !takesKeys(field) &&
    each.matches("[role=radio], [role=checkbox]") &&
    !beforeFill.shown.has(closest(each, dialogSelector) ?? each);
  const declared = shown.filter(
    (each) =>
      (each.matches(entrySelector) || isAsked(each)) && !foreign.some((list) => holds(list, each)) && !isTag(each),
  );
  const own = declared.filter((each) => lists.some((list) => holds(list, each)));
  if (own.length) return own;
  const wasOpen = attribute(field, "aria-expanded") === "true" && lists.length === 0;
  const fresh = declared.filter((each) => !beforeFill.shown.has(each));
  if (fresh.length || (wasOpen && declared.length)) return fresh.length ? fresh : declared;
  // What comes beside a number are its arrows.
  if (declaredRole(field) === "spinbutton" || field.type === "number") return [];
  return bareEntries(field, shown).filter((each) => !isInTags(each));
}

const wordsOf = (text) =>
  plain(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);

// Not what a list says when it has nothing, or to repeat what was typed.
const isOffer = (entry) =>
  !isDisabled(entry) &&
  !/^((sorry, )?no (\w+ )?(results?|match|options?|items?|data|elements?)|nothing found|add |create |search for |press (enter|return) )/i.test(
    textOf(entry),
  );

// The text above each one that is none itself, or that stands further out, as in a tree. A heading may call itself an
// option, but has no value.
function headingsOf(entries) {
  const valued = entries.filter((each) => each.hasAttribute("data-value"));
  const own = new Set(valued.length ? valued : entries);
  const headings = new Map();
  const above = [];
  const list = lineage(entries[0]).find((each) => holds(each, entries.at(-1)));
  for (const holder of textHolders(list)) {
    const entry = lineage(holder).find((each) => own.has(each));
    if (headings.has(entry)) continue; // its second line
    const left = boxOf(holder).left + parseFloat(styleOf(holder).paddingLeft);
    if (entry) headings.set(entry, above.findLast((each) => !each.entry || each.left < left - 4)?.text ?? "");
    above.push({ entry, left, text: ownText(holder) });
  }
  return headings;
}

const repeatsOthers = (heading) => /\b(popular|frequent|commonly|suggested|recent|most used)/i.test(heading);

// Of several that read alike, each is known by its heading too: "Oregon: Portland". What sends the same value is the
// same.
function namesApart(names, valueAt, headingAt) {
  const twins = Map.groupBy(names.keys(), (at) => plain(names[at]));
  const differ = (places, of) => new Set(places.map(of)).size > 1;
  const areTwo = (places) =>
    places.length > 1 &&
    (!valueAt(places[0]) || differ(places, valueAt)) &&
    differ(
      places.filter((at) => !repeatsOthers(headingAt(at))),
      headingAt,
    );
  return names.map((name, at) =>
    name && areTwo(twins.get(plain(name))) && headingAt(at) ? `${headingAt(at)}: ${name}` : name,
  );
}

function entryNames(entries) {
  let headings = null; // most lists need none
  const headingAt = (at) => (headings ??= headingsOf(entries)).get(entries[at]);
  const names = entries.map((entry) => textOf(entry) || nameOf(entry));
  return namesApart(names, (at) => attribute(entries[at], "data-value"), headingAt);
}

// 0, 1: it reads just so, or names the same time. 2: its first or its last line does. Then, when there is no second one:
// it begins so; another part of it reads so, as the end of a path or a code in brackets.
function entryRank(entry, name, wanted, fit) {
  const own = fit(name);
  if (own <= nameFits.same) return own;
  if (plain(name) === plain(wanted)) return 1;
  if (!isOffer(entry)) return Infinity;
  const isTime = (each) => /^\d\d?:\d\d ?([ap]m)?$/i.test(each);
  if (isTime(name) && isTime(wanted)) return timesNamed(name)[0] === timesNamed(wanted)[0] ? 1 : Infinity;
  const isNamed = (part) => fit(part) <= nameFits.same;
  const lines = linesOf(entry);
  if (isNamed(lines.at(-1) ?? "") || (own === nameFits.begins && lines.some(isNamed))) return 2;
  if (own === nameFits.begins) return 3;
  const inBrackets = [...name.matchAll(/\(([^()]+)\)/g)].map(([, part]) => part);
  return [...lines, name.split(/\s[/›»>→]\s/).at(-1), ...inBrackets].some(isNamed) ? 4 : Infinity;
}

// A name and what is said about it stand in boxes of their own. The letters that were typed may be marked in a name.
const linesOf = (entry) =>
  textHolders(entry).map((holder) => textOf(lineage(holder).find((each) => styleOf(each).display !== "inline")));

function isTickedEntry(entry) {
  const inMany = attribute(entry, "aria-selected") === "true" && closest(entry, "[aria-multiselectable=true]");
  const ticks = "input:checked, [aria-checked=true]";
  return Boolean(inMany || entry.matches(ticks) || entry.querySelector(ticks));
}

// Not "unselected", nor "data-[selected]:bold", which each entry has.
const saysChosen = (name) => /(?<!un|not[-_]?)(selected|checked)/i.test(name) && !/[:[]/.test(name);

// It may also be only the one in front.
const isMarked = (entry) =>
  isTickedEntry(entry) ||
  [entry, ...entry.children].some(
    (each) => attribute(each, "aria-selected") === "true" || [...each.classList].some(saysChosen),
  );

// By its own mark: the widget may only tell how many are chosen.
const isChosenEntry = (entry, field) =>
  isTickedEntry(entry) || (takesSeveral(field) && isMarked(entry) && !isInFront(entry, field));

// Some lists mark the entry that Enter would take as if it were chosen.
const isInFront = (entry, field) =>
  entry.id !== "" && [field, focused()].some((each) => each && attribute(each, "aria-activedescendant") === entry.id);

// `chosen`: it is among the widget's choices already, and a press would take it out again.
function entries({ ref, wanted }) {
  const all = entriesOf(byRef(ref));
  const [names, fit] = [new Map(entryNames(all).map((name, at) => [all[at], name])), fitTo(wanted)];
  const { best, elements } = least(all, (entry) => entryRank(entry, names.get(entry), wanted, fit));
  // When the one that is meant can't be had, no other will do.
  const first = elements.find((each) => !isDisabled(each));
  const rivals = new Set(elements.map((entry) => names.get(entry))).size > 1;
  const exact = Boolean(first) && (best <= 1 || (best === 2 && !rivals));
  const mayHold = all.length > 0 || choosing.choices.length > 1;
  choosing.had = mayHold && isAmong(choosing.choices, wanted) ? wanted : "";
  choosing.typed = byRef(ref)?.value;
  choosing.marked = exact && isMarked(first);
  // One text alone may be a placeholder.
  const isHeld = choosing.had && (!exact || isMarked(first) || choosing.choices.length > 1);
  const isRadio = first?.matches("[role=radio], [role=menuitemradio]"); // no second press takes that out
  const isChosen = exact && !isRadio && isChosenEntry(first, byRef(ref));
  const labels = all.slice(0, 200).map((entry) => names.get(entry) + (isDisabled(entry) ? " (not available)" : ""));
  return {
    shown: all.length ? optionsText(labels, 12) : "",
    rivals,
    chosen: isChosen || Boolean(isHeld),
    best: first && { ref: partOfPopup(first), name: cut(textOf(first) || nameOf(first), 120, "…"), exact },
  };
}

const takesSeveral = (field) =>
  listsOf(field).some(
    (list) => closest(list, "[aria-multiselectable=true]") ?? list.querySelector("[aria-multiselectable=true]"),
  ) ||
  lineage(field)
    .slice(0, Math.max(5, lineage(field).indexOf(widgetBox(field)) + 2))
    .some((each) => /(^|[^a-z])multi(ple|select)?([^a-z]|$)/i.test(attribute(each, "class")));

// "Spa, Gym" may stand for two entries of the list, or for two tags: `sure` when each part is one, and the whole is
// none. `inner`: the field to type in that has opened, if any.
function entriesNamed({ ref, inner, text }) {
  const parts = partsOf(text);
  const names = entriesOf(byRef(ref)).map((entry) => textOf(entry));
  if (parts.length < 2 || names.some((name) => isSameName(text, name))) return { parts: [] };
  const sure =
    parts.every((part) => names.some((name) => isSameName(part, name))) || takesTags(byRef(inner) ?? byRef(ref));
  // Not a text of several lines, or a chat: each part would be sent.
  const choosesSeveral = (each) => each && takesSeveral(each) && (suggests(each) || !takesKeys(each));
  const mayBeSeveral =
    parts.some((part) => names.some((name) => isSameName(part, name))) || [ref, inner].map(byRef).some(choosesSeveral);
  return { sure, parts: sure || mayBeSeveral ? parts : [] };
}

// After several were picked: those that the widget shows, and those that it does not. It may also tell only how many
// there are: "2 selected", or "+1" for the rest.
function showsPicked({ ref, inner, picked }) {
  const field = byRef(ref);
  const both = [field, byRef(inner)].filter((each) => each?.isConnected);
  if (!field?.isConnected) return { shown: picked, missing: [] };
  const ticked = entriesOf(field)
    .filter((entry) => isChosenEntry(entry, field))
    .flatMap((entry) => [textOf(entry), ...linesOf(entry)]);
  const texts = [...both.flatMap((each) => [...choicesOf(each), readingOf(each)]), ...ticked];
  const { shown = [], missing = [] } = Object.groupBy(picked, (each) => (isAmong(texts, each) ? "shown" : "missing"));
  const isCount = (text) => {
    const [, sign, count] = /^([+(]?) ?(\d+)/.exec(text) ?? [];
    return !isAmong(picked, text) && (Number(count) === picked.length || (sign && Number(count) === missing.length));
  };
  return texts.some(isCount) ? { shown: picked, missing: [] } : { shown, missing, value: readingOf(field) };
}

// A long list may draw only the entries in sight. Answers null when it does not scroll.
async function scrollEntries({ ref, toTop }) {
  const field = byRef(ref);
  const [entry] = entriesOf(field);
  const isLong = (each) => each.scrollHeight > each.clientHeight + 40 && styleOf(each).overflowY !== "visible";
  const list = lineage(entry).slice(1, 6).find(isLong);
  if (!list || isPage(list) || holds(list, field)) return null;
  const before = list.scrollTop;
  list.scrollTo({ top: toTop ? 0 : before + 0.9 * list.clientHeight, behavior: "instant" });
  await nextFrame();
  await nextFrame();
  return { moved: list.scrollTop !== before };
}
