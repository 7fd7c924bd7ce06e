// Fields for texts of several lines: whole pages, mails, code.

// What a long text is made of, for whoever is about to replace it: "3 headings, 1 table".
function holdingsOf(field) {
  if (!field.isContentEditable && field.localName !== "textarea") return "";
  const kinds = {
    heading: "h1, h2, h3, h4, h5, h6",
    table: "table",
    list: "ul, ol",
    quote: "blockquote",
    picture: "img[src]",
    link: "a[href]",
  };
  const amount = (number, what) => `${number} ${what}${number === 1 ? "" : "s"}`;
  const parts = Object.entries(kinds)
    .map(([kind, selector]) => [field.querySelectorAll(selector).length, kind])
    .filter(([number]) => number > 0);
  const lines = textLines(field).length;
  if (parts.length === 0 && lines > 1) parts.push([lines, "line"]);
  return parts.map(([number, kind]) => amount(number, kind)).join(", ");
}

// As letters and digits: editors make other quotes and dashes of those that are typed.
const bareLines = (text) =>
  text
    .split("\n")
    .map((line) => line.replace(/[^\p{L}\p{N}]/gu, ""))
    .filter(Boolean);

function textLines(field) {
  if (!field.isContentEditable) return bareLines(field.value);
  // Such as the words that an empty editor shows.
  const fixed = [...field.querySelectorAll("[contenteditable=false]")].flatMap((each) => bareLines(each.innerText));
  return bareLines(field.innerText).filter((line) => !fixed.includes(line));
}

const isBlock = (node) => isElement(node) && /^(block|list-item|table.*)$/.test(styleOf(node).display);

// Not the handles that an editor draws on what is selected.
const isInFlow = (node) => !/^(absolute|fixed)$/.test(styleOf(node).position);
const lastIn = (node) => childrenOf(node).findLast((each) => (isElement(each) ? isInFlow(each) : each.data?.trim()));

// The paragraph, entry or cell that comes last.
function lastBlock(field) {
  const last = lastIn(field);
  return isBlock(last) && last.isContentEditable ? lastBlock(last) : field;
}

// What a line behind the last one would become a part of.
const forms = {
  table: "table, figure",
  list: "ul, ol, dl",
  heading: "h1, h2, h3, h4, h5, h6",
  quote: "blockquote",
  code: "pre",
  rule: "hr",
};
const formOf = (node) => Object.keys(forms).find((form) => node.matches(forms[form]));
function lastForm(field) {
  const last = lastIn(field);
  return isBlock(last) ? (formOf(last) ? last : lastForm(last)) : null;
}

const endsEmpty = (field) => lastBlock(field) !== field && bareLines(lastBlock(field).innerText).length === 0;

// One step on the way out of that, to an empty paragraph behind it. `out`: the caret stands there. Many editors take
// one that is put there, others only what Enter would make.
function stepOut({ ref, first }) {
  const field = byRef(ref);
  const last = lastForm(field);
  if (last && first) {
    const paragraph = document.createElement("p");
    paragraph.append(document.createElement("br"));
    last.after(paragraph);
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  } else if (last?.matches(`${forms.list}, ${forms.heading}`)) newParagraph();
  getSelection().selectAllChildren(lastBlock(field));
  getSelection().collapseToEnd();
  return { out: !first && !last && endsEmpty(field) };
}

let linesBefore = []; // of the field that is being added to

function beginAdding({ ref }) {
  const field = byRef(ref);
  linesBefore = textLines(field);
  field.focus();
  if (field.isContentEditable) {
    getSelection().selectAllChildren(lastBlock(field));
    getSelection().collapseToEnd();
  } else field.setSelectionRange(field.value.length, field.value.length);
  const isEditor = field.isContentEditable;
  const last = isEditor && lastForm(field);
  const isLexical = field.matches("[data-lexical-editor]");
  if (last) return { isEditor, isLexical, form: formOf(last) };
  const holdsLines = isEditor || field.localName === "textarea";
  const isOnNewLine = isEditor ? endsEmpty(field) : field.value.endsWith("\n");
  return { isEditor, isLexical, newLine: holdsLines && linesBefore.length > 0 && !isOnNewLine };
}

// An editor may have corrected a word, or drawn a smile for its name: most letters still follow each other.
function isAlike(line, wanted) {
  const pairsOf = (text) => Array.from(text.toLowerCase().slice(1), (letter, at) => text[at].toLowerCase() + letter);
  const [has, was] = [new Set(pairsOf(line)), pairsOf(wanted)];
  const missing = was.filter((pair) => !has.has(pair)).length;
  return line === wanted || (missing <= 12 && missing * 2 < was.length && line.length <= wanted.length + 12);
}
const areAlike = (lines, wanted) =>
  wanted.length === lines.length && wanted.every((line, at) => isAlike(lines[at], line));

// Such an editor, and none that has cut the text short.
const isCorrected = (field, text) =>
  field.isContentEditable &&
  !tidy(text).startsWith(tidy(field.innerText)) &&
  areAlike(textLines(field), bareLines(text));

// Whether the lines of a text stand in the field as such, behind those that it had. Some editors drop the breaks
// between lines that come at once, or all lines but the first. `joined`: it shows them, but holds one paragraph, and so
// may the page that is made of it.
function keepsLines({ ref, text, adds }) {
  const field = byRef(ref);
  const kept = areAlike(textLines(field), [...(adds ? linesBefore : []), ...bareLines(text)]);
  const isJoined = (each) => isBlock(each) && isOneParagraph(each) && bareLines(each.innerText).length > 1;
  return { kept, joined: kept && [...field.querySelectorAll("*")].some(isJoined) };
}

// As Enter would, but no page takes it for "send". Some editors hear of it first, and make the paragraph themselves.
function newParagraph() {
  const told = { inputType: "insertParagraph", bubbles: true, cancelable: true, composed: true };
  if (focused()?.dispatchEvent(new InputEvent("beforeinput", told))) document.execCommand("insertParagraph");
}

// An editor for code draws its text itself, often only what is in view. Some take the keys by a field too small to see.
const isKeyhole = (field) => {
  if (field?.editContext) return true;
  if (field?.localName !== "textarea" || field.readOnly) return false;
  // A slot, and whatever else is laid out only by what it holds, has no size.
  const box = lineage(field)
    .slice(1)
    .find((each) => styleOf(each).display !== "contents");
  return [field, box].some((each) => boxOf(each).width < 12);
};
// An editor for pages may also want neither a translation nor a check of its words, but it has paragraphs.
const hasParagraphs = (field) => Boolean(field.querySelector("p, li, h1, h2, h3, [data-slate-node]"));
const editsCode = (field) =>
  isKeyhole(field) ||
  (field.isContentEditable && attribute(field, "translate") === "no" && !field.spellcheck && !hasParagraphs(field));

// The box in which it draws the text. A cell of a notebook may be one line high.
const drawnEditor = (field) =>
  lineage(field).find((each) => each !== field && boxOf(each).height >= 12 && boxOf(each).width >= 60);
// Whether an element is a part of that editor, or holds it and no other one.
const belongsToEditor = (element, field) =>
  holds(drawnEditor(field), element) ||
  (holds(element, field) && [...element.querySelectorAll("textarea, [role=textbox]")].filter(isKeyhole).length === 1);

// The selected text, as a copy would have it. `shows`: the editor draws words, though nothing can be had of them.
function copied({ ref }) {
  const field = byRef(ref);
  const clipboardData = new DataTransfer();
  field.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true, composed: true }));
  const own = () => field.value?.slice(field.selectionStart, field.selectionEnd) ?? "";
  const text = clipboardData.getData("text/plain") || own();
  // Not the words that an empty editor shows.
  const hints = [...drawnEditor(field).querySelectorAll("[class*=placeholder i]")].map((each) => each.textContent);
  const shown = hints.reduce((words, hint) => words.replace(tidy(hint), ""), tidy(drawnEditor(field).innerText));
  return { text: text.slice(0, 5e6), shows: !text.trim() && /\p{L}/u.test(shown) };
}

// In place of what is selected.
function paste({ ref, text }) {
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", text);
  const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true });
  byRef(ref).dispatchEvent(event);
}

// One whose field is itself the paragraph, as in a page that is built of blocks. It takes breaks, and no paragraphs.
const isOneParagraph = (field) => field.isContentEditable && ![...field.children].some(isBlock);
