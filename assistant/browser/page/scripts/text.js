// A page as lines of text.

const longestText = 2_000_000;

// `folded`: what closed details hold is told too, and all that a field holds. `view`: only what lies between its top
// and bottom.
function readable(top, { folded = true, view = null } = {}) {
  const lines = [];
  let [line, size] = ["", 0];
  const endLine = () => {
    const done = tidy(line).replace(/^(\| ?)+|( ?\|)+$/g, "");
    if (done) lines.push(done);
    size += done.length;
    line = "";
  };
  const isSeen = (node) => {
    if (!view) return true;
    const range = new Range();
    range.selectNode(node);
    const box = range.getBoundingClientRect();
    return box.bottom > view.top && box.top < view.bottom;
  };
  const addText = (node, style) => {
    if (style.visibility !== "visible" || (/\S/.test(node.data) && !isSeen(node))) return;
    const text = node.data.slice(0, longestText);
    if (!style.whiteSpace.startsWith("pre") || !text.includes("\n")) return void (line += text);
    endLine();
    for (const each of text.split("\n")) if (each.trim()) lines.push(each.trimEnd());
    size += text.length;
  };
  // `inRow`: a table's row is one line, whatever its cells hold.
  const visit = (element, inRow) => {
    const tag = element.localName;
    if (size > longestText || unread.has(tag) || isFrame(element) || element === overlay) return;
    const style = styleOf(element);
    if (style.display === "none") return;
    const isWhole = folded && /^(textarea|input)$/.test(tag) && !secretKind(element) && isVisible(element);
    if (isWhole && tag === "textarea" && element.value.includes("\n")) {
      // With its lines, the empty ones too: whoever changes a part of it types all of it anew.
      endLine();
      if (element.value.trim()) lines.push(element.value);
      size += element.value.length;
      return;
    }
    if (/^(select|textarea|input)$/.test(tag)) {
      const value = isField(element)
        ? !tickRoles.has(element.type) && (isWhole ? rawValue(element) : shownValue(element))
        : declaredRole(element) && element.value;
      return void (line += value && isSeen(element) ? ` ${value} ` : " ");
    }
    const isCell = style.display === "table-cell" || /^(cell|gridcell|columnheader)$/.test(attribute(element, "role"));
    const isRow =
      (style.display === "table-row" || attribute(element, "role") === "row") &&
      element.textContent.length < 600 &&
      !element.querySelector("tr");
    const isBlock = tag === "br" || !/^(inline|contents)/.test(style.display);
    const part = () =>
      isBlock && !inRow ? endLine() : (line += isBlock || style.display.startsWith("inline-") ? " " : "");
    part();
    const isShut = tag === "details" && !element.open;
    const summary = isShut && element.querySelector(":scope > summary");
    if (summary) visit(summary, inRow);
    if (isShut && folded) line += " [collapsed] ";
    for (const child of isShut && !folded ? [] : childrenOf(element)) {
      if (child.nodeType === Node.TEXT_NODE) addText(child, style);
      else if (isElement(child) && child !== summary) visit(child, inRow || isRow);
    }
    if (isCell && inRow) line += " | ";
    part();
  };
  visit(top, false);
  endLine();
  return cut(lines.join("\n"), longestText);
}

// One for each match; a text in their place says why the selector is none.
function texts({ selector }) {
  if (!selector) return document.documentElement ? [readable(document.body ?? document.documentElement)] : [];
  let matches;
  try {
    matches = new Set(queryAll(selector));
  } catch (error) {
    return cut(error.message, 200);
  }
  const outermost = [...matches].filter(
    (each) =>
      !lineage(each)
        .slice(1)
        .some((above) => matches.has(above)),
  );
  const shown = outermost.filter((each) => each.checkVisibility() || styleOf(each).display === "contents");
  return shown.slice(0, 5000).map((each) => readable(each));
}

// Eight lines or more that differ only in their numbers become three.
function shortenRuns(lines) {
  const shape = (line) => (line.includes(" | ") ? line.split(" | ").length : line.replace(/\d[\d.,:]*/g, "0"));
  const kept = [];
  for (let start = 0, end = 0; start < lines.length; start = end) {
    while (end < lines.length && shape(lines[end]) === shape(lines[start])) end++;
    const count = end - start;
    kept.push(...lines.slice(start, count >= 8 ? start + 3 : end));
    if (count >= 8) kept.push(`(${count - 3} more like these)`);
  }
  return kept;
}

function preview({ length }) {
  const articles = document.querySelectorAll("article");
  const regions = [
    ...document.querySelectorAll("main, [role=main]"),
    articles.length === 1 ? articles[0] : null,
    document.body,
  ];
  for (const region of regions.filter(Boolean)) {
    const text = readable(region, { folded: false });
    if (text) return cut(shortenRuns(text.split("\n")).join("\n"), length, " …");
  }
  return "";
}
