import { useQuery } from "@tanstack/react-query";
import { ChevronRight, FileText, Folder as FolderIcon, FolderOpen } from "lucide-react";
import { useEffect } from "react";
import { refresh } from "@/api/cache";
import { changedFilesQuery, folderQuery } from "@/api/task/files";
import { Empty, Loaded, RowButton, StatusDot } from "@/kit";
import { fileSize } from "@/lib/format";
import { Note } from "./parts";
import { withAncestors } from "./paths";

interface FolderProps {
  workspace: string;
  dir: string;
  chatId?: string;
  running: boolean;
  written: string[];
  searchFolders: string[];
  onEnter(dir: string): void;
  onOpenFile(path: string): void;
}

function useChanged({ workspace, chatId = "", searchFolders, running, written }: FolderProps) {
  const query = changedFilesQuery(workspace, chatId, searchFolders, running);
  const { data: found = [] } = useQuery({ ...query, enabled: chatId !== "" });
  const changed = withAncestors(workspace, [...found, ...written]);

  // A new mark, or a run's end, may mean a new entry.
  useEffect(() => void refresh("folder", "changedFiles"), [changed.size, running]);
  return changed;
}

export function Folder(props: FolderProps) {
  const { workspace, dir, onEnter, onOpenFile } = props;
  const listing = useQuery(folderQuery(workspace, dir));
  const changed = useChanged(props);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto p-2">
      <Loaded query={listing} loading="Reading the folder…">
        {({ entries, truncated }) => (
          <>
            {entries.length === 0 && <Empty icon={FolderOpen} title="This folder is empty." />}
            {entries.map(({ name, dir: isFolder, size = 0 }) => {
              const path = dir ? `${dir}/${name}` : name;
              const mark = isFolder ? "Holds files changed in this task" : "Changed in this task";
              return (
                <RowButton
                  key={name}
                  icon={isFolder ? FolderIcon : FileText}
                  title={isFolder ? `Open the folder ${name}` : `Show ${path}`}
                  aside={isFolder ? <ChevronRight className="size-3.5" /> : fileSize(size)}
                  onClick={() => (isFolder ? onEnter(path) : onOpenFile(path))}
                >
                  <span className="flex items-center gap-2 text-ink">
                    <span className="truncate">{name}</span>
                    {changed.has(path) && <StatusDot label={mark} />}
                  </span>
                </RowButton>
              );
            })}
            {truncated && <Note>Showing the first entries — this folder holds more.</Note>}
          </>
        )}
      </Loaded>
    </div>
  );
}
