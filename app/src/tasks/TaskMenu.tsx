import { useQuery } from "@tanstack/react-query";
import {
  CalendarClock,
  Ellipsis,
  Folder,
  FolderInput,
  FolderMinus,
  FolderPlus,
  Pin,
  PinOff,
  Trash2,
} from "lucide-react";
import { createContext, type ReactNode, use, useState } from "react";
import type { ChatListItem } from "@/api/chats";
import { schedulesQuery } from "@/api/schedules";
import { IconButton, Menu, MenuItem, MenuNote, MenuQuestion, MenuSeparator } from "@/kit";
import { taskActions } from "./actions";
import { useOverview } from "./lists";
import { deleteQuestion } from "./shown";

/** The entries of a task's menu that only some places offer. */
export interface TaskOffers {
  onSchedule?(task: ChatListItem): void;
  onNewGroup?(task: ChatListItem): void;
}

export const Offers = createContext<TaskOffers>({});

/** Lies over the right end of a row (class "group"), and shows while that is hovered or has the focus. */
export function RowMenu({ label, children }: { label: string; children: ReactNode }) {
  const look =
    "absolute top-0.5 right-0.5 opacity-0 -outline-offset-2 group-hover:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100";
  return (
    <Menu
      label={label}
      button={(props) => (
        <IconButton {...props} data-options icon={Ellipsis} size="small" label={label} className={look} />
      )}
    >
      {children}
    </Menu>
  );
}

/** For what gives way to the RowMenu. */
export const underRowMenu =
  "flex min-w-5 shrink-0 items-center justify-end gap-1.5 text-xs font-normal text-faint tabular-nums group-hover:opacity-0 group-has-[[data-options]:is(:focus-visible,[aria-expanded=true])]:opacity-0";

export function TaskMenu({ task }: { task: ChatListItem }) {
  return (
    <RowMenu label={`Options for ${task.title}`}>
      <TaskItems task={task} />
    </RowMenu>
  );
}

function TaskItems({ task }: { task: ChatListItem }) {
  const [view, setView] = useState<"items" | "groups" | "delete">("items");
  const { onSchedule } = use(Offers);
  const schedules = useQuery(schedulesQuery).data?.schedules;

  if (view === "groups") return <GroupChoice task={task} />;
  if (view === "delete") {
    return (
      <MenuQuestion confirm="Delete" onConfirm={() => taskActions.remove(task.id)}>
        {deleteQuestion(
          task.title,
          schedules?.filter(({ chatId, done }) => chatId === task.id && !done),
        )}
      </MenuQuestion>
    );
  }
  return (
    <>
      <MenuItem icon={task.pinned ? PinOff : Pin} onClick={() => taskActions.pin(task.id, !task.pinned)}>
        {task.pinned ? "Unpin" : "Pin to top"}
      </MenuItem>
      <MenuItem icon={FolderInput} stays onClick={() => setView("groups")}>
        {task.groupId ? "Move to another group" : "Add to group"}
      </MenuItem>
      {task.groupId && (
        <MenuItem icon={FolderMinus} onClick={() => taskActions.move(task.id, "")}>
          Remove from group
        </MenuItem>
      )}
      {onSchedule && (
        <MenuItem icon={CalendarClock} onClick={() => onSchedule(task)}>
          Schedule…
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem icon={Trash2} tone="danger" stays disabled={task.running} onClick={() => setView("delete")}>
        {task.running ? "Delete (stop it first)" : "Delete"}
      </MenuItem>
    </>
  );
}

function GroupChoice({ task }: { task: ChatListItem }) {
  const { onNewGroup } = use(Offers);
  const others = useOverview().data?.groups.filter(({ id }) => id !== task.groupId) ?? [];
  return (
    <>
      <MenuNote>Move to group</MenuNote>
      {others.map(({ id, name }) => (
        <MenuItem key={id} icon={Folder} title={name} onClick={() => taskActions.move(task.id, id)}>
          {name}
        </MenuItem>
      ))}
      {onNewGroup && (
        <MenuItem icon={FolderPlus} onClick={() => onNewGroup(task)}>
          New group…
        </MenuItem>
      )}
      {!onNewGroup && others.length === 0 && <MenuItem disabled>No other group</MenuItem>}
    </>
  );
}
