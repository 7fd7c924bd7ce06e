// How a name that somebody gives is compared with the names that are there. assistant/screen/words/names.cpp does it
// so for other programs, and testing/names.h holds the cases that both must pass.

const nameFits = { exact: 0, same: 1, begins: 2, none: Infinity };

// Marks part words, but for those that make another thing of them: "C++", "-1", "1.5".
const namePart = /(?:(?<![\p{L}\p{M}\p{N}])[+-](?=\p{N}))?(?:[\p{L}\p{M}\p{N}]|(?<=\p{N})[.,:/⁄-](?=\p{N}))+[+#%]*/gu;

function nameWords(text) {
  const bare = text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[\u0300-\u036f'’‘]|\p{Cf}/gu, "")
    .replace(/[−–]/g, "-");
  return bare.match(namePart) ?? [];
}

// Blanks tell nothing, but for those between two numbers: "Seat 1 12" is not "Seat 11 2".
const joined = (words) => words.join(" ").replace(/(?<!\p{N}) | (?!\p{N})/gu, "");

// For comparing many names with one.
function fitTo(wanted) {
  const [own, words] = [tidy(wanted), nameWords(wanted)];
  const whole = joined(words);
  return (name) => {
    if (tidy(name) === own) return own ? nameFits.exact : nameFits.none;
    const others = whole ? nameWords(name) : [];
    if (whole && joined(others) === whole) return nameFits.same;
    const begins = whole && others.length > words.length && words.every((word, at) => word === others[at]);
    return begins ? nameFits.begins : nameFits.none;
  };
}

const hasFigure = (word) => /\p{N}/u.test(word ?? "");

// Null when the text doesn't hold the name.
function wordsBefore(text, name) {
  const [words, wanted] = [text, name].map(nameWords);
  const at = words.findIndex((_, start) => wanted.every((word, i) => words[start + i] === word));
  return at < 0 ? null : words.slice(0, at);
}

// "Saver 90 EUR" is the offer "Saver", as is nothing that goes on with a word.
function leadsToFigure(text, name) {
  const [words, wanted] = [text, name].map(nameWords);
  return fitTo(name)(text) === nameFits.begins && hasFigure(words[wanted.length]) && !hasFigure(wanted.at(-1));
}

// But for the numbers that a record may begin with.
const isFirstIn = (text, name) => wordsBefore(text, name)?.every(hasFigure) ?? false;

// Names that were written in advance are taken whole. Their "…" stands for words with figures, which each visit changes.
function fitToFixed(wanted) {
  const parts = wanted.split(" ").flatMap((word) => (word === "…" ? [null] : nameWords(word)));
  const isWhole = (words) => {
    let at = 0;
    for (const part of parts) {
      if (part === null ? !hasFigure(words[at]) : words[at] !== part) return false;
      at++;
      while (part === null && hasFigure(words[at])) at++;
    }
    return at === words.length;
  };
  const fit = fitTo(wanted);
  return (name) => {
    const own = fit(name);
    if (own <= nameFits.same) return own;
    return parts.includes(null) && isWhole(nameWords(name)) ? nameFits.same : nameFits.none;
  };
}

const isSameName = (one, other) => fitTo(one)(other) <= nameFits.same;
