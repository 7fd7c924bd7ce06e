// What changes in the document while an action settles.

const watches = new Map(); // by the driver's number
const everything = { subtree: true, childList: true, characterData: true, attributes: true };
const observer = new MutationObserver(takeChanges);
let controlsBefore = new WeakSet(); // when the last watch began

function beginWatch({ id }) {
  for (const [old, watch] of watches) if (performance.now() - watch.began > 120_000) watches.delete(old);
  takeChanges(observer.takeRecords());
  for (const root of allRoots()) observer.observe(root, everything);
  const controls = new WeakSet(controlsIn());
  const shown = new WeakSet(textHolders(document));
  const began = performance.now();
  controlsBefore = controls;
  const times = { began, changed: began, mutated: -Infinity };
  const watch = { ...times, title: document.title, controls, shown, mutations: 0, removed: 0 };
  watches.set(id, { ...watch, ticks: new WeakMap(), texts: new Map(), earlier: new Map() });
}

// A document that came after the watch began is watched from now on.
function watchOf(id) {
  if (!watches.has(id)) beginWatch({ id });
  takeChanges(observer.takeRecords());
  return watches.get(id);
}

// The visible elements with text of their own.
function textHolders(top) {
  const holders = [];
  const visit = (element) => {
    if (unread.has(element.localName) || element.localName === "select" || element.isContentEditable) return false;
    if (childrenOf(element).some((node) => node.nodeType === Node.TEXT_NODE && /\S/.test(node.data))) {
      const drawn = element.localName === "slot" ? parentOf(element) : element;
      if (drawn.checkVisibility({ visibilityProperty: true })) holders.push(element);
    }
  };
  if (!isElement(top) || visit(top) !== false) walk(top, visit);
  return holders;
}

const isOurs = (change) =>
  change.attributeName === "data-kovo-mark" ||
  [...change.addedNodes, ...change.removedNodes].some((node) => node.id === overlayId);

function takeChanges(changes) {
  if (watches.size === 0) return observer.disconnect();
  const theirs = changes.filter((change) => !isOurs(change));
  for (const change of theirs.slice(0, 500)) {
    for (const node of change.addedNodes) if (isElement(node)) observeRootsIn(node);
  }
  for (const watch of watches.values()) noteChanges(watch, theirs);
}

function observeRootsIn(top) {
  const observe = (element) => void (rootOf(element) && observer.observe(rootOf(element), everything));
  observe(top);
  walk(top, observe);
}

function noteChanges(watch, changes) {
  const touched = new Set();
  for (const change of changes) {
    const target = isElement(change.target) ? change.target : (parentOf(change.target) ?? change.target.host);
    if (!target) continue;
    const nodes = [...change.addedNodes, ...change.removedNodes];
    // A clock or an animation never comes to rest: it changes one element again and again, and adds none.
    if (!nodes.some(isElement) && !touched.has(target)) watch.ticks.set(target, (watch.ticks.get(target) ?? 0) + 1);
    touched.add(target);
    if (!nodes.some(isElement) && watch.ticks.get(target) > 4) continue;

    watch.mutations++;
    watch.changed = watch.mutated = performance.now();
    for (const node of change.removedNodes)
      if (isElement(node) && node.textContent.trim().length >= 10) watch.removed++;
    if (change.type === "characterData" || [...change.addedNodes].some((node) => !isElement(node)))
      watch.shown.delete(target);
  }
  // At once: a toast may be gone by the end.
  if (watch.texts.size >= 40) return;
  const tops = [...touched].filter((each) => each.isConnected && !(watch.ticks.get(each) > 4)).slice(0, 50);
  for (const top of tops.filter((each) => !tops.some((other) => other !== each && other.contains(each))))
    noteTexts(watch, top);
}

// Words that stand loose in a whole form are news by themselves; the form is not.
const isWide = (block) => isPage(block) || [...block.children].some(holdsControl);
function saidBy(block) {
  const loose = () => childrenOf(block).map((node) => (node.nodeType === Node.TEXT_NODE ? wordsIn(node) : " "));
  return cut(isWide(block) ? tidy(loose().join("")) : textOf(block), 240);
}

function noteTexts(watch, top) {
  let block = null;
  for (const holder of textHolders(top)) {
    if (watch.shown.has(holder) || watch.texts.size >= 40) continue;
    watch.shown.add(holder);
    if (block && holds(block, holder)) continue;
    const line = lineage(holder);
    const own = line.find((each) => !/^(inline|contents)$/.test(styleOf(each).display));
    block = own && own.childElementCount <= 6 && !isPage(own) && !holdsControl(own) ? own : holder;
    const text = saidBy(block);
    if (text && !/^\d\d?:\d\d:\d\d\b.{0,5}$/.test(text)) watch.texts.set(text, block);
    if (isWide(block)) block = null;
  }
}

// One action may press several times. What a list or a calendar showed on the way counts only if it stays.
function beforePress(element) {
  takeChanges(observer.takeRecords());
  for (const watch of watches.values()) {
    watch.earlier = new Map([...watch.earlier, ...watch.texts].slice(-200));
    watch.texts.clear();
    watch.popup = lineage(element).findLast(isLayer);
  }
}

// A list that fades out is still there, and one that slides in is not yet.
function isComingOrGoing(animation, since) {
  const { effect } = animation;
  if (!isTransition(animation) || (animation.startTime ?? since) < since || effect.pseudoElement) return false;
  const moves = effect.getKeyframes().some((frame) => "opacity" in frame || "transform" in frame || "height" in frame);
  return moves && effect.target.childElementCount > 0 && /\S/.test(effect.target.textContent);
}

function quietFor({ id }) {
  const watch = watchOf(id);
  const now = performance.now();
  // A page that never stops moving is not waited for.
  const mayWait = now - watch.mutated < 1000;
  if (mayWait && document.getAnimations().some((each) => isComingOrGoing(each, watch.began))) watch.changed = now;
  return { ms: now - watch.changed };
}
const heard = ({ id }) => watchOf(id).texts.size > 0;

function hasNews({ id }) {
  const before = id ? watchOf(id).controls : controlsBefore;
  return controlsIn().some((each) => !before.has(each));
}

// Only a field that says it suggests is waited for.
function awaitsSuggestions({ id }) {
  const field = typedIn?.field.deref();
  if (!field || field !== focused() || !field.value) return false;
  const suggests = roleOf(field) === "combobox" || /list|both/.test(attribute(field, "aria-autocomplete"));
  return suggests && !hasNews({ id }) && watchOf(id).texts.size === 0 && attribute(field, "aria-expanded") !== "true";
}

function endWatch({ id }) {
  const watch = watchOf(id);
  watches.delete(id);
  if (watches.size === 0) observer.disconnect();
  let room = 1200;
  const hasStayed = ([text, block]) => isVisible(block) && saidBy(block) === text;
  const closed = watch.popup && !isVisible(watch.popup) ? watch.popup : null;
  const latest = [...watch.texts].filter(([, block]) => !closed?.contains(block));
  const all = new Map([...[...watch.earlier].filter(hasStayed), ...latest]);
  const texts = [...all.keys()].filter((text) => {
    room -= text.length;
    return room + text.length > 0;
  });
  const title = document.title === watch.title ? "" : cut(document.title, 300);
  return { mutations: watch.mutations, removed: watch.removed, texts, title };
}

function isInView(element) {
  const box = boxOf(element);
  return (
    box.bottom > 0 &&
    box.top < innerHeight &&
    isVisible(element, box) &&
    element.checkVisibility({ opacityProperty: true })
  );
}

const shownText = (length) => (document.body ? tidy(wordsIn(document.body, null, { left: length })) : "");
const hasPicture = () =>
  queryAll("img, canvas, video, iframe, embed, object").some((each) => isInView(each) && boxOf(each).height > 100);

// Why the page counts as loading; empty when it does not.
function loading({ thin }) {
  if (document.readyState === "loading") return "document";
  const signs = "[aria-busy=true], [role=progressbar]:not([aria-valuenow]), progress:not([value])";
  const moving = "[class*=spinner i], [class*=skeleton i], [class*=loader i], [class*=loading i], [class*=shimmer i]";
  const isMoving = (each) =>
    each.getAnimations({ subtree: true }).some((one) => one.effect.getTiming().iterations === Infinity);
  if (
    queryAll(signs).some(isInView) ||
    queryAll(moving)
      .slice(0, 200)
      .some((each) => isInView(each) && isMoving(each))
  )
    return "busy";
  const saysWait = (each) =>
    each.textContent.length < 80 &&
    /^(loading|please wait|searching|processing|one moment|just a moment)\b[^.!?]*(…|\.\.\.)$|^(loading|please wait)\W*$/i.test(
      tidy(each.textContent),
    );
  if (textHolders(document).some((each) => saysWait(each) && isInView(each))) return "busy";
  return thin && shownText(200).length < 80 && scanControls().length < 3 ? "thin" : "";
}

function blank() {
  if (location.href === "about:blank" || !/html/.test(document.contentType)) return "";
  return shownText(10) || scanControls().length || hasPicture() ? "" : "blank";
}

// A text in place of yes or no: why the selector is none.
function present({ selector, text }) {
  if (!selector)
    return Boolean(document.body) && plain(readable(document.body, { folded: false })).includes(plain(text));
  try {
    return queryAll(selector).some((each) => isVisible(each));
  } catch (error) {
    return cut(error.message, 200);
  }
}
