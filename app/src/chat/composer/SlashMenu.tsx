import { useQuery } from "@tanstack/react-query";
import { type KeyboardEvent, useState } from "react";
import { slashCommandsQuery, slashSkillsQuery } from "@/api/task/runs";
import { Badge, useListKeys } from "@/kit";
import { useSettled } from "@/lib/useDelay";
import { useRunning, useTask, useTaskState } from "../run/useTask";
import { begunWith, KIND_LABELS, matching, named, type SlashEntry, slashEntries, typedName } from "./slash";

const FOLDER_TYPED_MS = 300;

function useEntries(): SlashEntry[] {
  const folder = useSettled(
    useTaskState((state) => state.folder),
    FOLDER_TYPED_MS,
  );
  const { data: commands = [] } = useQuery(slashCommandsQuery(folder));
  const { data: skills = [] } = useQuery(slashSkillsQuery(folder));
  const canCompact = useTaskState(({ entries }) => {
    const first = entries.find(({ kind }) => kind === "user");
    return first !== entries.findLast(({ kind }) => kind === "user");
  });
  return slashEntries(commands, skills, canCompact);
}

export function useSlashMenu(text: string, start: (prompt: string) => void) {
  const task = useTask();
  const entries = useEntries();
  const running = useRunning();
  const [closedFor, setClosedFor] = useState<string>();
  const [lastText, setLastText] = useState(text);
  const query = running || text === closedFor ? undefined : typedName(text);
  const items = query === undefined ? [] : matching(entries, query);
  const keys = useListKeys({ count: items.length, onPick: (index) => pick(items[index]) });

  if (text !== lastText) {
    setLastText(text);
    setClosedFor(undefined);
    keys.setIndex(0);
  }

  const complete = (entry: SlashEntry) => task.replaceTyped(`/${entry.name} `);

  function pick(entry: SlashEntry | undefined, byEnter = false) {
    if (!entry) return;
    if (entry.kind === "action" || (byEnter && entry === named(entries, query))) start(`/${entry.name}`);
    else complete(entry);
  }

  function takesKey(event: KeyboardEvent): boolean {
    if (query === undefined) return false;
    const entry = items[keys.index];
    if (event.key === "Escape") setClosedFor(text);
    else if (!entry || event.shiftKey) return false;
    else if (event.key === "ArrowDown") keys.setIndex((keys.index + 1) % items.length);
    else if (event.key === "ArrowUp") keys.setIndex((keys.index + items.length - 1) % items.length);
    else if (event.key === "Tab") complete(entry);
    else if (event.key === "Enter") pick(entry, true);
    else return false;
    event.preventDefault();
    return true;
  }

  /** What sending that text starts; nothing for a name that names nothing, unless the menu was closed for it. */
  function promptFor(sent: string): string | undefined {
    const entry = named(entries, typedName(sent));
    if (entry) return `/${entry.name}`;
    return query === undefined ? sent : undefined;
  }

  const field = items.length > 0 && {
    "aria-autocomplete": "list" as const,
    "aria-controls": keys.list.id,
    "aria-activedescendant": keys.field["aria-activedescendant"],
  };
  return { entries, query, items, keys, field, takesKey, promptFor };
}

export function SlashMenu({ menu: { query, items, keys } }: { menu: ReturnType<typeof useSlashMenu> }) {
  if (query === undefined) return null;
  return (
    <div className="floating absolute inset-x-0 bottom-full z-20 mb-2">
      {items.length > 0 ? (
        <div
          {...keys.list}
          role="listbox"
          aria-label="Commands and skills"
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
          className="max-h-66 overflow-y-auto p-1"
        >
          {items.map(({ name, description, kind }, index) => (
            // biome-ignore lint/a11y/useFocusableInteractive: the message field holds the focus
            <div
              key={name}
              {...keys.row(index)}
              role="option"
              aria-selected={index === keys.index}
              title={description}
              className="row"
            >
              <span className="max-w-2/3 shrink-0 truncate font-mono text-xs text-ink">/{name}</span>
              <span className="min-w-0 flex-1 truncate text-xs text-faint">{description}</span>
              <Badge kind="fact">{KIND_LABELS[kind]}</Badge>
            </div>
          ))}
        </div>
      ) : (
        <div role="status" className="px-3.5 py-3 wrap-anywhere">
          <p>{query ? `Nothing called “/${query}” here.` : "No commands or skills are available in this folder."}</p>
          <p className="text-xs text-faint">Press Esc to send it as a message.</p>
        </div>
      )}
      <p className="flex flex-wrap gap-x-4 border-t px-3.5 py-1.5 text-2xs text-faint">
        <span>↑ ↓ move</span>
        <span>Enter choose</span>
        <span>Tab complete</span>
        <span>Esc close</span>
      </p>
    </div>
  );
}

export function CommandHint({ entries, text }: { entries: SlashEntry[]; text: string }) {
  const entry = begunWith(entries, text);
  if (!entry) return null;
  const description = entry.description.replace(/[.\s]+$/, "");
  return (
    <p className="flex items-center gap-1.5 px-1 text-xs whitespace-nowrap text-faint">
      <Badge>{KIND_LABELS[entry.kind]}</Badge>
      <span className="font-mono text-ink">/{entry.name}</span>
      {description && (
        <span title={description} className="shrink-100 truncate">
          · {description}
        </span>
      )}
      <span className="truncate">· Add what you want it to do, or just press Enter.</span>
    </p>
  );
}
