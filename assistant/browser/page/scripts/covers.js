// What lies over an element, and the most private way out of it. Never by accepting, signing up or paying.

const dialogSelector = "dialog[open], [role=dialog], [role=alertdialog], [aria-modal=true]";
const aboutConsent = /cookie|consent|privacy|tracking|datenschutz|confidentialit|privacidad/i;

// Best first. Outside a question of consent, "Decline" may turn down something that matters.
const waysOut = [
  {
    consent: true,
    name: /^(i )?(reject|decline|deny|refuse|disagree)( all| non-essential| optional| additional| analytics)?( cookies)?$|^(alle )?ablehnen$|^(tout )?refuser$|^rechazar( todo| todas)?$|^rifiuta( tutto)?$|^(alles )?weigeren$/,
  },
  {
    consent: true,
    name: /^(use |accept |allow )?(only (strictly )?(essential|necessary|required)( cookies)?|(strictly )?(essential|necessary|required)( cookies)?( only)?)$|^continue without (accepting|agreeing)$|^nur (notwendige|erforderliche)( cookies)?$|^continuer sans accepter$/,
  },
  {
    name: /^(close|dismiss)( (this|the))?( (dialog|modal|popup|pop-up|window|banner|message|notice|notification|overlay|ad|offer|newsletter|form))?$|^[×✕✖✗╳x]$|^(schließen|fermer|cerrar|chiudi|sluiten)$/,
  },
  { name: /^(no,? thanks?( you)?\b.*|not now|(maybe|remind me) later|not interested|continue to (the )?site)$/ },
  { consent: false, name: /^got it$/ },
];

function isLayer(element) {
  return (
    element.matches(dialogSelector) || (/^(fixed|sticky|absolute)$/.test(styleOf(element).position) && !isPage(element))
  );
}

// The outermost one that holds `node` and not the target.
function layerOf(node, target) {
  const apart = lineage(node).filter((each) => !holds(each, target));
  return apart.findLast((each) => styleOf(each).position === "fixed") ?? apart.findLast(isLayer) ?? apart.at(-1);
}

function wayOutOf(layer) {
  const consent = aboutConsent.test(tidy(wordsIn(layer, null, { left: 3000 })));
  const controls = controlsIn(layer).filter((each) => !isField(each) && !isDisabled(each));
  for (const way of waysOut.filter((each) => (each.consent ?? consent) === consent)) {
    const closer = controls.find((each) => way.name.test(plain(nameOf(each)).replace(/[.!]$/, "")) && freePoint(each));
    if (closer) return { ref: refOf(closer), name: nameOf(closer) };
  }
  return null;
}

function frameSite(frame) {
  return URL.parse(frame.src)?.hostname || "a sandbox";
}

function coverName(layer) {
  if (isFrame(layer)) return `a frame from ${frameSite(layer)}`;
  const dialog = layer.matches(dialogSelector)
    ? layer
    : [...layer.querySelectorAll(dialogSelector)].find((each) => isVisible(each));
  const heading = [...layer.querySelectorAll("h1, h2, h3, h4")].find((each) => isVisible(each));
  const said =
    (dialog && (textOfIds(dialog, "aria-labelledby") || attribute(dialog, "aria-label"))) || textOf(heading ?? layer);
  const kind = dialog ? "dialog" : "layer";
  return said ? `${kind} ${JSON.stringify(cut(said, 60, "…"))}` : `a ${kind} without text`;
}

// A backdrop says nothing, and what belongs to it lies beside it: the layers that are in front anywhere.
function layersInFront(target) {
  const layers = new Set();
  for (const y of [0.5, 0.35, 0.65, 0.2, 0.8, 0.95, 0.05]) {
    for (const x of [0.5, 0.15, 0.85]) {
      const hit = elementAt(x * innerWidth, y * innerHeight);
      const layer = hit && layerOf(hit, target);
      if (layer && isLayer(layer)) layers.add(layer);
    }
  }
  return [...layers];
}

function coveredBy(hit, target) {
  const own = hit && layerOf(hit, target);
  if (
    !own &&
    !isInert(target) &&
    !closest(target, "[aria-hidden=true]") &&
    styleOf(document.body).pointerEvents !== "none"
  ) {
    return { state: styleOf(target).pointerEvents === "none" ? "disabled" : "hidden" };
  }
  const isBackdrop = !own || (boxOf(own).height >= 0.9 * innerHeight && !textOf(own) && !isFrame(own));
  const layers = [own, ...(isBackdrop ? layersInFront(target) : [])].filter(Boolean);
  const frameIn = (layer) =>
    isFrame(layer) ? layer : [...layer.querySelectorAll("iframe")].find((each) => isVisible(each));
  // The close button of what is part of the page may remove something for good.
  for (const layer of layers.filter(isLayer)) {
    const closer = wayOutOf(layer);
    if (closer) return { state: "covered", cover: coverName(layer), closer };
  }
  const frame = layers.map(frameIn).find(Boolean);
  const named = layers.find((layer) => textOf(layer)) ?? frame ?? own;
  return {
    state: "covered",
    cover: named ? coverName(named) : "a layer without text",
    frame: frame ? refOf(frame) : 0,
  };
}

// A list or a calendar that was left open has no button to close it. Most go when their field is left. Escape is
// for the others only: it empties some fields, and closes the dialog around them.
async function leavePopup({ ref }) {
  const [target, now] = [byRef(ref), focused()];
  const popups = "[role=listbox], [role=menu]";
  if (!target || !now || holds(now, target) || closest(target, popups)) return { escape: false };
  if (calendarMonths().some((month) => boxesAround(month).some((box) => isLayer(box) && holds(box, target))))
    return { escape: false };
  if (closest(now, popups)) return { escape: true };
  if (!isField(now)) return { escape: false };
  // It would also close the form that floats around both.
  const mayEscape = !closest(now, dialogSelector) && !lineage(now).some((each) => isLayer(each) && holds(each, target));
  if (mayEscape && now.type === "text" && calendarMonths().length > 0) return { escape: true };
  now.blur();
  await nextFrame();
  const stays = attribute(now, "aria-expanded") === "true" && mayEscape;
  if (stays) now.focus();
  return { escape: stays };
}

// This whole document is a cover in its parent.
const frameCloser = () => document.body && wayOutOf(document.body);
