// The person's tasks in the sidebar: Pinned, Groups, Recents.
import { useInfiniteQuery } from "@tanstack/react-query";
import { Plus } from "lucide-react";
import { useEffect, useRef } from "react";
import { chatListQuery } from "@/api/chats";
import { Banner, IconButton } from "@/kit";
import { useStore } from "@/lib/store";
import { foldSection, revealGroup, taskActions, taskProblem, useOpenTask } from "./actions";
import { dragging, useDropZone } from "./drag";
import { openFinder } from "./Finder";
import { beginNewGroup, Groups } from "./Groups";
import { MoreTasks, useKnownTasks, useOverview } from "./lists";
import { DropRow, Hint, ShowMore, SidebarSection, useFolded } from "./SidebarSection";
import { FIRST_TASKS, firstAndKnown } from "./shown";
import { Offers, type TaskOffers } from "./TaskMenu";
import { TaskRow } from "./TaskRow";

export function TaskLists({ onSchedule }: Pick<TaskOffers, "onSchedule">) {
  const problem = useStore(taskProblem);
  useRevealActiveTask();
  return (
    <Offers value={{ onSchedule, onNewGroup: (task) => beginNewGroup(task.id) }}>
      {problem && <Banner className="mx-2 mb-2">{problem}</Banner>}
      <div data-scrolls data-tour-target="recents" className="min-h-0 flex-1 space-y-3.5 overflow-y-auto px-2 pb-2">
        <Pinned />
        <Groups />
        <Recents />
      </div>
    </Offers>
  );
}

/** Once for each change of the active task, so that the person can fold and unfold afterwards. */
function useRevealActiveTask() {
  const { activeId, active } = useKnownTasks();
  const revealed = useRef(activeId);

  useEffect(() => {
    if (revealed.current === activeId || (activeId && !active)) return;
    revealed.current = activeId;
    if (active?.pinned) {
      foldSection("pinned", false);
    } else if (active?.groupId) {
      revealGroup(active.groupId);
    } else {
      foldSection("pinned", true);
      foldSection("groups", true);
    }
  }, [activeId, active]);
}

function Pinned() {
  const { pinned: count = 0, groups = [] } = useOverview().data ?? {};
  const folded = useFolded("pinned");
  const list = useInfiniteQuery({
    ...chatListQuery({ section: "pinned", limit: FIRST_TASKS }),
    enabled: !folded && count > 0,
  });
  const { known } = useKnownTasks();
  const tasks = firstAndKnown(
    list.data ?? [],
    known.filter(({ pinned }) => pinned),
  );
  const taskDragged = useStore(dragging) === "task";
  const zone = useDropZone({ task: taskActions.pinFirst });

  if (count === 0) return taskDragged && <DropRow {...zone}>Drop here to pin</DropRow>;
  return (
    <SidebarSection {...zone} name="pinned" label="Pinned" count={count}>
      <ul>
        {tasks.map((task) => (
          <TaskRow
            key={task.id}
            task={task}
            groupName={groups.find(({ id }) => id === task.groupId)?.name}
            onDropTask={(id) => taskActions.pinAt(id, task.id)}
          />
        ))}
      </ul>
      {!list.isPending && count > tasks.length && (
        <ShowMore onClick={() => openFinder({ kind: "pinned" })}>Show all {count}</ShowMore>
      )}
    </SidebarSection>
  );
}

function Recents() {
  const overview = useOverview();
  const list = useInfiniteQuery({ ...chatListQuery({ section: "recents" }), enabled: !useFolded("recents") });
  const open = useOpenTask();
  const zone = useDropZone({ task: taskActions.release });
  const failed = overview.isError || list.isError;

  const add = <IconButton icon={Plus} size="small" label="New task" onClick={() => open()} />;
  return (
    <SidebarSection {...zone} name="recents" label="Recents" count={overview.data?.recents} action={add}>
      <ul>
        {list.data?.map((task) => (
          <TaskRow key={task.id} task={task} />
        ))}
      </ul>
      <MoreTasks list={list} />
      {failed && <Hint>History is unavailable right now.</Hint>}
      {!failed && list.data?.length === 0 && (
        <Hint>{overview.data?.total ? "Every task is pinned or grouped." : "Tasks you give Palvo appear here."}</Hint>
      )}
    </SidebarSection>
  );
}
