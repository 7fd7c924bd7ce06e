// The states of the servers, and the checks that find them out.
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { checkServers, serversQuery } from "@/api/connections";
import { createStore, useStore } from "@/lib/store";
import { applyStates, endFullCheck, noStates, type ServerNotice, startCheck, stateOfNotice } from "./states";

export const serverStates = createStore(noStates);

/** The folders whose missing states are being asked for. */
const completing = new Set<string>();

function begin(full: boolean) {
  serverStates.update((states) => startCheck(states, full));
  return serverStates.get().counter;
}

// A check that fails says nothing: the states stay as they were.
const ask = (workspace: string, name: string) => checkServers({ workspace, name }).catch(() => undefined);

/** Adds to what is known. Without a name, for every server of the folder. */
export async function check(folder: string, name = "") {
  const number = begin(false);
  const list = await ask(folder, name);
  if (list) serverStates.update((states) => applyStates(states, list, number));
}

/** Replaces what is known. */
export async function checkAll(folder: string) {
  const number = begin(true);
  const list = await ask(folder, "");
  serverStates.update((states) => endFullCheck(states, list, number));
}

export function applyNotices(notices: ServerNotice[]) {
  serverStates.update((states) => applyStates(states, notices.map(stateOfNotice), states.counter));
}

/** The servers of a folder with their states. It starts them for a check only when one has no state yet. */
export function useServers(folder: string) {
  const list = useQuery(serversQuery(folder));
  const servers = list.data?.servers;
  useEffect(() => {
    const { byName, fullCheck } = serverStates.get();
    if (fullCheck || completing.has(folder) || !servers?.some(({ name }) => !byName.has(name))) return;
    completing.add(folder);
    check(folder).finally(() => completing.delete(folder));
  }, [folder, servers]);
  return { list, states: useStore(serverStates, ({ byName }) => byName) };
}

export type ServerSummary = ReturnType<typeof useServerSummary>;

/** What is known of a folder's servers. It starts none. */
export function useServerSummary(folder: string) {
  const byName = useStore(serverStates, (states) => states.byName);
  const servers = useQuery({ ...serversQuery(folder), enabled: byName.size > 0 }).data?.servers ?? [];
  const states = servers.flatMap(({ name }) => byName.get(name) ?? []);
  return {
    connected: states.filter(({ status }) => status === "connected"),
    broken: states.filter(({ status }) => status === "error"),
  };
}
