// In every frame, in a world of its own: tells the panel what a picture of the page can't show.
(() => {
  const tell = (type, facts) => kovoTell(JSON.stringify({ type, ...facts }));
  const cut = (text, length) =>
    Array.from(text.slice(0, 2 * length))
      .slice(0, length)
      .join("");
  const tidy = (text, length) =>
    cut(
      text
        .slice(0, 4 * length)
        .replace(/\s+/g, " ")
        .trim(),
      length,
    );
  const pathOf = (event) => event.composedPath().filter((each) => each instanceof Element);
  const on = (type, act) => addEventListener(type, (event) => event.isTrusted && act(event, pathOf(event)[0]), true);
  const told = {};
  const tellChange = (type, facts) => {
    if (told[type] !== JSON.stringify(facts)) tell(type, facts);
    told[type] = JSON.stringify(facts);
  };

  const isTextField = (element) =>
    element?.isContentEditable ||
    element?.matches(
      "textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit], [type=range], [type=file], [type=color])",
    );
  const labelOf = (element) =>
    tidy(
      element.getAttribute("aria-label") || element.labels?.[0]?.innerText || element.getAttribute("placeholder") || "",
      60,
    );

  function selectedText() {
    const field = document.activeElement;
    if (!field?.matches("input, textarea")) return cut(String(getSelection()), 100_000);
    return field.type === "password"
      ? ""
      : cut(field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0), 100_000);
  }

  // The browser's own pickers are windows that no picture shows.
  let picking = null;
  const isSelect = (element) => element?.localName === "select" && !element.multiple && element.size <= 1;
  const hasPicker = (element) =>
    element?.localName === "input" && /^(date|time|datetime-local|month|week|color)$/.test(element.type);

  // The box counts from the pointer, whose place in the tab the driver knows.
  function openPicker(event, field) {
    if (field.disabled || field.readOnly) return;
    event.preventDefault();
    field.focus();
    picking = field;
    const box = field.getBoundingClientRect();
    const options = [...(field.options ?? [])].slice(0, 2000).map((option) => ({
      label: tidy(option.label, 200),
      disabled: option.matches(":disabled") || option.hidden,
      group: tidy(option.parentElement.label ?? "", 200),
    }));
    const [x, y] = [box.x - (event.clientX ?? 0), box.y - (event.clientY ?? 0)];
    const { value, min, max, step, selectedIndex: selected } = field;
    const kind = isSelect(field) ? "select" : field.type;
    tell("picker", {
      kind,
      x,
      y,
      w: box.width,
      h: box.height,
      pointer: "clientX" in event,
      value,
      min,
      max,
      step,
      options,
      selected,
    });
  }

  globalThis.kovoPick = ({ index, value }) => {
    const field = picking;
    if (!field?.isConnected || (isSelect(field) && (field.options[index]?.matches(":disabled") ?? true))) return false;
    if (isSelect(field)) field.selectedIndex = index;
    else field.value = value;
    setTimeout(() => {
      field.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
      field.dispatchEvent(new Event("change", { bubbles: true }));
    });
    return true;
  };

  on("mousedown", (event, target) => event.button === 0 && isSelect(target) && openPicker(event, target));
  on("keydown", (event, target) => {
    const opens = event.key === " " || (event.altKey && event.key === "ArrowDown");
    if (opens && (isSelect(target) || hasPicker(target))) openPicker(event, target);
  });
  on("click", (event, target) => {
    // Elsewhere in a date field, its parts are typed.
    const onIcon =
      hasPicker(target) && (target.type === "color" || event.clientX > target.getBoundingClientRect().right - 36);
    if (onIcon) return openPicker(event, target);
    const control = pathOf(event).find((each) => each.matches("a, button, summary, [role=button], [role=link], input"));
    if (!control || isTextField(control)) return;
    const name = labelOf(control) || tidy(control.innerText || (control.type === "submit" ? control.value : ""), 60);
    if (name) tell("pressed", { name });
  });
  // Never what was typed.
  on("input", (_, target) => isTextField(target) && tell("typed", { name: labelOf(target) }));

  on("mouseover", (event, target) => {
    if (!target) return;
    const cursor = getComputedStyle(target).cursor.split(",").at(-1).trim();
    tell("cursor", { cursor: cursor !== "auto" ? cursor : isTextField(target) ? "text" : "default" });
  });
  on("focusin", (_, target) => tellChange("editing", { editing: Boolean(isTextField(target)) }));
  on("focusout", () => tellChange("editing", { editing: false }));
  for (const type of ["mouseup", "keyup"])
    on(type, () => setTimeout(() => tellChange("selection", { text: selectedText() })));

  addEventListener("contextmenu", (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const path = pathOf(event);
    const link = path.find((each) => each instanceof HTMLAnchorElement)?.href ?? "";
    const image = path.find((each) => each instanceof HTMLImageElement)?.currentSrc ?? "";
    tell("context", {
      link: cut(link, 8000),
      image: cut(image, 8000),
      selection: selectedText(),
      editable: Boolean(isTextField(path[0])),
    });
  });

  if (window !== top) return;
  const tellHead = () => {
    const usual = location.protocol.startsWith("http") ? `${location.origin}/favicon.ico` : "";
    const icon = document.querySelector("link[rel~=icon i]")?.href ?? usual;
    tellChange("head", { title: cut(document.title, 300), icon: icon.length <= 20_000 ? icon : usual });
  };
  addEventListener("DOMContentLoaded", () => {
    tellHead();
    if (document.head)
      new MutationObserver(tellHead).observe(document.head, { subtree: true, childList: true, characterData: true });
  });
})();
