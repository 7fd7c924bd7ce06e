import { ApiError } from "@/api/request";
import { Button, Screen, Skeleton } from "@/kit";
import { SECOND_MS } from "@/lib/format";
import { useElapsed, useEver } from "@/lib/useDelay";
import { useUser } from "./user";

const PATIENCE_MS = 0.6 * SECOND_MS;

/**
 * Whether the engine has said nothing yet. Until it has, nobody can tell who is signed in, or whether this computer
 * needs an account at all. When only the account service fails, the engine answers, in JSON.
 */
export function useEngineSilent(): boolean {
  const { user, error } = useUser();
  return !useEver(user !== undefined || (error instanceof ApiError && error.body !== undefined));
}

/** In place of all that depends on who is signed in. It goes by itself. */
export function Starting() {
  const { isError, isFetching, refetch } = useUser();
  const failed = useEver(isError);
  const late = useElapsed(PATIENCE_MS);
  if (failed) {
    return (
      <Screen
        title="The engine is not answering"
        lead="Kovo Wenlo starts it again by itself, and this window opens as soon as it runs. If that takes more than a minute, quit Kovo Wenlo and start it again. Its logs are in ~/.kovowenlo/logs."
      >
        <Button kind="primary" size="large" busy={isFetching} onClick={() => refetch()}>
          Try again
        </Button>
      </Screen>
    );
  }
  if (late) return <Screen title="Starting Kovo Wenlo…" lead="This takes a moment." />;
  return (
    <div className="grid h-screen place-items-center bg-desk">
      <Skeleton className="h-1.5 w-32" />
    </div>
  );
}
