// The geometry of a sheet, in pixels at actual size. Rows and columns count from 1.
import type { CellLook, CellView, SheetView } from "@/api/task/files";

export const HEADER_WIDTH_PX = 40;
export const HEADER_HEIGHT_PX = 20;
const ALL_DRAWN_UP_TO = 200;
const SPARE_ROWS = 20;

/** A row or a column that is not hidden. */
export interface Track {
  number: number;
  start: number;
  size: number;
}

export const columnLetters = (number: number): string =>
  number > 0 ? columnLetters(Math.floor((number - 1) / 26)) + String.fromCharCode(65 + ((number - 1) % 26)) : "";

function tracksOf(sizes: number[], first: number): Track[] {
  let end = first;
  return sizes.flatMap((size, index) => {
    end += size;
    return size > 0 ? { number: index + 1, start: end - size, size } : [];
  });
}

export const endOf = (track?: Track) => (track ? track.start + track.size : 0);
const within = (tracks: Track[], first: number, last: number) =>
  tracks.filter(({ number }) => first <= number && number <= last);

/** How many tracks stay in place: none when they would take more than 40 % of the view. */
export function frozenCount(tracks: Track[], frozen: number, viewSize: number): number {
  const wanted = within(tracks, 1, frozen);
  const size = endOf(wanted.at(-1)) - (wanted[0]?.start ?? 0);
  return size <= 0.4 * viewSize ? wanted.length : 0;
}

/** The rows to draw after the frozen ones. */
export function rowsInView(rows: Track[], frozen: number, top: number, height: number): Track[] {
  if (rows.length <= ALL_DRAWN_UP_TO) return rows.slice(frozen);
  const at = (y: number) => rows.findLastIndex(({ start }) => start <= y);
  return rows.slice(Math.max(frozen, at(top) - SPARE_ROWS), at(top + height) + SPARE_ROWS + 1);
}

/** Undefined past the sheet's edge. */
export const beside = (tracks: Track[], number: number, by: number) =>
  tracks[tracks.findIndex((track) => track.number >= number) + by];

/** The nearest position of the view that shows the track. Up to `covered`, the view holds what stays in place. */
export function scrollToShow(track: Track, covered: number, position: number, viewSize: number): number {
  if (track.start < covered) return position;
  return Math.min(track.start - covered, Math.max(position, endOf(track) - viewSize));
}

export function alignmentOf(cell: CellView | undefined, { h }: CellLook): string {
  if (h) return h === "fill" ? "left" : h;
  if (cell?.k === "n") return "right";
  return cell?.k ? "center" : "left";
}

/** What one cell of the table covers, and whose content it shows. */
export interface Area {
  r: number;
  c: number;
  rows: Track[];
  columns: Track[];
  merged: boolean;
}

export class Grid {
  readonly rows: Track[];
  readonly columns: Track[];
  private readonly cells = new Map<number, Map<number, CellView>>();

  constructor(readonly sheet: SheetView) {
    const heights = Array.from(
      { length: sheet.rowCount },
      (_, index) => sheet.rowHeights?.[index + 1] ?? sheet.rowHeight,
    );
    this.rows = tracksOf(heights, HEADER_HEIGHT_PX);
    this.columns = tracksOf(sheet.colWidths, HEADER_WIDTH_PX);
    for (const { r, cells } of sheet.rows ?? []) this.cells.set(r, new Map(cells.map((cell) => [cell.c, cell])));
  }

  cell(r: number, c: number) {
    return this.cells.get(r)?.get(c);
  }

  look(r: number, c: number): CellLook {
    return this.sheet.styles[this.cell(r, c)?.s ?? 0] ?? {};
  }

  private mergesIn(r: number) {
    return this.sheet.merges?.filter(([top = 0, , bottom = 0]) => top <= r && r <= bottom) ?? [];
  }

  /** The areas that begin in this row. A merged one is cut to the run of rows that is drawn. */
  areas(row: Track, drawn: Track[]): Area[] {
    const merges = this.mergesIn(row.number);
    return this.columns.flatMap((column): Area | [] => {
      const merge = merges.find(([, left = 0, , right = 0]) => left <= column.number && column.number <= right);
      if (!merge) return { r: row.number, c: column.number, rows: [row], columns: [column], merged: false };
      const [r = 0, c = 0, bottom = 0, right = 0] = merge;
      const area = { r, c, rows: within(drawn, r, bottom), columns: within(this.columns, c, right), merged: true };
      return area.rows[0] === row && area.columns[0] === column ? area : [];
    });
  }

  /** How wide its text may be: plain text flows over the empty cells at its right. */
  textWidth({ r, c, columns, merged }: Area): number {
    const [cell, look] = [this.cell(r, c), this.look(r, c)];
    let last = columns.at(-1);
    if (!merged && !look.wrap && cell?.k !== "n" && alignmentOf(cell, look) === "left") {
      const mergeStarts = this.mergesIn(r).map(([, left]) => left);
      for (const next of within(this.columns, c + 1, this.sheet.colCount)) {
        if (this.cell(r, next.number)?.t || mergeStarts.includes(next.number)) break;
        last = next;
      }
    }
    return endOf(last) - (columns[0]?.start ?? 0);
  }
}
