import { RefreshCw } from "lucide-react";
import { useState } from "react";
import type { CatalogEntry, Topic } from "@/api/connections";
import { Badge, Banner, Button, Card, Diagnostics, FilterField, Loaded, Panel, Section, Toggles } from "@/kit";
import { AddFromCatalogue } from "../AddForms";
import { byCategory, entryPasses, serverPasses, TOPICS } from "../catalogue";
import { EntryRow } from "../parts";
import { checkAll } from "../store";
import { type Connections, useConnections } from "../useConnections";
import { Directory, Placeholders } from "./Directory";
import { PastedServer } from "./PastedServer";
import { Servers } from "./Servers";

export default function ConnectionsPanel({ workspace, onClose }: { workspace: string; onClose(): void }) {
  const connections = useConnections(workspace);
  const { list, states, problem, checking } = connections;
  const [typed, setTyped] = useState("");
  const [topic, setTopic] = useState<Topic>();
  const [browsing, setBrowsing] = useState(false);

  const search = typed.trim();
  const topics = list.data?.categories.length ? list.data.categories : TOPICS;
  const servers = connections.servers.filter((server) => serverPasses(server, search, topic));
  const entries = connections.catalog.filter((entry) => entryPasses(entry, search, topic));
  const connected = servers.filter(({ name }) => states.get(name)?.status === "connected");
  const others = servers.filter((server) => !connected.includes(server));

  function narrow(text: string, chosen?: Topic) {
    setTyped(text);
    setTopic(chosen);
    if (text.trim() || chosen) setBrowsing(true);
  }

  async function checkAgain() {
    await list.refetch();
    await checkAll(workspace);
  }

  const directoryButton = (
    <Button size="small" aria-expanded={browsing} onClick={() => setBrowsing(!browsing)}>
      {browsing ? "Hide" : "Browse the full directory"}
    </Button>
  );
  return (
    <Panel label="Connections" closeLabel="Close connections" onClose={onClose}>
      <div className="flex flex-col gap-3 p-4">
        <FilterField label="Search connections and catalogue" value={typed} onChange={(text) => narrow(text, topic)} />
        <Toggles
          label="Topics"
          options={topics.map(({ label }) => ({ value: label, label }))}
          pressed={topic ? [topic.label] : []}
          onPress={(label) =>
            narrow(typed, label === topic?.label ? undefined : topics.find((one) => one.label === label))
          }
          className="text-xs"
        />
        {problem && <Banner className="sticky top-2 z-10">{problem}</Banner>}
        <Diagnostics lines={connections.diagnostics} />
        <Loaded
          query={list}
          failure="Could not load connections."
          loading={<Placeholders label="Loading your connections" />}
        >
          {() => (
            <>
              <Servers title="Connected" servers={connected} connections={connections} />
              <Servers title="Not connected" servers={others} connections={connections} />
            </>
          )}
        </Loaded>
        <PastedServer workspace={workspace} />
        <Catalogue {...{ entries, connections }} />
        {search && list.data && servers.length + entries.length === 0 && (
          <p className="text-faint wrap-anywhere">
            Nothing above matches “{search}” — try “All connectors” below, which searches the entire directory.
          </p>
        )}
        <Section title="All connectors" actions={directoryButton}>
          {browsing && <Directory {...{ search, connections }} terms={topic?.terms} />}
        </Section>
        <Button kind="quiet" size="small" icon={RefreshCw} className="self-center" busy={checking} onClick={checkAgain}>
          {checking ? "Checking connections…" : "Re-check all connections"}
        </Button>
      </div>
    </Panel>
  );
}

function needs({ auth, fields = [] }: CatalogEntry): string | undefined {
  if (auth === "oauth") return "sign-in";
  if (fields.length > 0) return fields.length === 1 ? "API key" : `${fields.length} values`;
}

function Catalogue({ entries, connections }: { entries: CatalogEntry[]; connections: Connections }) {
  return byCategory(entries).map(([category, entries]) => (
    <Section key={category} title={category}>
      <Card>
        {entries.map((entry) => (
          <EntryRow
            key={entry.id}
            compact
            name={entry.name}
            badges={needs(entry) && <Badge kind="fact">{needs(entry)}</Badge>}
            description={entry.description}
            note={entry.requiresNode && "Needs Node (npx) installed."}
            action={<AddFromCatalogue {...{ entry, connections }} inPanel />}
          />
        ))}
      </Card>
    </Section>
  ));
}
