import { hasStatus } from "@/api/request";
import { Banner, Button, Card, Skeleton } from "@/kit";
import { AddFromRegistry } from "../AddForms";
import { EntryRow } from "../parts";
import type { Connections } from "../useConnections";
import { useRegistry } from "../useRegistry";
import { whereItRuns } from "../wording";

export function Placeholders({ label }: { label: string }) {
  return (
    <div role="status" className="grid gap-2">
      <span className="sr-only">{label}</span>
      {[1, 2, 3].map((row) => (
        <Skeleton key={row} className="h-16" />
      ))}
    </div>
  );
}

/** The public registry: searched for the text, or without one for a topic's terms. */
export function Directory({
  search,
  terms = "",
  connections,
}: {
  search: string;
  terms?: string;
  connections: Connections;
}) {
  const { entries, error, searching, hasMore, loadingMore, loadMore } = useRegistry(search || terms);
  return (
    <>
      <p className="text-xs text-faint">
        Everything published to the official MCP registry. Use the search box above to find a service by name, or pick a
        topic.
      </p>
      {searching && <Placeholders label="Loading the directory" />}
      <Card className="empty:hidden">
        {entries.map((entry) => (
          <EntryRow
            key={entry.fullName}
            compact
            name={entry.name}
            badges={<span className="min-w-0 text-xs text-faint">{entry.fullName}</span>}
            description={entry.description}
            note={<code>{whereItRuns(entry)}</code>}
            action={
              entry.installable ? (
                <AddFromRegistry {...{ entry, connections }} />
              ) : (
                <span className="text-xs text-faint">not supported yet</span>
              )
            }
          />
        ))}
      </Card>
      {error && (
        <Banner>{hasStatus(error, 0) ? "The connector directory could not be reached." : error.message}</Banner>
      )}
      {!searching && !error && entries.length === 0 && (
        <p className="py-3 text-center text-faint wrap-anywhere">No connectors match{search && ` “${search}”`}</p>
      )}
      {hasMore && (
        <Button size="small" className="self-center" busy={loadingMore} onClick={loadMore}>
          {loadingMore ? "Loading more…" : "Show more"}
        </Button>
      )}
    </>
  );
}
