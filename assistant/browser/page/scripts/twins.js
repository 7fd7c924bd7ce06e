// Fields of one name, as those for the names of several travellers. A person tells them apart by what stands above
// them, else by their order.

const recordSelector = "tr, li, article, [role=row], [role=listitem], [role=article]";
const headingSelector = "h1, h2, h3, h4, h5, h6, [role=heading]";

// The entry of a list or a table that holds the field and none of the `others`. A row that only has its label is none.
function recordAround(field, others) {
  const isRecord = (each) =>
    each.matches(recordSelector) &&
    !isSameName(nameOf(field), textOf(each, field)) &&
    others.every((other) => other === field || !holds(each, other));
  return lineage(field).slice(0, 9).find(isRecord);
}

// The innermost first: the groups that the field lies in, then the headings that it stands under.
function titlesOf(field) {
  const titles = groupNamesOf(field);
  let level = Infinity;
  for (const heading of [...document.querySelectorAll(headingSelector)].toReversed()) {
    const own = Number(attribute(heading, "aria-level") || heading.localName[1]) || 2;
    const isAbove = heading.compareDocumentPosition(field) === Node.DOCUMENT_POSITION_FOLLOWING;
    if (!isAbove || own >= level || !isVisible(heading)) continue;
    level = own;
    titles.push(textOf(heading));
  }
  return titles.filter(Boolean);
}

// As an editor without a label is, which is called by its text.
function isNameless(field) {
  const name = nameOf(field);
  return !name || (/^(editable|textbox)$/.test(roleOf(field)) && name === cut(tidy(textOf(field)), 120, "…"));
}

// `place`: "2 of 3", of fields. `under`: a title that none of the others has. A row that begins as another does tells
// nothing.
function apartFromTwins(field) {
  const fill = isField(field) && declaredRole(field) !== "radio";
  const target = { name: nameOf(field), role: roleOf(field), fixed: true, fill };
  const isLikeIt = (each) => isField(each) && roleOf(each) === target.role && isNameless(each);
  const twins =
    fill && isNameless(field)
      ? controlsIn().filter(isLikeIt)
      : (findByName({ ...target, option: "" })?.matches.map(({ ref }) => byRef(ref)) ?? []);
  const at = twins.indexOf(field);
  if (at < 0 || twins.length < 2) return {};
  const titles = twins.map(titlesOf);
  const isOwn = (title) =>
    title.length <= 80 && titles.every((each, i) => i === at || !each.some((other) => isSameName(title, other)));
  const under = (!recordAround(field, twins) && titles[at].find(isOwn)) || "";
  if (!isField(field)) return { under };
  const alikes = lookAlikes(twins);
  const beginnings = twins.map((each) => rowText(alikes.rowOf(each), each).split(" ").slice(0, 4).join(" "));
  const isLike = beginnings.some((each, i) => i !== at && each === beginnings[at]);
  return { place: `${at + 1} of ${twins.length}`, under, ...(isLike && { context: under }) };
}

// None when there are more or fewer of them than there were.
function inPlace(fields, place) {
  if (!place) return fields;
  const [at, count] = place.split(" of ").map(Number);
  return fields.length === count ? fields.slice(at - 1, at) : [];
}
