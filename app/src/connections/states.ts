// How each server stands, for all folders: a name means the same server everywhere.
// Checks take seconds. A counter orders them and the person's changes, so that a late answer undoes nothing.
import type { ServerState } from "@/api/connections";

export interface States {
  byName: ReadonlyMap<string, ServerState>;
  counter: number;
  changedAt: ReadonlyMap<string, number>;
  /** The number of the newest check of all servers while it goes on, else 0. */
  fullCheck: number;
}

export const noStates: States = { byName: new Map(), counter: 0, changedAt: new Map(), fullCheck: 0 };

/** The check's number is the new `counter`. */
export function startCheck(states: States, full: boolean): States {
  const counter = states.counter + 1;
  return { ...states, counter, fullCheck: full ? counter : states.fullCheck };
}

/** A change made here; without a state, the server has none any more. */
export function markChanged(states: States, name: string, state?: ServerState): States {
  const counter = states.counter + 1;
  const byName = new Map(states.byName);
  if (state) byName.set(name, state);
  else byName.delete(name);
  return { ...states, byName, counter, changedAt: new Map(states.changedAt).set(name, counter) };
}

export function applyStates(states: States, list: ServerState[], check: number, replaceAll = false): States {
  const changedSince = (name: string) => (states.changedAt.get(name) ?? 0) > check;
  const byName = new Map([...states.byName].filter(([name]) => !replaceAll || changedSince(name)));
  for (const state of list) if (!changedSince(state.name)) byName.set(state.name, state);
  return { ...states, byName };
}

/** Only the newest check of all servers counts. One that failed has no list. */
export function endFullCheck(states: States, list: ServerState[] | undefined, check: number): States {
  if (states.fullCheck !== check) return states;
  return { ...(list ? applyStates(states, list, check, true) : states), fullCheck: 0 };
}

/** What a run tells of a server. */
export interface ServerNotice {
  name: string;
  state: string;
  tools?: number;
  error?: string;
}

export function stateOfNotice({ name, state, tools, error }: ServerNotice): ServerState {
  if (state === "connected") return { name, status: state, tools };
  if (state === "disabled") return { name, status: "off" };
  return state === "needs-approval" ? { name, status: state } : { name, status: "error", error };
}
