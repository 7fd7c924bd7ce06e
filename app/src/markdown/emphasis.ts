// For each mark that ends emphasis, the parser looks back for the one that began it, and copies what lies between: a
// few kilobytes of nested marks keep it busy for seconds.
const MOST_WORK = 500_000;
// Of all marks in the paragraph, for one that finds its beginning at once, and for one that looks back in vain.
const PASSED = 1 / 100;
const IN_VAIN = 1 / 50;

const MARKS = /(?<=^|(.))([*_~]+)(?=$|(.))/gsu;
const EMPTY_LINE = /(?:\r\n?|\n)[ \t]*(?:\r\n?|\n)/;

/** 0 for a blank or nothing, 1 for punctuation, 2 for the rest: marks belong to the side that has more. */
const weight = (character = " ") => (/\s/u.test(character) ? 0 : /[\p{P}\p{S}]/u.test(character) ? 1 : 2);

/** Judged by the text alone. Without an empty line, all of it may be one paragraph. */
export function nestsTooMuch(content: string): boolean {
  let work = 0;
  for (const paragraph of content.split(EMPTY_LINE)) {
    let open = 0;
    let marks = 0;
    for (const [, before, { length } = "", after] of paragraph.matchAll(MARKS)) {
      const pairs = Math.ceil(length / 2); // two of a mark end or begin one emphasis
      marks += pairs;
      const side = weight(before) - weight(after);
      if (side < 0 || (side === 0 && open === 0)) open += pairs;
      else {
        const ended = Math.min(open, pairs);
        work += ended * (open - ended / 2 + marks * PASSED) + (pairs - ended) * marks * IN_VAIN;
        open -= ended;
      }
    }
  }
  return work > MOST_WORK;
}
