// Which connections and skills the runs may use.
import { useQuery } from "@tanstack/react-query";
import type { Ref } from "react";
import type { Server, ServerState } from "@/api/connections";
import { skillsQuery } from "@/api/skills";
import { useServers } from "@/connections";
import { Field, Loaded, Loading, RadioGroup } from "@/kit";
import { counted } from "@/lib/format";
import type { Draft, DraftProps } from "./draft";
import { TickList } from "./TickList";

const choices = [
  {
    value: "all",
    label: "Same as Palvo (default)",
    hint: "everything switched on for its folder, including what you add later, under Palvo’s approval rules",
  },
  {
    value: "limited",
    label: "Only these",
    hint: "just what you tick, ready to use whenever a run needs it, without asking",
  },
];

export function accessSummary({ limited, connectors, skills }: Draft): string {
  if (!limited) return "All connections & skills";
  if (connectors.length + skills.length === 0) return "No connections or skills";
  return `${counted(connectors.length, "connection")} · ${counted(skills.length, "skill")}`;
}

export function Access({ folder, ref, ...props }: DraftProps & { folder?: string; ref: Ref<HTMLDivElement> }) {
  const { draft, change } = props;
  return (
    <Field group kind="beside" label="Connections and skills">
      <div ref={ref} className="grid grid-cols-1 gap-3 pt-1">
        <RadioGroup
          label="Connections and skills"
          options={choices}
          value={draft.limited ? "limited" : "all"}
          onChange={(choice) => change({ limited: choice === "limited" })}
        />
        {draft.limited && (folder ? <Lists {...props} folder={folder} /> : <Loading>Loading…</Loading>)}
      </div>
    </Field>
  );
}

function warning(server: Server, state?: ServerState) {
  if (server.disabled) return "Off";
  if (server.needsApproval) return "Needs approval for this folder";
  if (state?.status === "unauthorized") return "Needs sign-in";
  if (state?.status === "error") return "Not working";
}

function Lists({ draft, change, folder }: DraftProps & { folder: string }) {
  const { list, states } = useServers(folder);
  const skills = useQuery(skillsQuery(folder));
  return (
    <div className="ml-6.5 grid grid-cols-1 gap-3">
      <Loaded query={list} loading="Loading…">
        {({ servers }) => (
          <TickList
            title="Connections"
            rows={servers.map((server) => ({ name: server.name, note: warning(server, states.get(server.name)) }))}
            goneNote="Not connected any more"
            chosen={draft.connectors}
            onChange={(connectors) => change({ connectors })}
          />
        )}
      </Loaded>
      <Loaded query={skills} loading="Loading…">
        {({ skills }) => (
          <TickList
            title="Skills"
            rows={skills.map(({ name, enabled, what, description }) => ({
              name,
              note: enabled ? undefined : "Off",
              title: what || description,
            }))}
            goneNote="Not installed any more"
            chosen={draft.skills}
            onChange={(skills) => change({ skills })}
          />
        )}
      </Loaded>
      <p className="text-xs text-faint">
        A run uses what you tick when the task needs it; it doesn’t have to use them all. Ticking a connection lets runs
        use it without asking, except that Read only stays read only and actions a connection marks destructive still
        need Full access. If one is off, signed out or removed when a run starts, the run goes ahead without it and its
        result says so.
      </p>
    </div>
  );
}
