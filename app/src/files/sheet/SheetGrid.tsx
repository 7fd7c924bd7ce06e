// One sheet, drawn as a spreadsheet would. Its colours are the document's, also in the dark.
import { Minus, Plus } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, memo, type ReactNode, useMemo, useState } from "react";
import type { BorderLook, CellLook, SheetView } from "@/api/task/files";
import { Button, cx, IconButton } from "@/kit";
import { useViewSize } from "../hooks";
import { Note, Scroller } from "../parts";
import { clamp, percent, stepAbove, stepBelow } from "../zoom";
import {
  type Area,
  alignmentOf,
  beside,
  columnLetters,
  endOf,
  frozenCount,
  Grid,
  HEADER_HEIGHT_PX,
  HEADER_WIDTH_PX,
  rowsInView,
  scrollToShow,
  type Track,
} from "./grid";

const ZOOM_STEPS = [0.6, 0.75, 0.9, 1, 1.25, 1.5, 2];
const ASSUMED_HEIGHT_PX = 800;
const FONTS = '"Aptos", Calibri, Carlito, -apple-system, "Helvetica Neue", Arial, sans-serif';
const GRID_LINE = "1px solid #e2e4e8";
const HEADER = {
  background: "#f3f4f6",
  color: "#4b5563",
  fontSize: 11,
  borderRight: GRID_LINE,
  borderBottom: GRID_LINE,
};
const MOVES: Record<string, [number, number]> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

type Address = Pick<Area, "r" | "c">;

export function SheetGrid({ sheet }: { sheet: SheetView }) {
  const grid = useMemo(() => new Grid(sheet), [sheet]);
  const view = useViewSize();
  const [wanted, setWanted] = useState<number>();
  const [scrollTop, setScrollTop] = useState(0);
  const [chosen, setChosen] = useState<Address>();
  const width = endOf(grid.columns.at(-1)) || HEADER_WIDTH_PX;
  const zoom = wanted ?? clamp((view.width - 2) / width, 0.6, 1);
  const viewHeight = (view.height || ASSUMED_HEIGHT_PX) / zoom;
  const frozenRows = frozenCount(grid.rows, sheet.frozenRows ?? 0, viewHeight);
  const frozenColumns = frozenCount(grid.columns, sheet.frozenCols ?? 0, view.width / zoom);
  const frozen = grid.rows.slice(0, frozenRows);
  const moving = rowsInView(grid.rows, frozenRows, scrollTop / zoom, viewHeight);
  const shared = { grid, lastFrozenColumn: grid.columns[frozenColumns - 1]?.number ?? 0, chosen, onChoose: setChosen };

  function moveTo(row?: Track, column?: Track) {
    if (!row || !column) return;
    setChosen({ r: row.number, c: column.number });
    const { scrollTop = 0, scrollLeft = 0 } = view.element ?? {};
    const rowsFrom = endOf(frozen.at(-1)) || HEADER_HEIGHT_PX;
    const columnsFrom = endOf(grid.columns[frozenColumns - 1]) || HEADER_WIDTH_PX;
    view.element?.scrollTo({
      top: scrollToShow(row, rowsFrom, scrollTop / zoom, viewHeight) * zoom,
      left: scrollToShow(column, columnsFrom, scrollLeft / zoom, view.width / zoom) * zoom,
    });
  }

  function onKeyDown(event: KeyboardEvent) {
    const move = MOVES[event.key];
    if (event.key === "Enter" && !chosen) moveTo(moving[0], grid.columns[0]);
    if (!move || !chosen) return;
    event.preventDefault();
    moveTo(beside(grid.rows, chosen.r, move[0]), beside(grid.columns, chosen.c, move[1]));
  }

  return (
    <>
      <Scroller
        ref={view.ref}
        label={sheet.name}
        onKeyDown={onKeyDown}
        onScroll={(event) => setScrollTop(event.currentTarget.scrollTop)}
        className="isolate bg-paper scheme-light"
      >
        <table
          data-foreign
          className="table-fixed border-separate border-spacing-0 leading-none [word-spacing:0]"
          style={{ width, zoom, fontFamily: FONTS }}
        >
          <thead className="sticky top-0 z-30">
            <tr style={{ height: HEADER_HEIGHT_PX }}>
              <td className="sticky left-0 z-20" style={{ ...HEADER, width: HEADER_WIDTH_PX }} />
              {grid.columns.map(({ number, start, size }, index) => (
                <th
                  key={number}
                  scope="col"
                  className="p-0 font-normal"
                  style={{ ...HEADER, width: size, ...(index < frozenColumns && stuckAt(start)) }}
                >
                  {columnLetters(number)}
                </th>
              ))}
            </tr>
            <Rows {...shared} rows={frozen} />
          </thead>
          <tbody>
            <tr style={{ height: (moving[0]?.start ?? 0) - (grid.rows[frozenRows]?.start ?? 0) }} />
            <Rows {...shared} rows={moving} />
            <tr style={{ height: moving.length > 0 ? endOf(grid.rows.at(-1)) - endOf(moving.at(-1)) : 0 }} />
          </tbody>
        </table>
      </Scroller>
      {sheet.truncated && (
        <Note>
          Showing the first {sheet.rowCount} rows and {sheet.colCount} columns — the sheet continues. Open it in its app
          for all of it.
        </Note>
      )}
      <StatusLine grid={grid} chosen={chosen}>
        <Zoom zoom={zoom} fitting={!wanted} onChange={setWanted} />
      </StatusLine>
    </>
  );
}

const stuckAt = (left: number): CSSProperties => ({ position: "sticky", left, zIndex: 10 });

interface RowsProps {
  grid: Grid;
  rows: Track[];
  lastFrozenColumn: number;
  chosen?: Address;
  onChoose(address: Address): void;
}

function Rows({ rows, chosen, ...props }: RowsProps) {
  return rows.map((row) => (
    <tr key={row.number} style={{ height: row.size }}>
      <th scope="row" className="sticky left-0 z-20 p-0 font-normal" style={HEADER}>
        <div className="overflow-hidden leading-tight" style={{ maxHeight: row.size - 1 }}>
          {row.number}
        </div>
      </th>
      {props.grid.areas(row, rows).map((area) => (
        <Cell key={area.c} {...props} area={area} isChosen={chosen?.r === area.r && chosen.c === area.c} />
      ))}
    </tr>
  ));
}

const line = (border?: BorderLook) => border && `${border.w}px ${border.s} ${border.c ?? "#000000"}`;

const textStyle = (look: CellLook): CSSProperties => ({
  color: look.color ?? "#000000",
  fontFamily: look.font && `${JSON.stringify(look.font)}, ${FONTS}`,
  fontSize: `${look.size ?? 11}pt`,
  fontWeight: look.bold ? 700 : 400,
  fontStyle: look.italic ? "italic" : undefined,
  textDecoration: [look.underline && "underline", look.strike && "line-through"].filter(Boolean).join(" "),
  whiteSpace: look.wrap ? "pre-wrap" : "pre",
  justifyContent: { top: "start", center: "center" }[look.v ?? ""] ?? "end",
  paddingInline: 3 + 9 * (look.indent ?? 0),
});

type CellProps = Omit<RowsProps, "rows" | "chosen"> & { area: Area; isChosen: boolean };

const extent = ({ r, c, rows }: Area) => `${r} ${c} ${rows.length}`;
const sameCell = (a: CellProps, b: CellProps) =>
  a.grid === b.grid &&
  a.isChosen === b.isChosen &&
  a.lastFrozenColumn === b.lastFrozenColumn &&
  extent(a.area) === extent(b.area);

const Cell = memo(function Cell({ grid, area, lastFrozenColumn, isChosen, onChoose }: CellProps) {
  const { r, c, rows, columns } = area;
  const [cell, look] = [grid.cell(r, c), grid.look(r, c)];
  const [bottom = r, right = c] = [rows.at(-1)?.number, columns.at(-1)?.number];
  const gridLine = grid.sheet.gridlines && !look.fill ? GRID_LINE : undefined;
  const style: CSSProperties = {
    background: look.fill ?? "#ffffff",
    borderRight: line(look.right ?? grid.look(r, right + 1).left) ?? gridLine,
    borderBottom: line(look.bottom ?? grid.look(bottom + 1, c).top) ?? gridLine,
    borderTop: r === 1 ? line(look.top) : undefined,
    borderLeft: c === 1 ? line(look.left) : undefined,
    outline: isChosen ? "2px solid #117055" : undefined,
    // Positioned only with a text, which then lies over its empty neighbours.
    ...(right <= lastFrozenColumn ? stuckAt(columns[0]?.start ?? 0) : cell?.t && { position: "relative" }),
  };
  const textAlign = alignmentOf(cell, look) as CSSProperties["textAlign"];
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the view takes the keys: Enter, then the arrows
    <td
      rowSpan={rows.length}
      colSpan={columns.length}
      style={style}
      onClick={() => onChoose({ r, c })}
      className="p-0 -outline-offset-2"
    >
      {/* It reaches above its cell: some fonts draw the dots of "Ä" there, and must not have them cut off. */}
      {cell?.t && (
        <div
          className="pointer-events-none absolute -top-0.75 bottom-0 left-0 z-1 flex flex-col overflow-hidden pt-0.75 leading-tight"
          style={{ ...textStyle(look), textAlign, width: grid.textWidth(area) - 1 }}
        >
          {/* Cut without a sign of it, a number reads as another one. It may use the padding first. */}
          {cell.k === "n" ? (
            <span className={cx("shrink-0 truncate", textAlign === "right" && "-ml-0.75")}>{cell.t}</span>
          ) : (
            cell.t
          )}
        </div>
      )}
    </td>
  );
}, sameCell);

function StatusLine({ grid, chosen, children }: { grid: Grid; chosen?: Address; children: ReactNode }) {
  const cell = chosen && grid.cell(chosen.r, chosen.c);
  const content = cell?.f ? `=${cell.f}` : cell?.t || "empty";
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-x-3 border-t py-1 pr-2.5 pl-4 text-xs text-faint tabular-nums">
      <span>
        {grid.sheet.rowCount} rows · {grid.sheet.colCount} columns
      </span>
      <span aria-live="polite" title={chosen && content} className="min-w-0 flex-1 basis-40 truncate">
        {chosen ? (
          <span className="font-mono text-ink">
            {columnLetters(chosen.c)}
            {chosen.r} {content}
          </span>
        ) : (
          "Click a cell to see its formula"
        )}
        {cell?.computed && " · computed here — the file stores no result"}
      </span>
      {children}
    </div>
  );
}

function Zoom({ zoom, fitting, onChange }: { zoom: number; fitting: boolean; onChange(zoom?: number): void }) {
  const [smaller, larger] = [stepBelow(ZOOM_STEPS, zoom), stepAbove(ZOOM_STEPS, zoom)];
  return (
    <div className="ml-auto flex">
      <IconButton icon={Minus} size="small" label="Zoom out" disabled={!smaller} onClick={() => onChange(smaller)} />
      <Button
        kind="quiet"
        size="small"
        title={fitting ? "Show at actual size" : "Fit to the panel"}
        onClick={() => onChange(fitting ? 1 : undefined)}
      >
        {fitting ? `Fit · ${percent(zoom)}` : percent(zoom)}
      </Button>
      <IconButton icon={Plus} size="small" label="Zoom in" disabled={!larger} onClick={() => onChange(larger)} />
    </div>
  );
}
