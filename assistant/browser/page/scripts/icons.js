// What an icon that says nothing of itself is called: by what its markup calls the picture.

// The first word of each group is the name.
const iconWords =
  `close dismiss times cross xmark, delete trash bin, remove, edit pencil pen, settings setting cog gear,
  add plus, minus, search magnify magnifier, menu hamburger bars, more ellipsis dots kebab, next, prev previous, back,
  cart basket, heart favorite favourite, filter funnel, refresh reload, notifications bell, star, share, play, pause,
  calendar, download, upload, copy, print, save, send, home, help`
    .split(",")
    .map((group) => group.trim().split(" "));

// The group of the first word in `text` that has one.
function iconWordsIn(text) {
  for (const word of text
    .toLowerCase()
    .replace(/icon/g, " ")
    .match(/[a-z]+/g) ?? []) {
    const group = iconWords.find((each) => each.includes(word));
    if (group) return group;
  }
  return null;
}

// An icon font draws a word as one picture.
const isIconFont = (style) => /^[^,]*(icon|symbols)/i.test(style.fontFamily);

function iconName(element) {
  const parts = [element];
  const isDrawn = (each) => styleOf(each).display !== "none" && styleOf(each).opacity !== "0";
  walk(element, (each) => parts.length < 8 && isDrawn(each) && void parts.push(each));
  const host = element.getRootNode().host;
  for (const part of host && boxOf(host).width <= boxOf(element).width + 8 ? [...parts, host] : parts) {
    if (isIconFont(styleOf(part)) && /^\s*[a-z_]+\s*$/.test(part.textContent))
      return iconWordsIn(part.textContent)?.[0] ?? part.textContent.replaceAll("_", " ");
    const isTelling = ({ name }) =>
      /^(class|id|name|data-testid)$|icon/.test(name) || (part !== element && /href$|^src$/.test(name));
    const values = [...part.attributes].filter(isTelling).map(({ value }) => value.slice(0, 300).split("/").at(-1));
    const group = iconWordsIn([part.localName.includes("icon") ? part.localName : "", ...values].join(" "));
    if (group) return group[0];
  }
  return "";
}
