import { useInfiniteQuery } from "@tanstack/react-query";
import { ArrowDown, ArrowUp, ChevronRight, Folder, FolderOpen, Pencil, Plus, Search, Trash2 } from "lucide-react";
import { useState } from "react";
import { type ChatGroupItem, chatListQuery } from "@/api/chats";
import { cx, IconButton, MenuItem, MenuQuestion, MenuSeparator, StatusDot } from "@/kit";
import { counted } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { createStore, useStore } from "@/lib/store";
import { expandGroup, foldSection, revealGroup, taskActions } from "./actions";
import { draggable, dragging, useDropZone, zoneLook } from "./drag";
import { openFinder } from "./Finder";
import { useKnownTasks, useOverview, useWaits } from "./lists";
import { DropRow, Hint, NameField, ShowMore, SidebarSection } from "./SidebarSection";
import { FIRST_GROUPS, FIRST_TASKS, firstAndKnown, groupsInView } from "./shown";
import { RowMenu, underRowMenu } from "./TaskMenu";
import { TaskRow } from "./TaskRow";

/** The group whose name is being typed, with the task that it is made for. */
const newGroup = createStore<{ chatId?: string } | undefined>(undefined);

export function beginNewGroup(chatId?: string) {
  foldSection("groups", false);
  newGroup.set({ chatId });
}

export function Groups() {
  const overview = useOverview().data;
  const groups = overview?.groups ?? [];
  const { known } = useKnownTasks();
  const naming = useStore(newGroup);
  const all = useStore(prefs.sidebarAllGroups);
  const groupDragged = useStore(dragging) === "group";
  const end = useDropZone({ group: (id) => taskActions.moveGroup(id) });
  const shown = all ? groups : groupsInView(groups, known);
  const hidden = groups.length - shown.length;

  function create(name: string) {
    newGroup.set(undefined);
    if (name) taskActions.createGroup(name, naming?.chatId);
  }

  const add = <IconButton icon={Plus} size="small" label="New group" onClick={() => beginNewGroup()} />;
  return (
    <SidebarSection name="groups" label="Groups" count={groups.length} action={add}>
      {naming && <NameField label="New group name" onDone={create} />}
      <ul>
        {shown.map((group) => (
          <Group key={group.id} group={group} groups={groups} />
        ))}
      </ul>
      {groupDragged && <DropRow {...end}>Move to the end</DropRow>}
      {(hidden > 0 || (all && groups.length > FIRST_GROUPS)) && (
        <ShowMore onClick={() => prefs.sidebarAllGroups.set(!all)}>
          {all ? "Show fewer groups" : counted(hidden, "more group")}
        </ShowMore>
      )}
      {overview && groups.length === 0 && !naming && <Hint>Group related tasks to keep them together.</Hint>}
    </SidebarSection>
  );
}

interface GroupProps {
  group: ChatGroupItem;
  groups: ChatGroupItem[];
}

const searchIn = ({ id, name }: ChatGroupItem) => openFinder({ kind: "group", id, name });

function Group({ group, groups }: GroupProps) {
  const { id, name, count = 0 } = group;
  const [renaming, setRenaming] = useState(false);
  const expanded = useStore(prefs.sidebarOpenGroups, (open) => !!open[id]);
  const list = useInfiniteQuery({
    ...chatListQuery({ section: "group", group: id, limit: FIRST_TASKS }),
    enabled: expanded,
  });
  const { known, activeId } = useKnownTasks();
  const own = known.filter(({ groupId }) => groupId === id);
  const waits = useWaits();
  const tasks = expanded ? firstAndKnown(list.data ?? [], own) : own.filter((task) => task.id === activeId);
  const Icon = expanded ? FolderOpen : Folder;

  const zone = useDropZone({
    task(taskId) {
      revealGroup(id);
      taskActions.move(taskId, id);
    },
    group: (otherId) => otherId !== id && taskActions.moveGroup(otherId, id),
  });

  function rename(newName: string) {
    setRenaming(false);
    if (newName && newName !== name) taskActions.renameGroup(id, newName);
  }

  return (
    <li {...zone} className={zoneLook}>
      {renaming ? (
        <NameField label="Group name" name={name} onDone={rename} />
      ) : (
        <div {...draggable("group", id, name)} className="group relative">
          <button
            type="button"
            aria-expanded={expanded}
            onClick={() => expandGroup(id, !expanded)}
            className="row group-hover:bg-hover"
          >
            <Icon />
            <span title={name} className="min-w-0 flex-1 truncate">
              {name}
            </span>
            {own.some(waits) ? (
              <StatusDot tone="attention" label="A task in this group needs you" />
            ) : (
              own.some(({ running }) => running) && <StatusDot pulsing label="A task in this group is working" />
            )}
            <span className={underRowMenu}>
              {count}
              <ChevronRight className={cx("-mr-0.5 size-3.5 transition", expanded && "rotate-90")} />
            </span>
          </button>
          <RowMenu label={`Options for group ${name}`}>
            <GroupItems group={group} groups={groups} onRename={() => setRenaming(true)} />
          </RowMenu>
        </div>
      )}
      <div className="ml-4.5 border-l pl-1.5">
        <ul>
          {tasks.map((task) => (
            <TaskRow key={task.id} task={task} showsPin />
          ))}
        </ul>
        {expanded && count === 0 && <Hint>Empty. Drag tasks here.</Hint>}
        {expanded && !list.isPending && count > tasks.length && (
          <ShowMore onClick={() => searchIn(group)}>Show all {count}</ShowMore>
        )}
      </div>
    </li>
  );
}

function GroupItems({ group, groups, onRename }: GroupProps & { onRename(): void }) {
  const [deleting, setDeleting] = useState(false);
  const at = groups.indexOf(group);
  const moveBefore = (index: number) => taskActions.moveGroup(group.id, groups[index]?.id);

  if (deleting) {
    return (
      <MenuQuestion confirm="Delete group" onConfirm={() => taskActions.deleteGroup(group.id)}>
        Delete the group “{group.name}”?{" "}
        {group.count === 1 ? "Its task goes back to Recents." : "Its tasks go back to Recents."}
      </MenuQuestion>
    );
  }
  return (
    <>
      <MenuItem icon={Search} onClick={() => searchIn(group)}>
        Search in group
      </MenuItem>
      <MenuItem icon={Pencil} onClick={onRename}>
        Rename
      </MenuItem>
      {at > 0 && (
        <MenuItem icon={ArrowUp} onClick={() => moveBefore(at - 1)}>
          Move up
        </MenuItem>
      )}
      {at < groups.length - 1 && (
        <MenuItem icon={ArrowDown} onClick={() => moveBefore(at + 2)}>
          Move down
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={Trash2} tone="danger" stays onClick={() => setDeleting(true)}>
        Delete group
      </MenuItem>
    </>
  );
}
