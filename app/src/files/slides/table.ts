import { fromHex, modified, toCss } from "./colour";
import type { Box, Cell, Table } from "./model";
import { fillIn, readLine, solid, themeColour } from "./paint";
import { anchorOf, insetsOf, readText, type TextSource } from "./text";
import { child, children, flag, numeric } from "./xml";

const STYLED_BORDER = { colour: "#ffffff", width: 12_700 };

/** A table's style is not in the file, so every styled table gets the commonest one. */
export function readTable(table: Element, box: Box, source: TextSource): Table {
  const { palette } = source;
  const properties = child(table, "tblPr");
  const styled = Boolean(child(properties, "tableStyleId") || properties?.hasAttribute("firstRow"));
  const headerRows = flag(properties, "firstRow") ? 1 : 0;
  const accent = themeColour(palette, "accent1") ?? fromHex("4472c4");

  function rowColour(row: number) {
    if (row < headerRows) return toCss(accent);
    if (styled && flag(properties, "bandRow"))
      return toCss(modified(accent, "tint", (row - headerRows) % 2 ? 0.2 : 0.4));
  }

  function readCell(cell: Element, row: number): Cell {
    const own = child(cell, "tcPr");
    const border = (name: string) => {
      const line = child(own, name);
      return line || !styled ? readLine(line, palette) : STYLED_BORDER;
    };
    const text = readText(
      child(cell, "txBody"),
      row < headerRows ? { ...source, styled: { colour: "#ffffff", bold: true } } : source,
    );
    return {
      text: { ...text, anchor: anchorOf([own]), insets: insetsOf([own], ["marL", "marT", "marR", "marB"]) },
      fill: fillIn(own, palette) ?? solid(rowColour(row)),
      borders: { left: border("lnL"), top: border("lnT"), right: border("lnR"), bottom: border("lnB") },
      columnSpan: numeric(cell, "gridSpan") ?? 1,
      rowSpan: numeric(cell, "rowSpan") ?? 1,
      merged: Boolean(flag(cell, "hMerge") || flag(cell, "vMerge")),
    };
  }

  return {
    kind: "table",
    box,
    columns: children(child(table, "tblGrid"), "gridCol").map((column) => numeric(column, "w") ?? 0),
    rows: children(table, "tr").map((row, index) => ({
      height: numeric(row, "h") ?? 0,
      cells: children(row, "tc").map((cell) => readCell(cell, index)),
    })),
  };
}
