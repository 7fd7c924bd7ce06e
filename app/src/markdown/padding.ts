// Each short row of a table is filled up to the width of its head, so a few kilobytes can ask for millions of cells.
const MOST_ADDED_CELLS = 20_000;

const TABLE_RULE = /^[\s>|:-]+$/;
const ENDS_A_TABLE = /^[ \t]*$|^ {0,3}(```+[^`]*$|~~~)/;

/** Judged by the text alone, since the parser would do the filling. */
export function padsTooMuch(content: string): boolean {
  let width = 0;
  let added = 0;
  for (const line of content.split(/\r\n?|\n/)) {
    const bars = line.split("|").length - 1;
    if (ENDS_A_TABLE.test(line)) width = 0;
    else if (TABLE_RULE.test(line)) width = Math.max(width, bars);
    added += Math.max(0, width - bars - 2); // the outer two may be left out
  }
  return added > MOST_ADDED_CELLS;
}
