// The marks of the last listing, drawn over the page for a picture.

const overlayId = "kovo-mark-overlay";
let overlay = null;

function clearMarks() {
  overlay?.remove();
  overlay = null;
  for (const element of queryAll("[data-kovo-mark]")) element.removeAttribute("data-kovo-mark");
}

function drawMarks() {
  clearMarks();
  const add = (parent, style) => {
    const part = parent.appendChild(document.createElement("div"));
    part.style.cssText = `all: initial; position: fixed; box-sizing: border-box; pointer-events: none; ${style}`;
    return part;
  };
  overlay = add(document.documentElement, "inset: 0; z-index: 2147483647");
  overlay.id = overlayId;
  // Only what is in the top layer is drawn over a modal dialog.
  overlay.popover = "manual";
  overlay.showPopover();
  for (const id of lastListed) {
    const element = marks.get(id)?.element.deref();
    const box = element && boxOf(faceOf(element));
    if (!box || box.width < 2 || box.height < 2 || box.bottom < 0) continue;
    element.setAttribute("data-kovo-mark", id);
    add(
      overlay,
      `left: ${box.left}px; top: ${box.top}px; width: ${box.width}px; height: ${box.height}px; border: 2px solid red`,
    );
    const tag = `left: ${box.left}px; top: ${Math.max(0, box.top - 15)}px; padding: 0 3px; background: red; color: white`;
    add(overlay, `${tag}; font: bold 11px/15px sans-serif`).textContent = id;
  }
}
