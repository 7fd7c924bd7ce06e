// Drawn sliders and steppers: where they stand, and how they are taken hold of.

const isNumeral = (text) => /^-?\d+(\.\d+)?$/.test(text);

// A small knob that is put at some percent of a long track.
function isHandle(element) {
  const box = boxOf(element);
  const isSmall = box.width <= 40 && box.height <= 40 && box.height >= 8;
  return element.style?.left.endsWith("%") && isSmall && element.offsetParent?.offsetWidth >= 100 && !textOf(element);
}

// A slider that does not say what it is: its one `handle`, the `box` around it, and the field that keeps its `number`.
function bareSlider(element) {
  if (declaredRole(element) && !(element.localName === "input" && element.readOnly)) return null;
  for (const box of lineage(element).slice(0, 5)) {
    if (isPage(box) || boxOf(box).height > 120) break;
    const inputs = [...box.querySelectorAll("input")];
    if (inputs.length === 0) continue;
    const handles = [...box.querySelectorAll("[style]")].filter((each) => isHandle(each) && isVisible(each));
    const isOne = handles.length === 1 && inputs.length === 1 && isNumeral(inputs[0].value);
    return isOne ? { box, handle: handles[0], number: inputs[0] } : null;
  }
  return null;
}

// What is dragged may follow the pointer only when the page is drawn.
async function sliderValue({ ref, dragged }) {
  await (dragged ? nextFrame().then(nextFrame) : nextTask());
  const slider = byRef(ref);
  const bare = bareSlider(slider);
  const number = (name) => (attribute(slider, name) === "" ? null : Number(attribute(slider, name)));
  const [least, most] = [number("aria-valuemin"), number("aria-valuemax")];
  const said = number("aria-valuenow") ?? parseFloat((bare?.number ?? slider).value ?? textOf(slider));
  // One that says nothing may show by its handle where it stands.
  const [handle, another] = [...slider.querySelectorAll("[style]")].filter(isHandle);
  const shown = handle && !another ? least + ((most - least) * parseFloat(handle.style.left)) / 100 : null;
  return {
    now: Number.isNaN(said) ? shown : said,
    least,
    most,
    handle: bare ? refOf(bare.handle) : roleOf(slider) === "spinbutton" ? 0 : ref,
    upright: attribute(slider, "aria-orientation") === "vertical",
    width: innerWidth,
    height: innerHeight,
  };
}

// The keys may be heard by what lies in it, or around it.
function focusSlider({ ref }) {
  const slider = bareSlider(byRef(ref))?.box ?? byRef(ref);
  for (const each of [slider, ...slider.querySelectorAll("[tabindex], input"), ...lineage(slider).slice(1, 3)]) {
    if (each.hasAttribute("tabindex") || each.localName === "input") each.focus();
    if (each === focused()) return { kept: true };
  }
  return { kept: false };
}
