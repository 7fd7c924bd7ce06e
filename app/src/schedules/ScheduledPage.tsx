import { useQuery } from "@tanstack/react-query";
import { useNavigate, useSearch } from "@tanstack/react-router";
import { CalendarClock, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { type Automation, type ScheduleList, scheduleDefaults, schedulesQuery } from "@/api/schedules";
import { Banner, Button, Card, Empty, Loaded, Page, Segmented } from "@/kit";
import { errorText, SECOND_MS } from "@/lib/format";
import { isMac, thisComputer } from "@/lib/native";
import { useMoment } from "@/lib/useDelay";
import { useNow } from "@/lib/useNow";
import { markScheduledSeen, useScheduledSeenAt } from "@/tasks";
import { AutomationRow, rowId } from "./AutomationRow";
import { triggerOf } from "./automation";
import { openEditor } from "./editor/opening";
import { HooksProblem } from "./WebhookBox";

const HIGHLIGHT_MS = 2500;

const filters = {
  all: { label: "All", none: "", keeps: () => true },
  active: { label: "Active", none: "Nothing is active.", keeps: ({ paused, done }: Automation) => !paused && !done },
  paused: { label: "Paused", none: "Nothing is paused.", keeps: ({ paused, done }: Automation) => paused && !done },
  done: { label: "Done", none: "No one-time schedule has run yet.", keeps: ({ done }: Automation) => done },
};

type Filter = keyof typeof filters;

const intro = (maxRunning: number) =>
  `Palvo runs these on ${thisComputer} while Kovo Wenlo is open, ${maxRunning} at a time: at set times, when a webhook is called, when files change, or only when you start one. With the window closed it keeps running in the ${isMac ? "menu bar" : "background"}. Quitting stops them until you open it again; a timed run missed meanwhile, or while the ${isMac ? "Mac" : "computer"} was off, runs once then.`;

export default function ScheduledPage() {
  const query = useQuery(schedulesQuery);
  const [seenBefore] = useState(useScheduledSeenAt());
  const ends = query.data?.schedules.flatMap(({ runs }) => runs.map(({ finishedAt }) => Date.parse(finishedAt) || 0));
  const latestEnd = Math.max(0, ...(ends ?? []));
  useEffect(() => markScheduledSeen(Math.max(Date.now(), latestEnd)), [latestEnd]);

  return (
    <Page
      intro={intro((query.data ?? scheduleDefaults).maxRunning)}
      actions={
        <Button kind="primary" size="small" icon={Plus} onClick={() => openEditor()}>
          New schedule
        </Button>
      }
    >
      {query.data && query.error && <Banner>{errorText(query.error, "Could not load the schedules.")}</Banner>}
      <Loaded query={query} loading="Loading…">
        {(list) => (list.schedules.length > 0 ? <Automations {...{ list, seenBefore }} /> : <NothingScheduled />)}
      </Loaded>
    </Page>
  );
}

function Automations({ list, seenBefore }: { list: ScheduleList; seenBefore: number }) {
  const { schedules } = list;
  const [filter, setFilter] = useState<Filter>("all");
  const highlighted = useFocus(schedules, setFilter);
  const now = new Date(Math.max(useNow(15 * SECOND_MS), Date.now()));

  const kept = (filter: Filter) => schedules.filter(filters[filter].keeps);
  const running = schedules.filter(({ running }) => running).length;
  const options = (Object.keys(filters) as Filter[])
    .map((value) => ({ value, label: filters[value].label, count: kept(value).length }))
    .filter(({ value, count }) => value !== "done" || count > 0 || filter === "done");

  return (
    <>
      {schedules.some((automation) => triggerOf(automation) === "webhook") && <HooksProblem hooks={list.hooks} />}
      <div className="flex flex-wrap items-center justify-between gap-2">
        <Segmented<Filter> label="Show" options={options} value={filter} onChange={setFilter} />
        <p className="text-xs text-faint tabular-nums">
          {kept("active").length} of {list.maxActive} active{running > 0 && ` · ${running} running`}
        </p>
      </div>
      <Card>
        {kept(filter).map((automation) => (
          <AutomationRow
            key={automation.id}
            {...{ automation, seenBefore, now }}
            slotsFull={running >= list.maxRunning}
            highlighted={automation.id === highlighted}
          />
        ))}
        {kept(filter).length === 0 && <Empty icon={CalendarClock} title={filters[filter].none} />}
      </Card>
    </>
  );
}

/** Shows the automation that the address names, and gives its id for a moment. */
function useFocus(schedules: Automation[], setFilter: (filter: Filter) => void) {
  const { focus } = useSearch({ strict: false });
  const navigate = useNavigate();
  const [highlighted, setHighlighted] = useMoment<string>(HIGHLIGHT_MS);
  const wanted = schedules.find(({ id }) => id === focus)?.id;

  useEffect(() => {
    if (!wanted) return;
    setFilter("all");
    setHighlighted(wanted);
    navigate({ to: "/scheduled", search: {}, replace: true });
  }, [wanted, setFilter, setHighlighted, navigate]);

  useEffect(() => {
    if (!highlighted) return;
    document.getElementById(rowId(highlighted))?.scrollIntoView({ block: "center", behavior: "smooth" });
  }, [highlighted]);

  return highlighted;
}

function NothingScheduled() {
  return (
    <Card>
      <Empty icon={CalendarClock} title="Nothing is scheduled yet">
        Palvo can do a task for you once at a set time, or again and again: every few hours, every day, on chosen days,
        or once a month. It can also run when a script calls its webhook, when files change in a folder, or only when
        you choose Run now. There are three ways to set one up:
        <ul className="mt-3 grid list-disc gap-1 pl-5 text-left">
          <li>“New schedule” above.</li>
          <li>“Schedule…” in a task’s ⋯ menu, to repeat that task.</li>
          <li>Ask Palvo in plain words, for example “every weekday at 9, summarise my inbox”.</li>
        </ul>
      </Empty>
    </Card>
  );
}
