import { Brain, Eye, Video } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { nameModel } from "@/api/models";
import {
  Badge,
  Button,
  type ButtonProps,
  Floating,
  OptionRow,
  SearchField,
  SelectButton,
  Toggles,
  useListKeys,
  useOpener,
} from "@/kit";
import {
  type CapabilityFilter,
  capabilityFilters,
  filterModels,
  type ModelRow,
  makerLabel,
  modelId,
  modelWords,
} from "./rows";
import { useModelStatus } from "./status";

const shownCapabilities = [
  { name: "thinking", label: "Thinking", icon: Brain },
  { name: "vision", label: "Vision", icon: Eye },
  { name: "video", label: "Video", icon: Video },
];

export function Capabilities({ of }: { of: ModelRow }) {
  return shownCapabilities
    .filter(({ name }) => of.capabilities.includes(name))
    .map(({ name, label, icon }) => (
      <Badge key={name} kind="fact" icon={icon}>
        {label}
      </Badge>
    ));
}

interface ModelChooserProps extends Pick<ButtonProps, "kind" | "size" | "disabled" | "className"> {
  /** The model's full name; empty for none. */
  value: string;
  onChange(model: string): void;
  /** On the button, in place of the model's id. */
  label?: string;
  /** On the button while there are no models. */
  emptyLabel?: string;
  above?: boolean;
}

export function ModelChooser({
  value,
  onChange,
  label,
  emptyLabel = "No models available",
  above,
  disabled,
  ...look
}: ModelChooserProps) {
  const { rows, unlisted } = useModelStatus();
  const { anchor, opener, open, close } = useOpener("dialog");
  const [firstKey, setFirstKey] = useState("");
  const shown = rows.length === 0 ? emptyLabel : modelId(value) || "Choose a model";

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const printable = /^\S$/u.test(event.key) && !event.metaKey && !event.ctrlKey && !event.altKey;
    if (!printable && event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    setFirstKey(printable ? event.key : "");
    open(event.currentTarget);
  }

  function leave() {
    setFirstKey("");
    close();
  }

  function pick(model: string) {
    leave();
    onChange(model);
  }

  return (
    <>
      <SelectButton
        {...look}
        {...opener}
        aria-label={`Model: ${shown}`}
        title={shown}
        disabled={disabled || rows.length === 0}
        onKeyDown={onKeyDown}
      >
        {label ?? shown}
      </SelectButton>
      {anchor && (
        <Floating role="dialog" aria-label="Choose a model" anchor={anchor} above={above} width={420} onClose={leave}>
          <ModelPicker rows={rows} unlisted={unlisted} chosenId={modelId(value)} firstSearch={firstKey} onPick={pick} />
        </Floating>
      )}
    </>
  );
}

interface ModelPickerProps {
  rows: ModelRow[];
  /** The cloud may have any model that is named. */
  unlisted: boolean;
  chosenId: string;
  firstSearch: string;
  onPick(model: string): void;
}

function ModelPicker({ rows, unlisted, chosenId, firstSearch, onPick }: ModelPickerProps) {
  const [search, setSearch] = useState(firstSearch);
  const [filters, setFilters] = useState<CapabilityFilter[]>([]);
  const shown = filterModels(rows, filters, search, (row) => `${modelWords(row)} ${makerLabel(row.id)}`);
  const keys = useListKeys({
    count: shown.length,
    initial: firstSearch
      ? 0
      : Math.max(
          0,
          rows.findIndex(({ id }) => id === chosenId),
        ),
    onPick: (index) => shown[index] && onPick(shown[index].model),
  });

  function narrow(text: string, wanted: CapabilityFilter[]) {
    setSearch(text);
    setFilters(wanted);
    keys.setIndex(0);
  }

  function pickNamed() {
    const name = modelId(search.trim());
    nameModel(name);
    onPick(`${name}:cloud`);
  }

  const toggle = (filter: CapabilityFilter) =>
    narrow(search, filters.includes(filter) ? filters.filter((other) => other !== filter) : [...filters, filter]);

  return (
    <>
      <SearchField
        {...keys.field}
        kind="bare"
        label="Search models"
        value={search}
        onChange={(text) => narrow(text, filters)}
        className="border-b"
      />
      <Toggles
        label="Capabilities"
        options={capabilityFilters}
        pressed={filters}
        onPress={toggle}
        className="mx-2 mt-2 mb-1 text-xs"
      />
      <div
        {...keys.list}
        role="listbox"
        aria-label="Models"
        hidden={shown.length === 0}
        className="max-h-72 overflow-y-auto p-1"
      >
        {shown.map((row, index) => (
          <OptionRow key={row.id} {...keys.row(index)} chosen={row.id === chosenId}>
            <span title={row.id} className="min-w-0 flex-1 truncate">
              {row.id}
            </span>
            <span className="flex gap-1">
              <Capabilities of={row} />
            </span>
          </OptionRow>
        ))}
      </div>
      {unlisted && shown.length > 0 && search.trim() && !rows.some(({ id }) => id === modelId(search.trim())) && (
        <div className="border-t p-2 text-center">
          <Button size="small" onClick={pickNamed}>
            Use “{search.trim()}”
          </Button>
        </div>
      )}
      {rows.length === 0 && <p className="p-6 text-center text-faint">No models available</p>}
      {rows.length > 0 && shown.length === 0 && (
        <div className="p-6 text-center">
          <p className="mb-3 text-soft wrap-anywhere">
            {search.trim() ? `No model matches “${search.trim()}”.` : "No model matches these filters."}
          </p>
          {unlisted && search.trim() ? (
            <Button size="small" onClick={pickNamed}>
              Use this name
            </Button>
          ) : (
            <Button size="small" onClick={() => narrow("", [])}>
              Clear filters
            </Button>
          )}
        </div>
      )}
    </>
  );
}
