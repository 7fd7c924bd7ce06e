// The dialog that searches all tasks.
import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import { CircleAlert, ListTodo, SearchX, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { type ChatFilter, type ChatOverviewResponse, chatListQuery } from "@/api/chats";
import { Banner, Button, Empty, Kbd, Modal, type Option, SearchField, Toggles, useListKeys } from "@/kit";
import { counted } from "@/lib/format";
import { createStore, useStore } from "@/lib/store";
import { useSettled } from "@/lib/useDelay";
import { taskProblem, useOpenTask } from "./actions";
import { MoreTasks, useOverview } from "./lists";
import { Offers, TaskMenu, type TaskOffers } from "./TaskMenu";
import { TaskFace } from "./TaskRow";

type Scope = { kind: "pinned" } | { kind: "group"; id: string; name: string };

const TYPING_PAUSE_MS = 150;

const filters: Option<ChatFilter>[] = [
  { value: "all", label: "All" },
  { value: "working", label: "Working" },
  { value: "pinned", label: "Pinned" },
  { value: "scheduled", label: "Scheduled" },
  { value: "grouped", label: "In a group" },
];

const finder = createStore<{ scope?: Scope } | undefined>(undefined);

export const openFinder = (scope?: Scope) => finder.set({ scope });
const closeFinder = () => finder.set(undefined);

export function TaskFinder({ onSchedule }: Pick<TaskOffers, "onSchedule">) {
  const open = useStore(finder);
  if (!open) return null;
  const offers: TaskOffers = {
    onSchedule:
      onSchedule &&
      ((task) => {
        closeFinder();
        onSchedule(task);
      }),
  };
  return (
    <Offers value={offers}>
      <Finder scope={open.scope} />
    </Offers>
  );
}

function countIn(scope: Scope | undefined, overview: ChatOverviewResponse) {
  if (!scope) return overview.total;
  return scope.kind === "pinned" ? overview.pinned : (overview.groups.find(({ id }) => id === scope.id)?.count ?? 0);
}

function Finder({ scope }: { scope?: Scope }) {
  const [text, setText] = useState("");
  const [filter, setFilter] = useState<ChatFilter>("all");
  const field = useRef<HTMLInputElement>(null);
  const search = useSettled(text, TYPING_PAUSE_MS);
  const group = scope?.kind === "group" ? scope : undefined;
  const scopeName = scope && (group?.name ?? "Pinned");
  const narrowed = search.trim() !== "" || filter !== "all";

  const overview = useOverview().data;
  const list = useInfiniteQuery({
    ...chatListQuery({ section: scope?.kind ?? "all", group: group?.id, search, filter }),
    placeholderData: keepPreviousData,
  });
  const tasks = list.data ?? [];
  const problem = useStore(taskProblem);
  const openTask = useOpenTask();
  // The list comes a moment after the words: until then, Enter would open a task that does not fit them.
  const isLate = search !== text || list.isPlaceholderData;
  const [entered, setEntered] = useState(false);

  function pick(index: number) {
    closeFinder();
    openTask(tasks[index]?.id);
  }
  const keys = useListKeys({
    count: isLate ? 1 : tasks.length,
    onPick: (index) => (isLate ? setEntered(true) : pick(index)),
  });
  const pickFirst = useEffectEvent(() => {
    setEntered(false);
    if (tasks.length > 0) pick(0);
  });
  useEffect(() => {
    if (entered && !isLate) pickFirst();
  }, [entered, isLate]);

  const fromTop =
    <Value,>(set: (value: Value) => void) =>
    (value: Value) => {
      set(value);
      setEntered(false);
      keys.setIndex(0);
    };

  function dropScope() {
    openFinder();
    keys.setIndex(0);
    field.current?.focus();
  }

  return (
    <Modal high size="wide" label={scope ? `Tasks in ${scopeName}` : "Search tasks"} onClose={closeFinder}>
      <div className="flex shrink-0 items-center gap-3 border-b py-1.5 pr-4.5 pl-2">
        <SearchField
          {...keys.field}
          ref={field}
          data-autofocus
          aria-haspopup="grid"
          kind="bare"
          label={scope ? `Search in ${scopeName}` : "Search tasks"}
          value={text}
          onChange={fromTop(setText)}
          className="flex-1 text-base"
        />
        {scope && (
          <Button size="small" aria-label={`Search all tasks, not only ${scopeName}`} onClick={dropScope}>
            <span className="max-w-40 truncate">{scopeName}</span>
            <X className="size-3.5 text-faint" />
          </Button>
        )}
        <Kbd keys="Escape" />
      </div>
      <div className="flex shrink-0 items-center justify-between gap-3 py-2.5 pr-4.5 pl-3">
        <Toggles label="Filters" options={filters} pressed={[filter]} onPress={fromTop<ChatFilter>(setFilter)} />
        {overview && !narrowed && (
          <span className="text-xs text-faint tabular-nums">{counted(countIn(scope, overview), "task")}</span>
        )}
      </div>
      {problem && <Banner className="mx-3 mb-2">{problem}</Banner>}
      <div data-scrolls className="min-h-0 overflow-y-auto px-2 pb-2">
        <div id={keys.list.id} role="grid" aria-label="Tasks" hidden={tasks.length === 0}>
          {tasks.map((task, index) => {
            const { onClick: _, ...row } = keys.row(index);
            const groupName = group ? undefined : overview?.groups.find(({ id }) => id === task.groupId)?.name;
            return (
              <div
                key={task.id}
                {...row}
                role="row"
                tabIndex={-1}
                aria-selected={index === keys.index}
                className="group relative rounded-md outline-none data-focus:bg-hover"
              >
                <div
                  {...{ role: "gridcell", onClick: () => pick(index) }}
                  className="row cursor-default text-ink hover:bg-transparent"
                >
                  <TaskFace task={task} groupName={groupName} showsPin={!task.running} />
                </div>
                <div {...{ role: "gridcell" }}>
                  <TaskMenu task={task} />
                </div>
              </div>
            );
          })}
        </div>
        <MoreTasks list={list} />
        {list.isError && <Empty icon={CircleAlert} title="Search is unavailable right now." />}
        {list.isSuccess && tasks.length === 0 && <NoTasks narrowed={narrowed} scopeName={scopeName} />}
      </div>
    </Modal>
  );
}

function NoTasks({ narrowed, scopeName }: { narrowed: boolean; scopeName?: string }) {
  if (narrowed) return <Empty icon={SearchX} title="No task matches." />;
  return (
    <Empty icon={ListTodo} title={scopeName ? `Nothing in ${scopeName} yet.` : "Tasks you give Palvo appear here."} />
  );
}
