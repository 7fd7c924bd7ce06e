// What an element is to a person: its role, name, value and state.

const controlRoles = new Set(
  `button link checkbox radio switch tab menuitem menuitemcheckbox menuitemradio option combobox textbox
   searchbox slider spinbutton treeitem`.split(/\s+/),
);
const tickRoles = new Set(["checkbox", "radio", "switch", "menuitemcheckbox", "menuitemradio"]);
const buttonTypes = new Set(["button", "submit", "reset", "image"]);
const valueTypes = new Set(["date", "time", "datetime-local", "month", "week", "color", "range"]);
const unread = new Set(["script", "style", "noscript", "template", "head"]);

// The box of a drawn select may keep the real one, hidden.
const hidesSelect = (box) => box?.firstElementChild?.localName === "select" && !box.firstElementChild.checkVisibility();

// Empty for what is no control by its own word.
function declaredRole(element) {
  const tag = element.localName;
  const aria = attribute(element, "role").trim().split(" ")[0];
  if (tag === "select") return "select";
  if (controlRoles.has(aria)) return aria;
  if (drawnSwitches.has(element)) return "switch";
  if (tag === "input") {
    if (element.type === "hidden") return "";
    if (buttonTypes.has(element.type)) return "button";
    return tickRoles.has(element.type) ? element.type : `input/${element.type}`;
  }
  if (tag === "a") return element.hasAttribute("href") ? "link" : "";
  if (tag === "button" || tag === "summary") return "button";
  if (tag === "textarea") return "textarea";
  if (element.hasAttribute("tabindex") && hidesSelect(element)) return "combobox";
  const mayEdit = element.hasAttribute("contenteditable") || tag === "body";
  return mayEdit && element.isContentEditable && !element.parentElement?.isContentEditable ? "editable" : "";
}
const roleOf = (element) => declaredRole(element) || "clickable";
const leadsElsewhere = (link) => link.localName === "a" && /^(?!#|javascript:)./.test(attribute(link, "href"));

// Whether a price is only news, which may change by the minute, as that of a share. One that speaks of buying is meant.
function showsNews(element) {
  const buys =
    /\b(bid|book|buy|cart|basket|check ?out|hire|order|pay|purchas|rent|reserv|subscri|buch|kauf|bestell|miet|zahl|warenkorb|achet|command|louer|panier|compr|pag[ao]|pedi|alquil|carrito|prenot|acquist|ordin|carrello)/;
  const [name, isLink] = [nameOf(element), declaredRole(element) === "link" && leadsElsewhere(element)];
  return isLink && /\p{Sc}|%/u.test(name) && !buys.test(plain(name));
}

const opensList = (element) => element.matches("[role=combobox], input[aria-haspopup=listbox]");

function takesKeys(element) {
  if (element.localName !== "input")
    return element.localName === "textarea" || element.isContentEditable || Boolean(element.editContext);
  // A select that wants no keyboard takes a letter as the choice of the first entry that begins so.
  if (element.inputMode === "none" && opensList(element)) return false;
  const type = element.type;
  return !(buttonTypes.has(type) || tickRoles.has(type) || valueTypes.has(type) || type === "file");
}

const isField = (element) =>
  /^(input\/.*|textarea|select|editable|combobox|textbox|searchbox|slider|spinbutton|checkbox|radio|switch)$/.test(
    declaredRole(element),
  );

// The words that stand in a node, as a name is made of them. `without` is left out.
function wordsIn(node, without = null, budget = { left: 300 }) {
  if (node.nodeType === Node.TEXT_NODE) {
    budget.left -= node.data.trim().length;
    return node.data.slice(0, 1000);
  }
  if (!isElement(node) || node === without || budget.left <= 0 || unread.has(node.localName)) return "";
  if (node.localName === "select" || node.localName === "textarea") return " ";
  const style = styleOf(node);
  if (style.display === "none" || style.visibility === "hidden") return "";
  if (isIconFont(style) && !node.firstElementChild) return ` ${attribute(node, "aria-label")} `;
  if (node.localName === "img") return ` ${attribute(node, "alt")} `;
  if (node.localName === "svg")
    return ` ${attribute(node, "aria-label") || (node.querySelector("title")?.textContent ?? "")} `;
  const words = childrenOf(node)
    .map((child) => wordsIn(child, without, budget))
    .join("");
  // What a box to tick calls itself is not among the words of its row.
  const said = words.trim() || tickRoles.has(attribute(node, "role")) ? words : words + attribute(node, "aria-label");
  return /^(inline|contents)$/.test(style.display) && node.localName !== "br" ? said : ` ${said} `;
}
const textOf = (node, without = null) => tidy(wordsIn(node, without));

const partsByIds = (element, name) =>
  attribute(element, name)
    .split(/\s+/)
    .map((id) => id && element.getRootNode().getElementById?.(id))
    .filter(Boolean);

function textOfIds(element, name) {
  const texts = partsByIds(element, name).map((part) => textOf(part) || cut(part.textContent, 300));
  return tidy(texts.join(" "));
}

function holdsControl(node) {
  const controls = `input:not([type=hidden]), select, textarea, button,
    [role=combobox], [role=checkbox], [role=radio], [role=switch]`;
  return (
    isElement(node) &&
    [node, ...node.querySelectorAll(controls)].some((each) => each.matches(controls) && isVisible(each))
  );
}

// A web component is labelled as a whole, also for the field inside it, and does not tell us by which labels.
function labelsOf(element) {
  if (element.labels?.length) return [...element.labels];
  const host = element.localName.includes("-") ? element : element.getRootNode().host;
  if (!host || (host !== element && !isField(element))) return [];
  const named = host.id ? host.getRootNode().querySelectorAll(`label[for="${CSS.escape(host.id)}"]`) : [];
  return [...new Set([host.closest("label"), ...named])].filter((label) => label?.control === host);
}

const tiedLabel = (element) =>
  tidy(
    labelsOf(element)
      .map((label) => textOf(label, element))
      .join(" "),
  );

function isSelfLabelled(element) {
  const label = element.getRootNode().getElementById?.(attribute(element, "aria-labelledby"));
  return Boolean(label) && element.contains(label);
}

// A date in parts is a group with a label, and its one button opens the calendar. That label, for that button.
function dateOpenedBy(button) {
  const group = button.localName === "button" && button.closest("[role=group]");
  const isDate = group && group.querySelectorAll("[role=spinbutton]").length >= 3;
  if (!isDate || [...group.querySelectorAll("button")].at(-1) !== button) return "";
  return textOfIds(group, "aria-labelledby") || attribute(group, "aria-label");
}

function nameOf(element) {
  const field = isField(element);
  const isNative = /^(input|select|textarea)$/.test(element.localName);
  const showsItsName = !isNative && (!field || tickRoles.has(declaredRole(element)));
  const ways = [
    // Some drawn selects are labelled by their own choice.
    () => (field && !showsItsName && isSelfLabelled(element) ? "" : textOfIds(element, "aria-labelledby")),
    () => attribute(element, "aria-label"),
    () => tiedLabel(element),
    () => (isNative && !field ? attribute(element, "alt") || element.value || element.type : ""),
    () => (showsItsName ? textOf(element) : ""),
    () => attribute(element, "title"),
    () => (field ? captionOf(element) : ""),
    () =>
      attribute(element, "placeholder") ||
      attribute(element, "aria-placeholder") ||
      attribute(element, "data-placeholder"),
    () => (field ? sharedCaptionOf(element) || attribute(element, "name") || textOf(element) : iconName(element)),
    () => (!field && bareSlider(element) ? captionOf(element) : ""),
  ];
  // A drawn select may call itself by its choice. It is known by its label, which stays.
  const choice = field && !isNative && !showsItsName ? textOf(element) : "";
  for (const way of ways) {
    const name = tidy(way());
    if (name && name !== choice) return cut(name, 120, "…");
  }
  return cut(choice, 120, "…");
}

/** @type {[string, RegExp][]} */
const secretKinds = [
  [
    "card",
    /\bcc (number|csc|exp|name)|(^|\| )((enter|your|credit|debit|or|and)\W+)*(credit|debit|payment) ?card( info(rmation)?)?\W*( \||$|\()|\b(credit|debit|payment) ?card ?(number|no|num|details|data)\b|(?<!(gift|loyalty|library|id|member|membership) )\bcard ?(number|num|no|expiry|expiration|verification|security)\b|\b(cvv|cvc|csc)2?\b|(?<!dd ?\/ ?)\bmm ?\/ ?yy|name on card/,
  ],
  ["otp", /one time (code|password|pin)|\botp\b|\b(verification|security|authentication|sms|2fa) code\b/],
  ["upi", /\b(upi|vpa)\b/],
  ["password", /\b(password|passcode|passphrase)\b/],
];
const passwordFields = new WeakSet(); // "show password" makes a text field of one

// What of the person's own a field takes.
function secretKind(element) {
  if (element.type === "password") passwordFields.add(element);
  if (!takesKeys(element) && element.localName !== "select") return "";
  const markup = ["autocomplete", "name", "id", "placeholder"].map((name) => attribute(element, name));
  // Lists of any kind say so, to keep the browser's own suggestions away.
  if (markup[0] === "new-password" && attribute(element, "role") === "combobox") markup.shift();
  const about = [nameOf(element), ...markup]
    .join(" | ")
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replace(/[-_]/g, " ")
    .toLowerCase();
  return secretKinds.find(([, pattern]) => pattern.test(about))?.[0] ?? (passwordFields.has(element) ? "password" : "");
}

// "true" or "false" for what is no box to tick, but is on or off all the same.
function toggleState(element) {
  if (isField(element) || element.hasAttribute("aria-haspopup")) return "";
  if (/^(treeitem|option|tab)$/.test(declaredRole(element)))
    return attribute(element, "aria-checked") || attribute(element, "aria-selected");
  return element.hasAttribute("aria-expanded") ? "" : attribute(element, "aria-pressed");
}

function isTicked(element) {
  if (toggleState(element)) return toggleState(element) === "true";
  if (drawnSwitches.has(element)) return isKnobOn(element);
  const isMute = attribute(element, "role") === "switch" && !element.hasAttribute("aria-checked");
  if (isMute && element.localName !== "input")
    return knobOf(element) === undefined ? /checked/i.test(attribute(element, "class")) : isKnobOn(element);
  const saysItself = element.localName !== "input" || element.matches("[role=switch][aria-checked]");
  return saysItself ? attribute(element, "aria-checked") === "true" : element.checked;
}

function rawValue(element) {
  const role = declaredRole(element);
  if (tickRoles.has(role)) return isTicked(element) ? "checked" : "unchecked";
  if (role === "select") return [...element.selectedOptions].map((option) => tidy(option.label)).join(", ");
  if (role === "input/file") return [...element.files].map((file) => file.name).join(", ");
  if (!isField(element)) return "";
  // A drawn slider may keep a range whose own limits cut its number off.
  if (element.type === "range") return attribute(element, "aria-valuenow") || element.value;
  if (/^(input|textarea)$/.test(element.localName))
    return element.value || (opensList(element) ? choiceBeside(element) : "") || severalChosen(element);
  const told = attribute(element, "aria-valuetext") || attribute(element, "aria-valuenow");
  if (told || role === "combobox") return told || tidy(choiceIn(element, nameOf(element)));
  const text = textOf(element);
  return text === attribute(element, "aria-label") ? "" : text; // which stands in for what is empty
}

// The words in the box of a drawn select, without its label, its icons and the list that hangs from it.
function choiceIn(box, name) {
  const hangs = (each) => styleOf(each).position === "absolute" && boxOf(each).top > boxOf(box).bottom - 4;
  const partOf = (child) => {
    const words = wordsIn(child);
    if (!isElement(child) || !words.trim()) return words;
    if (tidy(words) === name || child.matches("svg, [aria-live]") || hangs(child)) return " ";
    const inner = childrenOf(child).some(isElement) ? choiceIn(child, name) : words;
    return /^(inline|contents)$/.test(styleOf(child).display) ? inner : ` ${inner} `;
  };
  return childrenOf(box).slice(0, 50).map(partOf).join("");
}

// Each has a box of its own beside the empty field.
const severalChosen = (input) =>
  input.localName === "input" && (opensList(input) || takesTags(input)) ? tidy(choicesOf(input).join(", ")) : "";

// A drawn select shows its choice beside an empty field, in a box that is hardly larger than that.
function choiceBeside(input) {
  for (const box of lineage(input).slice(1, 3)) {
    if (boxOf(box).height > 60 || box.querySelector("label, button, a") || box.localName === "label") break;
    if (textOf(box)) return tidy(choiceIn(box, nameOf(input)));
  }
  return "";
}

const shownValue = (element) => (secretKind(element) ? "" : cut(rawValue(element), 200, "…"));
const isDisabled = (element) => element.matches(":disabled") || Boolean(closest(element, "[aria-disabled=true]"));
const isRequired = (element) => element.required === true || attribute(element, "aria-required") === "true";
const isInvalid = (element) => attribute(element, "aria-invalid") === "true" || element.matches(":user-invalid");
const looksInvalid = (element) => /(^|[\s_-])(error|invalid)\b/i.test(attribute(element, "class"));

// What the page says is wrong with a field.
function faultOf(field) {
  const told = isInvalid(field) && (textOfIds(field, "aria-errormessage") || textOfIds(field, "aria-describedby"));
  if (told) return told;
  for (const group of lineage(field).slice(1, 4)) {
    if (isPage(group) || group.querySelectorAll("input:not([type=hidden], [type=radio]), select, textarea").length > 1)
      break;
    const notes = [...group.querySelectorAll("[role=alert], [class*=error i], [class*=invalid i]")];
    const note = notes.find((each) => !each.contains(field) && isVisible(each) && textOf(each));
    if (note) return textOf(note);
  }
  return field.matches(":user-invalid") ? field.validationMessage : "";
}

function needsInput(element) {
  if (!isField(element) || isDisabled(element)) return false;
  if (isInvalid(element) || faultOf(element) || looksInvalid(element)) return true;
  if (element.validity?.valueMissing) return true;
  if (declaredRole(element) !== "checkbox") return isRequired(element) && !rawValue(element);
  return (
    !isTicked(element) && (isRequired(element) || /\b(agree|accept|confirm|terms|acknowledge)/i.test(nameOf(element)))
  );
}

// What such a box holds keeps its size, and is cut off.
const isForReadersAlone = (box) =>
  Boolean(box) && boxOf(box).width <= 1 && boxOf(box).height <= 1 && styleOf(box).overflowX !== "visible";

// What is pressed for it: a hidden box has a styled label.
function faceOf(element) {
  if (element.localName !== "input") {
    const isHidden = tickRoles.has(attribute(element, "role")) && !isVisible(element);
    return (isHidden && labelsOf(element).find((label) => isVisible(label))) || element;
  }
  if (tickRoles.has(element.type) || element.type === "file") {
    const isPlain =
      isVisible(element) &&
      element.checkVisibility({ opacityProperty: true }) &&
      boxOf(element).right > 0 &&
      !isForReadersAlone(parentOf(element));
    return isPlain ? element : (labelsOf(element).find((label) => isVisible(label)) ?? element);
  }
  const isDrawnOver = opensList(element) || element.type === "range";
  if (!isDrawnOver || !element.checkVisibility({ visibilityProperty: true })) return element;
  if (isVisible(element) && boxOf(element).width >= 12 && boxOf(element).right > 0) return element;
  const boxes = lineage(element).slice(1, 3);
  return boxes.find((box) => isVisible(box)) ?? boxes[0];
}

function who({ ref }) {
  const element = byRef(ref);
  if (!element) return {};
  return {
    ref,
    role: roleOf(element),
    name: nameOf(element),
    value: toggleState(element) ? (isTicked(element) ? "checked" : "unchecked") : shownValue(element),
    kind: secretKind(element),
    showsNews: showsNews(element),
    disabled: isDisabled(element),
    ticked: isTicked(element),
    empty: element.isConnected && element === focused() && !rawValue(element),
  };
}
