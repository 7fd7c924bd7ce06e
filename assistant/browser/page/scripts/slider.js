// Drawn sliders and steppers: where they stand, and how they are taken hold of.

// What is dragged may follow the pointer only when the page is drawn.
async function sliderValue({ ref, dragged }) {
  await (dragged ? nextFrame().then(nextFrame) : nextTask());
  const slider = byRef(ref);
  const number = (name) => (attribute(slider, name) === "" ? null : Number(attribute(slider, name)));
  return {
    now: number("aria-valuenow") ?? parseFloat(slider.value ?? textOf(slider)),
    least: number("aria-valuemin"),
    most: number("aria-valuemax"),
    handle: roleOf(slider) === "slider" ? ref : 0,
    upright: attribute(slider, "aria-orientation") === "vertical",
    width: innerWidth,
    height: innerHeight,
  };
}

// The keys may be heard by what lies in it, or around it.
function focusSlider({ ref }) {
  const slider = byRef(ref);
  for (const each of [slider, ...slider.querySelectorAll("[tabindex], input"), ...lineage(slider).slice(1, 3)]) {
    if (each.hasAttribute("tabindex") || each.localName === "input") each.focus();
    if (each === focused()) return { kept: true };
  }
  return { kept: false };
}
