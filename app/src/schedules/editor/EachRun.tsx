// In which task the runs land.
import { useInfiniteQuery } from "@tanstack/react-query";
import { useState } from "react";
import { chatListQuery } from "@/api/chats";
import type { Automation } from "@/api/schedules";
import { Button, Field, Loaded, RadioGroup, RowButton, SearchField } from "@/kit";
import { cut, SECOND_MS } from "@/lib/format";
import { useShortcut } from "@/lib/keys";
import { suggestedName } from "../automation";
import { sinceText } from "../times";
import type { Draft, DraftProps } from "./draft";

type Task = NonNullable<Draft["task"]>;

const TASKS_OFFERED = 20;

function groupText(draft: Draft, group?: string) {
  if (group) return `the group ‘${group}’`;
  const name = suggestedName(draft);
  return `a group ${name ? `‘${name}’` : "named after it"} that Kovo Wenlo makes on the first run`;
}

export function EachRun({ draft, change, stored }: DraftProps & { stored?: Automation }) {
  const options = [
    {
      value: "fresh",
      label: "A new task each run",
      hint: `starts fresh with only the instructions, filed in ${groupText(draft, stored?.groupName)}`,
    },
    {
      value: "own",
      label: "One task for all runs",
      hint: "the first run starts a task; every later run continues it and sees everything said in it so far",
    },
    {
      value: "task",
      label: "Continue a task you choose",
      hint: "every run continues it and sees everything said in it, including what you say between runs",
    },
  ] as const;
  const left = draft.context === "own" && stored?.context !== "fresh" && stored?.chatTitle;
  return (
    <Field
      group
      kind="beside"
      label="Each run"
      hint={left && `The next run starts a new task; “${left}” keeps what earlier runs wrote.`}
    >
      <RadioGroup
        label="Each run"
        options={options}
        value={draft.context}
        onChange={(context) => change({ context })}
        className="pt-1"
      />
      {draft.context === "task" && <TaskPicker task={draft.task} onChange={(task) => change({ task })} />}
    </Field>
  );
}

function TaskPicker({ task, onChange }: { task?: Task; onChange(task: Task): void }) {
  const [changing, setChanging] = useState(false);

  function choose(chosen: Task) {
    setChanging(false);
    onChange(chosen);
  }

  if (task && !changing) {
    return (
      <div className="mt-2 ml-6.5 flex items-center gap-2">
        <span title={task.title} className="truncate">
          {task.title}
        </span>
        <Button size="small" onClick={() => setChanging(true)}>
          Change…
        </Button>
      </div>
    );
  }
  return (
    <div className="mt-2 ml-6.5 grid grid-cols-1 gap-1">
      <TaskSearch onChoose={choose} />
      {task && (
        <Button kind="quiet" size="small" onClick={() => setChanging(false)} className="justify-self-start">
          Keep “{[...task.title].length > 40 ? cut(task.title, 39) : task.title}”
        </Button>
      )}
    </div>
  );
}

function TaskSearch({ onChoose }: { onChoose(task: Task): void }) {
  const [search, setSearch] = useState("");
  const tasks = useInfiniteQuery({
    ...chatListQuery({ section: "all", search, limit: TASKS_OFFERED }),
    staleTime: 10 * SECOND_MS,
  });
  useShortcut("Escape", () => setSearch(""), search !== "");
  const none = search.trim() ? `No tasks match “${search.trim()}”.` : "You have no tasks yet.";
  return (
    <>
      <SearchField label="Search your tasks" value={search} onChange={setSearch} />
      <div className="flex max-h-48 flex-col overflow-y-auto">
        <Loaded
          query={tasks}
          loading="Loading…"
          failure="Could not load your tasks."
          empty={<p className="p-2.5 text-faint wrap-anywhere">{none}</p>}
        >
          {(found) =>
            found.map(({ id, title, updatedAt }) => (
              <RowButton
                key={id}
                title={title}
                aside={sinceText(new Date(updatedAt), new Date())}
                onClick={() => onChoose({ id, title: title || "Untitled task" })}
              >
                {title || "Untitled task"}
              </RowButton>
            ))
          }
        </Loaded>
      </div>
    </>
  );
}
