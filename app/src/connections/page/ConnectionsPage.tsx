import { Plug, Plus, Search } from "lucide-react";
import { useRef, useState } from "react";
import { Banner, Button, Card, Diagnostics, Empty, FilterField, Loaded, Page, Row, Section, Tile } from "@/kit";
import { counted } from "@/lib/format";
import { type Connections, useConnections } from "../useConnections";
import { Catalogue } from "./Catalogue";
import { OwnServer } from "./OwnServer";
import { Results } from "./Results";
import { ServerCard } from "./ServerCard";

export default function ConnectionsPage() {
  const connections = useConnections("");
  const { list, servers, states, problem, diagnostics } = connections;
  const [search, setSearch] = useState("");
  const [addingOwn, setAddingOwn] = useState(false);
  const field = useRef<HTMLInputElement>(null);

  const connected = servers
    .flatMap(({ name }) => states.get(name) ?? [])
    .filter(({ status }) => status === "connected");
  const tools = connected.reduce((sum, state) => sum + (state.tools ?? 0), 0);
  const addOwn = (
    <Button kind="primary" size="small" icon={Plus} onClick={() => setAddingOwn(true)}>
      Add your own server
    </Button>
  );

  function closeOwn() {
    setAddingOwn(false);
    list.refetch();
  }

  return (
    <Page actions={addOwn}>
      <p className="text-soft tabular-nums">
        {list.data ? `${connected.length} connected · ${counted(tools, "tool")} active` : <br />}
      </p>
      <FilterField
        shortcut
        ref={field}
        label="Search connected, catalogue and the full MCP registry…"
        value={search}
        onChange={setSearch}
      />
      {problem && <Banner className="sticky top-2 z-10">{problem}</Banner>}
      {search.trim() ? (
        <Results search={search.trim()} connections={connections} />
      ) : (
        <>
          <Servers connections={connections} />
          {diagnostics.length > 0 && (
            <Section title="Problems reading the configuration">
              <Diagnostics lines={diagnostics} />
            </Section>
          )}
          {list.data && <Catalogue connections={connections} />}
          <Card className="mt-2">
            <Row
              leading={<Tile icon={Search} />}
              title="Looking for something else?"
              hint="Search above to scan the full MCP registry — it is only queried when you ask for it."
              actions={<Button onClick={() => field.current?.focus()}>Browse all connectors</Button>}
            />
          </Card>
        </>
      )}
      {addingOwn && <OwnServer connections={connections} onClose={closeOwn} />}
    </Page>
  );
}

function Servers({ connections }: { connections: Connections }) {
  const { list, servers, states, checking } = connections;
  const rank = (name: string) => (states.get(name)?.status === "connected" ? 0 : 1);
  return (
    <Section
      title="Connected"
      count={list.data?.servers.length}
      actions={checking && <span className="text-xs text-faint">checking…</span>}
    >
      <Loaded query={list} failure="Could not load connections.">
        {() => (
          <Card>
            {servers
              .toSorted((a, b) => rank(a.name) - rank(b.name))
              .map((server) => (
                <ServerCard key={server.name} {...{ server, connections }} />
              ))}
            {servers.length === 0 && (
              <Empty icon={Plug} title="Nothing connected yet.">
                Add one from the catalogue below, or bring your own server.
              </Empty>
            )}
          </Card>
        )}
      </Loaded>
    </Section>
  );
}
