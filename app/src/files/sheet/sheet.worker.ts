// Takes a workbook's bytes, and answers with its sheets or with the text of an error.
import { type CellObject, read, utils, type WorkSheet } from "@e965/xlsx";
import type { PlainCell } from "../parts";
import { MOST_ROWS } from "../table";

export interface PlainSheet {
  name: string;
  hidden: boolean;
  rows: PlainCell[][];
  continues: boolean;
}

// As many as the server shows. One cell far to the right would otherwise make millions of empty ones.
const MOST_COLUMNS = 400;

function textOf(cell?: CellObject): string {
  if (cell?.w) return cell.w;
  if (cell?.v instanceof Date) return cell.v.toISOString().slice(0, 10);
  if (cell?.v !== undefined && cell.t !== "z") return String(cell.v);
  return cell?.f ? `=${cell.f}` : "";
}

function rowOf(sheet: WorkSheet, r: number, first: number, last: number): PlainCell[] {
  const merges = sheet["!merges"]?.filter(({ s, e }) => s.r <= r && r <= e.r);
  const cells: PlainCell[] = [];
  for (let c = first; c <= last; ) {
    const end = merges?.find(({ s }) => s.c === c)?.e.c ?? c;
    const span = Math.max(1, Math.min(end, last) - c + 1);
    cells.push({ text: textOf(sheet[utils.encode_cell({ r, c })]), span });
    c += span;
  }
  return cells.slice(0, cells.findLastIndex(({ text }) => text !== "") + 1);
}

const widthOf = (row: PlainCell[]) => row.reduce((sum, { span = 1 }) => sum + span, 0);

function tableOf(sheet: WorkSheet = {}) {
  const { s, e } = utils.decode_range(sheet["!ref"] ?? "A1");
  const length = Math.min(MOST_ROWS, e.r - s.r + 1);
  const last = Math.min(e.c, s.c + MOST_COLUMNS - 1);
  const rows = Array.from({ length }, (_, index) => rowOf(sheet, s.r + index, s.c, last)).filter(
    (row) => row.length > 0,
  );
  const widest = Math.max(0, ...rows.map(widthOf));
  return {
    rows: rows.map((row) => [...row, ...Array<PlainCell>(widest - widthOf(row)).fill({ text: "" })]),
    continues: e.r - s.r >= MOST_ROWS,
  };
}

function sheetsOf(bytes: ArrayBuffer): PlainSheet[] {
  const { SheetNames, Sheets, Workbook } = read(bytes, { cellFormula: true, sheetStubs: true, cellDates: true });
  return SheetNames.map((name, index) => ({
    name,
    hidden: Boolean(Workbook?.Sheets?.[index]?.Hidden),
    ...tableOf(Sheets[name]),
  }));
}

self.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
  try {
    self.postMessage(sheetsOf(data));
  } catch (error) {
    self.postMessage(error instanceof Error ? error.message : String(error));
  }
};
