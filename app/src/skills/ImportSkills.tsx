import { useState } from "react";
import { type ImportCandidate, type ImportResult, type ImportSource, importSkills } from "@/api/skills";
import { Banner, Button, Checkbox, Dialog, Segmented } from "@/kit";
import { useAttempts } from "@/lib/useAttempts";
import { candidateState, importSourceLabel, importText } from "./wording";

const canBeImported = ({ status }: ImportCandidate) => status === "new" || status === "conflict";

export function ImportSkills({ sources, onClose }: { sources: ImportSource[]; onClose(): void }) {
  const [chosen, setChosen] = useState<string>();
  const [unticked, setUnticked] = useState<string[]>([]);
  const [result, setResult] = useState<ImportResult>();
  const { error, busy, attempt } = useAttempts();

  const key = chosen ?? (sources.find(({ available }) => available) ?? sources[0])?.source ?? "claude";
  const source = sources.find(({ source }) => source === key);
  const candidates = source?.candidates ?? [];
  const ticked = candidates.filter((one) => canBeImported(one) && !unticked.includes(one.name)).map(({ name }) => name);
  const options = sources.map(({ source, available, candidates }) => ({
    value: source,
    label: `${importSourceLabel(source)} · ${available ? `${candidates.length} found` : "none"}`,
    disabled: !available,
  }));

  function choose(source: string) {
    setChosen(source);
    setUnticked([]);
    setResult(undefined);
  }

  async function run() {
    const done = await importSkills(key, ticked);
    setResult(done);
    // One that was renamed still clashes, and a second press would copy it again.
    setUnticked([...unticked, ...Object.keys(done.renamed)]);
  }

  return (
    <Dialog
      size="wide"
      title="Import skills you already have"
      subtitle="Copies from another agent's skills folder on this machine. Nothing installed here is changed."
      note={`${ticked.length} selected · clashes are renamed, never overwritten`}
      footer={
        <Button kind="primary" disabled={ticked.length === 0} busy={busy} onClick={() => attempt(run)}>
          {busy ? "Importing…" : `Import ${ticked.length}`}
        </Button>
      }
      onClose={onClose}
    >
      {sources.length > 0 && (
        <Segmented label="From" options={options} value={key} onChange={choose} className="self-start" />
      )}
      {!source?.available && (
        <p className="py-6 text-center text-faint wrap-anywhere">
          No {importSourceLabel(key)} skills folder on this machine{source && ` (${source.sourceDir})`}.
        </p>
      )}
      <ul className="max-h-80 divide-y overflow-y-auto empty:hidden">
        {candidates.map((candidate) => (
          <Candidate
            key={candidate.name}
            candidate={candidate}
            checked={ticked.includes(candidate.name)}
            onChange={(on) =>
              setUnticked(on ? unticked.filter((name) => name !== candidate.name) : [...unticked, candidate.name])
            }
          />
        ))}
      </ul>
      {error && <Banner>{error}</Banner>}
      {result && !error && (
        <Banner tone={result.failures.length > 0 ? "danger" : "accent"}>{importText(result)}</Banner>
      )}
    </Dialog>
  );
}

function Candidate({
  candidate,
  ...tick
}: {
  candidate: ImportCandidate;
  checked: boolean;
  onChange(on: boolean): void;
}) {
  const { name, status, importAs, description } = candidate;
  return (
    <li className="flex flex-wrap items-baseline gap-x-4 px-1 py-2">
      <Checkbox
        {...tick}
        disabled={!canBeImported(candidate)}
        label={status === "conflict" && importAs ? `${name} → ${importAs}` : name}
        hint={<span className="line-clamp-2">{description}</span>}
        className="min-w-0 flex-1 basis-60"
      />
      <span className="max-w-64 text-xs text-faint wrap-anywhere">{candidateState(candidate)}</span>
    </li>
  );
}
