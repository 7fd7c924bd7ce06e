// What a search finds in the catalogue and in the registry.
import { SearchX } from "lucide-react";
import { useState } from "react";
import type { RegistryEntry } from "@/api/connections";
import { Badge, Banner, Button, Card, Empty, Section, Tabs } from "@/kit";
import { AddFromRegistry } from "../AddForms";
import { entryHolds, serverPasses } from "../catalogue";
import { EntryRow } from "../parts";
import type { Connections } from "../useConnections";
import { useRegistry } from "../useRegistry";
import { CatalogueRow } from "./Catalogue";
import { ServerCard } from "./ServerCard";

const FIRST_RESULTS = 4;
const MORE_RESULTS = 8;

export function Results({ search, connections }: { search: string; connections: Connections }) {
  const [tab, setTab] = useState("all");
  const [more, setMore] = useState({ search, most: FIRST_RESULTS });
  const registry = useRegistry(search);
  const servers = connections.servers.filter((server) => serverPasses(server, search));
  const verified = connections.catalog.filter((entry) => entryHolds(entry, search));
  const total = verified.length + registry.entries.length;
  const most = more.search === search ? more.most : FIRST_RESULTS;
  const hidden = registry.entries.length - most;

  const options = [
    { value: "all", label: `All results · ${total}` },
    { value: "catalogue", label: `Catalogue · ${verified.length}` },
    { value: "registry", label: `Registry · ${registry.entries.length}` },
  ];
  const registryFoot = (
    <div className="flex flex-col items-center empty:hidden">
      {registry.searching && <p className="py-3 text-faint">Searching the MCP registry…</p>}
      {registry.error && <Banner className="mb-2 w-full">The registry is not reachable right now.</Banner>}
      {hidden > 0 && (
        <Button size="small" onClick={() => setMore({ search, most: registry.entries.length })}>
          Show {hidden} more registry results
        </Button>
      )}
      {hidden <= 0 && registry.hasMore && (
        <Button size="small" busy={registry.loadingMore} onClick={loadMore}>
          {registry.loadingMore ? "Loading…" : "Load more from the registry"}
        </Button>
      )}
    </div>
  );

  function loadMore() {
    setMore({ search, most: registry.entries.length + MORE_RESULTS });
    registry.loadMore();
  }

  return (
    <>
      {servers.length > 0 && (
        <Section title="Connected" count={servers.length}>
          <Card>
            {servers.map((server) => (
              <ServerCard key={server.name} {...{ server, connections }} />
            ))}
          </Card>
        </Section>
      )}
      <Tabs
        label="Results"
        options={options}
        value={tab}
        onChange={setTab}
        aside={<span className="text-xs text-faint">verified first</span>}
      >
        <Card className="empty:hidden">
          {tab !== "registry" &&
            verified.map((entry) => <CatalogueRow key={entry.id} {...{ entry, connections }} found />)}
          {tab !== "catalogue" &&
            registry.entries
              .slice(0, most)
              .map((entry) => <RegistryRow key={entry.fullName} {...{ entry, connections }} />)}
          {total === 0 && !registry.searching && !registry.error && (
            <Empty icon={SearchX} title={`Nothing matches “${search}” in the catalogue or the registry.`} />
          )}
        </Card>
        {tab !== "catalogue" && registryFoot}
      </Tabs>
    </>
  );
}

function RegistryRow({ entry, connections }: { entry: RegistryEntry; connections: Connections }) {
  const badges = (
    <>
      <Badge kind="fact">Registry</Badge>
      <span className="min-w-0 font-mono text-xs text-faint">{entry.fullName}</span>
    </>
  );
  const action = entry.installable ? (
    <AddFromRegistry {...{ entry, connections }} />
  ) : (
    <span title="This entry ships only in a form this machine cannot run." className="text-xs text-faint">
      Not runnable here
    </span>
  );
  return <EntryRow name={entry.name} description={entry.description} {...{ badges, action }} />;
}
