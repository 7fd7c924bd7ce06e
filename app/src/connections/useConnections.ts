// What the page and the panel show of a folder's servers, and all that they do to them.
import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import * as api from "@/api/connections";
import { createStore, type Store, useStore } from "@/lib/store";
import { useAttempts } from "@/lib/useAttempts";
import { markChanged } from "./states";
import { check, checkAll, serverStates } from "./store";

/** "running" until it has a result. */
export type Test = api.TestResult | "running";

// By name. Both outlive the views: a sign-in takes minutes.
const tests = createStore<ReadonlyMap<string, Test>>(new Map());
const signIns = createStore<ReadonlyMap<string, true>>(new Map());

function note<Value>(store: Store<ReadonlyMap<string, Value>>, name: string, value?: Value) {
  const next = new Map(store.get());
  if (value === undefined) next.delete(name);
  else next.set(name, value);
  store.set(next);
}

/** Shows the state at once, and the one before again when the change fails. */
async function assuming(name: string, state: api.ServerState | undefined, change: () => Promise<unknown>) {
  const before = serverStates.get().byName.get(name);
  serverStates.update((states) => markChanged(states, name, state));
  try {
    await change();
  } catch (error) {
    serverStates.update((states) => markChanged(states, name, before));
    throw error;
  }
}

export async function forget(workspace: string, name: string) {
  await assuming(name, undefined, () => api.removeServer(workspace, name));
  note(tests, name);
}

export async function test(workspace: string, name: string) {
  note(tests, name, "running");
  const result = await api.testServer({ workspace, name });
  note(tests, name, result);
  return result;
}

async function signIn(workspace: string, name: string) {
  note(signIns, name, true);
  try {
    await api.authorizeServer({ workspace, name });
    await check(workspace, name);
  } finally {
    note(signIns, name);
  }
}

type Switches = Pick<api.Server, "disabled" | "advertise" | "sampling">;

async function setSwitches(workspace: string, server: api.Server, changes: Partial<Switches>) {
  const { name, disabled, advertise, sampling } = server;
  const send = () => api.toggleServer({ workspace, name, disabled, advertise, sampling, ...changes });
  if (changes.disabled) return assuming(name, { name, status: "off" }, send);
  await send();
  if (changes.disabled === false) await check(workspace, name);
}

export type Connections = ReturnType<typeof useConnections>;

export function useConnections(workspace: string) {
  const list = useQuery(api.serversQuery(workspace));
  const { byName, fullCheck } = useStore(serverStates);
  const { error, attempt } = useAttempts();
  const { servers = [], catalog = [], diagnostics = [] } = list.data ?? {};

  const checkedFolder = useRef<string>(undefined);
  useEffect(() => {
    if (!list.isSuccess || list.isFetching || checkedFolder.current === workspace) return;
    checkedFolder.current = workspace;
    if (servers.length > 0) checkAll(workspace);
  });

  /** Throws, for the form that asked; what follows the saving goes on without it. */
  async function add(server: api.NewServer, signsIn = false) {
    const { installed } = await api.addServer({ ...server, workspace });
    attempt(() => (signsIn ? signIn : check)(workspace, installed));
  }

  return {
    workspace,
    list,
    servers,
    catalog,
    diagnostics,
    states: byName,
    checking: fullCheck > 0,
    tests: useStore(tests),
    signIns: useStore(signIns),
    problem: error ?? (list.data && list.isError ? "Could not load connections." : undefined),
    isAdded: (id: string) => servers.some(({ name, catalogId }) => name === id || catalogId === id),
    add,
    signIn: (name: string) => attempt(() => signIn(workspace, name)),
    remove: (name: string) => attempt(() => forget(workspace, name)),
    change: (server: api.Server, changes: Partial<Switches>) => attempt(() => setSwitches(workspace, server, changes)),
    approve: (name: string) => attempt(() => api.approveServer({ workspace, name }).then(() => check(workspace, name))),
    test: (name: string) => test(workspace, name).then(() => check(workspace, name)),
  };
}

export interface ServerProps {
  server: api.Server;
  connections: Connections;
}
