// What stands before the paragraphs of a list.

const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});
const SUFFIXES = Object.entries({ ParenR: "#)", ParenBoth: "(#)", Plain: "#", Minus: "- # -" });
const WINGDINGS = new Map(
  Object.entries({ "§": "▪", Ø: "➢", ü: "✓", q: "❑", v: "❖", n: "■", l: "●", o: "□", ª: "◆", Ü: "➤", è: "➔", w: "⬥" }),
);

function roman(number: number): string {
  const largest = ROMAN.find(([, value]) => value <= number);
  return largest ? largest[0] + roman(number - largest[1]) : "";
}

const letters = (number: number): string =>
  number >= 1 ? letters(Math.floor((number - 1) / 26)) + String.fromCharCode(97 + ((number - 1) % 26)) : "";

export function numberText(scheme: string, number: number): string {
  let text = String(number);
  if (scheme.startsWith("alpha")) text = letters(number);
  if (scheme.startsWith("roman")) text = roman(number);
  const pattern = SUFFIXES.find(([suffix]) => scheme.endsWith(suffix))?.[1] ?? "#.";
  return pattern.replace("#", scheme.includes("Uc") ? text.toUpperCase() : text);
}

/** Call the result for each paragraph with text; without `startAt` for one that has no number. */
export function newNumbering() {
  const counts: number[] = [];
  return (level: number, startAt?: number): number => {
    const number = (counts[level] ?? (startAt ?? 1) - 1) + 1;
    counts.length = level;
    if (startAt !== undefined) counts[level] = number;
    return number;
  };
}

/** The symbol fonts may not be installed, so their signs become common ones. */
export function characterBullet(character: string, font?: string): { text: string; font?: string } {
  // Some writers keep those signs at U+F0xx.
  const sign = character.replace(/[\uf000-\uf0ff]/, (found) => String.fromCharCode(found.charCodeAt(0) - 0xf000));
  if (/^wingdings/i.test(font ?? "")) return { text: WINGDINGS.get(sign) ?? "•" };
  if (/^symbol$/i.test(font ?? "")) return { text: sign === "o" ? "○" : "•" };
  return { text: character, font };
}
