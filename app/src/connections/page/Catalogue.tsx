import { useRef, useState } from "react";
import type { CatalogEntry } from "@/api/connections";
import { Badge, Button, Card, Section, Segmented } from "@/kit";
import { counted } from "@/lib/format";
import { AddFromCatalogue } from "../AddForms";
import { byCategory } from "../catalogue";
import { EntryRow } from "../parts";
import type { Connections } from "../useConnections";

const FIRST_ENTRIES = 3;
const ALL = "";

export function Catalogue({ connections }: { connections: Connections }) {
  const [category, setCategory] = useState(ALL);
  const top = useRef<HTMLDivElement>(null);
  const groups = byCategory(connections.catalog);
  const shown = groups.filter(([name]) => !category || name === category).sort(([, a], [, b]) => b.length - a.length);
  const options = [{ value: ALL, label: "All" }, ...groups.map(([name]) => ({ value: name, label: name }))];

  function showAllOf(name: string) {
    setCategory(name);
    top.current?.scrollIntoView({ block: "start" });
  }

  const hint = category
    ? `${counted(shown[0]?.[1].length ?? 0, "connector")} in ${category}`
    : "curated, grouped by category — the full registry stays behind search";
  const back = category && (
    <Button kind="quiet" size="small" onClick={() => setCategory(ALL)}>
      ← All categories
    </Button>
  );
  return (
    <div ref={top} className="mt-2 scroll-mt-4">
      <Section title="Catalogue" hint={hint} actions={back}>
        <Segmented label="Category" options={options} value={category} onChange={setCategory} className="self-start" />
        {shown.length === 0 && <p className="py-6 text-center text-faint">No catalogue entry in this category.</p>}
        {shown.map(([name, entries]) => (
          <div key={name} className="mt-1">
            <div hidden={!!category} className="flex h-8 items-center justify-between">
              <h3 className="font-medium text-soft">{name}</h3>
              {entries.length > FIRST_ENTRIES && (
                <Button kind="quiet" size="small" title={name} onClick={() => showAllOf(name)}>
                  All {entries.length} →
                </Button>
              )}
            </div>
            <Card>
              {(category ? entries : entries.slice(0, FIRST_ENTRIES)).map((entry) => (
                <CatalogueRow key={entry.id} {...{ entry, connections }} />
              ))}
            </Card>
          </div>
        ))}
      </Section>
    </div>
  );
}

interface CatalogueRowProps {
  entry: CatalogEntry;
  connections: Connections;
  /** Among the registry's entries, it says where it is from. */
  found?: boolean;
}

export function CatalogueRow({ entry, connections, found }: CatalogueRowProps) {
  const badges = (
    <>
      {found && <Badge tone="accent">Catalogue · Verified</Badge>}
      {entry.auth === "oauth" && <Badge kind="fact">sign-in</Badge>}
      {entry.auth === "fields" && <Badge kind="fact">API key</Badge>}
    </>
  );
  const action = <AddFromCatalogue {...{ entry, connections }} />;
  return <EntryRow name={entry.name} description={entry.description} {...{ badges, action }} />;
}
