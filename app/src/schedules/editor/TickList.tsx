// Names to tick. A long list gets chips of the chosen ones, and a search.
import { useState } from "react";
import { Badge, Button, Checkbox, SearchField, Segmented } from "@/kit";
import { byName, counted, hasEveryWord } from "@/lib/format";
import { useShortcut } from "@/lib/keys";

export interface TickRow {
  name: string;
  /** A warning. */
  note?: string;
  title?: string;
}

interface TickListProps {
  title: "Connections" | "Skills";
  rows: TickRow[];
  /** The note of a chosen name that has no row. */
  goneNote: string;
  chosen: string[];
  onChange(chosen: string[]): void;
}

const SHORT_LIST = 6;
const MOST_CHIPS = 8;
const small = { kind: "quiet", size: "small" } as const;

export function TickList({ title, goneNote, chosen, onChange, ...props }: TickListProps) {
  const [search, setSearch] = useState("");
  // Fixed when the view is switched on, so that a row does not vanish as it is unticked.
  const [only, setOnly] = useState<string[]>();
  useShortcut("Escape", () => setSearch(""), search !== "");

  const noun = title.toLowerCase();
  const gone = chosen.filter((name) => !props.rows.some((row) => row.name === name));
  const rows: TickRow[] = [...props.rows, ...gone.map((name) => ({ name, note: goneNote }))].sort(byName);
  const shown = rows.filter(
    ({ name, note = "", title = "" }) =>
      (!only || only.includes(name)) && hasEveryWord(`${name} ${note} ${title}`, search),
  );
  const tick = (names: string[], ticked: boolean) =>
    onChange(ticked ? [...new Set([...chosen, ...names])] : chosen.filter((name) => !names.includes(name)));

  function showChosen() {
    setOnly(chosen);
    setSearch("");
  }

  function nothingText() {
    if (rows.length === 0) return `No ${noun} for this folder yet. Add them in ${title}.`;
    return search.trim() ? `No ${only ? "chosen " : ""}${noun} match “${search.trim()}”.` : `No ${noun} chosen yet.`;
  }

  return (
    <fieldset className="flex min-w-0 flex-col gap-1.5">
      <legend className="mb-1 font-medium">
        {title}{" "}
        <span className="text-xs font-normal text-faint tabular-nums">
          {chosen.length} of {rows.length} chosen
        </span>
      </legend>
      {rows.length > SHORT_LIST && (
        <>
          <Chips
            rows={rows.filter(({ name }) => chosen.includes(name))}
            onMore={showChosen}
            onClear={() => onChange([])}
          />
          <div className="flex gap-2">
            <SearchField
              label={`Search ${rows.length} ${noun}`}
              value={search}
              onChange={setSearch}
              className="flex-1"
            />
            <Segmented
              label={`Which ${noun}`}
              options={[
                { value: "all", label: "All" },
                { value: "chosen", label: "Chosen", count: chosen.length },
              ]}
              value={only ? "chosen" : "all"}
              onChange={(view) => setOnly(view === "chosen" ? chosen : undefined)}
            />
          </div>
        </>
      )}
      {search.trim() && shown.length > 0 && <Matches names={shown.map(({ name }) => name)} {...{ chosen, tick }} />}
      <div className="-m-1 max-h-48 overflow-y-auto p-1">
        {shown.map(({ name, note, title }) => (
          <Checkbox
            key={name}
            title={title}
            checked={chosen.includes(name)}
            onChange={(ticked) => tick([name], ticked)}
            label={
              <>
                {name} {note && <Badge tone="attention">{note}</Badge>}
              </>
            }
          />
        ))}
        {shown.length === 0 && <p className="text-xs text-faint wrap-anywhere">{nothingText()}</p>}
      </div>
    </fieldset>
  );
}

function Chips({ rows, onMore, onClear }: { rows: TickRow[]; onMore(): void; onClear(): void }) {
  if (rows.length === 0) return null;
  const warnedFirst = rows.toSorted((a, b) => Number(!a.note) - Number(!b.note));
  return (
    <div className="flex flex-wrap items-center gap-1">
      {warnedFirst.slice(0, MOST_CHIPS).map(({ name, note }) => (
        <Badge key={name} tone={note ? "attention" : "neutral"} title={note}>
          {name}
        </Badge>
      ))}
      {rows.length > MOST_CHIPS && (
        <Button {...small} onClick={onMore}>
          +{rows.length - MOST_CHIPS} more
        </Button>
      )}
      <Button {...small} onClick={onClear}>
        Clear
      </Button>
    </div>
  );
}

function Matches(props: { names: string[]; chosen: string[]; tick(names: string[], ticked: boolean): void }) {
  const { names, chosen, tick } = props;
  const all = names.every((name) => chosen.includes(name));
  return (
    <div className="flex items-center justify-between text-xs text-faint">
      {counted(names.length, "match", "matches")}
      <Button {...small} onClick={() => tick(names, !all)}>
        {all ? "Untick" : "Tick"} {names.length === 1 ? "it" : `all ${names.length}`}
      </Button>
    </div>
  );
}
