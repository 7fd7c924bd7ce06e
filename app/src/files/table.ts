export const MOST_ROWS = 500;

/** Where commas are decimal points, a ".csv" is cut at the semicolon. */
export function separatorOf(text: string): string {
  const cutRows = (separator: string) => parseTable(text, separator).rows.filter((row) => row.length > 1).length;
  const bySemicolon = cutRows(";");
  return bySemicolon > 0 && bySemicolon >= cutRows(",") ? ";" : ",";
}

/** Comma- or tab-separated text, up to MOST_ROWS. */
export function parseTable(text: string, separator: string): { rows: string[][]; continues: boolean } {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let quoted = false;
  let at = 0;

  function endField() {
    row.push(field);
    field = "";
  }

  function endRow() {
    endField();
    if (row.length > 1 || row[0] !== "") rows.push(row);
    row = [];
  }

  while (at < text.length && rows.length < MOST_ROWS) {
    const character = text[at++];
    if (quoted) {
      if (character !== '"') field += character;
      else if (text[at] === '"') field += text[at++];
      else quoted = false;
    } else if (character === '"' && field === "") quoted = true;
    else if (character === separator) endField();
    else if (character === "\r" || character === "\n") endRow();
    else field += character;
  }
  endRow();
  return { rows, continues: /[^\r\n]/.test(text.slice(at)) };
}
