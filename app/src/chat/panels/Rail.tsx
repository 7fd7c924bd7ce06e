import type { Shell } from "@/api/task/runs";
import type { ServerSummary } from "@/connections";
import { Button, StatusDot } from "@/kit";
import { togglePanel } from "../run/state";
import { useTask, useTaskFields } from "../run/useTask";
import { surfacesOf } from "./surfaces";

const LARGEST_BADGE = 99;

export function Rail({ shells, servers }: { shells: Shell[]; servers: ServerSummary }) {
  const task = useTask();
  const state = useTaskFields("panel", "files", "actions", "pause", "browsing", "run", "stepChanges");
  const surfaces = surfacesOf(state, shells, servers);
  return (
    <div
      role="group"
      aria-label="Workspace"
      className="-mr-1 ml-auto flex min-w-0 items-center gap-0.5 overflow-x-auto p-1"
    >
      {surfaces.map(({ id, icon, label, title, badge, live, warning }) => {
        const count = badge && (badge > LARGEST_BADGE ? `${LARGEST_BADGE}+` : badge);
        return (
          <Button
            key={id}
            kind="quiet"
            size="small"
            icon={icon}
            title={title}
            aria-label={count ? `${label}, ${count}` : label}
            aria-pressed={state.panel === id}
            onClick={() => task.update((state) => togglePanel(state, id))}
            className="@max-2xl:px-1.5"
          >
            <span className="@max-2xl:hidden">{label}</span>{" "}
            {count ? <span className="font-normal text-faint tabular-nums @max-md:hidden">{count}</span> : null}
            {(live || warning) && <StatusDot tone={warning ? "attention" : "accent"} pulsing={!warning} />}
          </Button>
        );
      })}
      <span className="mx-1.5 h-4 border-l border-line-strong @max-md:hidden" />
    </div>
  );
}
