// The entries of a drawn list: suggestions, or the options of a drawn select. Known by what they show.

const entrySelector = "[role=option], [role=menuitem], [role=menuitemradio], [role=treeitem]";

function listsOf(field) {
  const ids = [field, parentOf(field)].flatMap((each) =>
    each ? `${attribute(each, "aria-controls")} ${attribute(each, "aria-owns")}`.split(/\s+/) : [],
  );
  return ids.map((id) => id && field.getRootNode().getElementById?.(id)).filter(Boolean);
}

// A list without roles: it has come since the fill began, and hangs at the field.
function bareEntries(field, shown) {
  const own = boxOf(faceOf(field));
  const isNear = (box) => box.left < own.right + 20 && box.right > own.left - 20 && box.height < 120;
  const controls = new Set(scanControls().map((each) => each.element));
  const fresh = shown.filter(
    (each) => !beforeFill.shown.has(each) && isNear(boxOf(each)) && !holds(each, field) && !isField(each),
  );
  const isRow = (each) => each.localName === "li" || controls.has(each) || each.parentElement?.childElementCount > 1;
  const rows = fresh.filter(
    (each) => (isRow(each) && !/^(inline|contents)$/.test(styleOf(each).display)) || controls.has(each),
  );
  const sure = rows.filter((each) => each.localName === "li" || controls.has(each));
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
  const declared = shown.filter((each) => each.matches(entrySelector) && !foreign.some((list) => holds(list, each)));
  const own = declared.filter((each) => lists.some((list) => holds(list, each)));
  if (own.length) return own;
  const wasOpen = attribute(field, "aria-expanded") === "true" && lists.length === 0;
  const fresh = declared.filter((each) => !beforeFill.shown.has(each));
  if (fresh.length || (wasOpen && declared.length)) return fresh.length ? fresh : declared;
  return bareEntries(field, shown);
}

const wordsOf = (text) =>
  plain(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);

// 0: it reads just so. Then: it begins so; it holds those words in a row; it holds them all.
function entryRank(entry, wanted) {
  const text = textOf(entry) || nameOf(entry);
  if (plain(text) === plain(wanted)) return 0;
  const [words, sought] = [wordsOf(text), wordsOf(wanted)];
  // These repeat what was typed.
  if (sought.length === 0 || /^(no (results?|match|options?)|add |create |search for )/i.test(text)) return Infinity;
  const at = ` ${words.join(" ")} `.indexOf(` ${sought.join(" ")} `);
  if (at >= 0) return at > 0 ? 3 : words.length > sought.length ? 2 : 1;
  return sought.every((word) => words.includes(word)) ? 4 : Infinity;
}

function entries({ ref, wanted }) {
  const all = entriesOf(byRef(ref));
  const { best, elements } = least(
    all.filter((each) => !isDisabled(each)),
    (entry) => entryRank(entry, wanted),
  );
  const [first] = elements;
  return {
    shown: all.length
      ? optionsText(
          all.slice(0, 200).map((entry) => textOf(entry)),
          12,
        )
      : "",
    rivals: new Set(elements.map((entry) => textOf(entry))).size > 1,
    best: first && { ref: refOf(first), name: cut(textOf(first) || nameOf(first), 120, "…"), exact: best <= 1 },
  };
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
