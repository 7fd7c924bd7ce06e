// The task's folder, or one file of it.
import { ArrowLeft, ArrowUp, ChevronRight, FolderX } from "lucide-react";
import { Fragment, Suspense, useState } from "react";
import type { FileRef } from "@/api/task/files";
import { cx, Empty, ErrorBoundary, IconButton, Loading, Panel } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { knownKind } from "@/lib/paths";
import { FileContent } from "./FileContent";
import { Folder } from "./Folder";
import { Thumbnails } from "./Media";
import { PagePreview } from "./PagePreview";
import { Failure, NotShown, OpenInItsApp } from "./parts";
import { folderOf, parentOf, partsOf } from "./paths";
import { usePlace } from "./place";

export interface FilesPanelProps {
  workspace: string;
  chatId?: string;
  running: boolean;
  shown: string[];
  written: string[];
  focus?: { path: string };
  captions: ReadonlyMap<string, string>;
  searchFolders: string[];
  onOpenFile(path: string): void;
  onClose(): void;
}

export default function FilesPanel(props: FilesPanelProps) {
  return <Files key={props.workspace} {...props} />;
}

function Files(props: FilesPanelProps) {
  const { workspace, shown, onClose } = props;
  const { place, setPlace, visit } = usePlace(workspace, shown, props.focus);
  const [controls, setControls] = useState<HTMLElement | null>(null);
  const enter = (dir: string) => setPlace({ dir });
  const path = place.selected;

  if (!path) {
    const { dir } = place;
    const title = dir ? "Up one folder" : "This is the top of the folder";
    const up = (
      <IconButton
        icon={ArrowUp}
        size="small"
        label="Up one folder"
        title={title}
        disabled={!dir}
        onClick={() => enter(parentOf(dir))}
      />
    );
    return (
      <Panel
        label="Files"
        leading={up}
        title={<Crumbs workspace={workspace} dir={dir} onEnter={enter} />}
        onClose={onClose}
      >
        {workspace ? (
          <Folder key={dir} {...props} dir={dir} onEnter={enter} />
        ) : (
          <Empty icon={FolderX} title="this conversation has no folder yet" />
        )}
      </Panel>
    );
  }

  const file: FileRef = { workspace, path, dirs: props.searchFolders };
  const dir = folderOf(workspace, path);
  const isPage = knownKind(path) === "html";
  const backTitle = `Show ${dir || baseName(workspace) || "Folder"} in Files`;
  return (
    <Panel
      label="Files"
      leading={
        <IconButton icon={ArrowLeft} size="small" label="Back to folder" title={backTitle} onClick={() => enter(dir)} />
      }
      title={<Crumbs workspace={workspace} dir={dir} path={path} caption={props.captions.get(path)} onEnter={enter} />}
      actions={isPage ? <div ref={setControls} className="flex" /> : <OpenInItsApp file={file} kind="quiet" />}
      onClose={onClose}
    >
      <ErrorBoundary key={`${visit} ${path}`} fallback={(error) => <NotShown file={file} reason={errorText(error)} />}>
        <Suspense fallback={<Loading />}>
          {!workspace && <Failure>this conversation has no folder yet, so the file cannot be previewed</Failure>}
          {workspace && (isPage ? <PagePreview file={file} controls={controls} /> : <FileContent file={file} />)}
        </Suspense>
      </ErrorBoundary>
      <Thumbnails file={file} shown={shown} onSelect={(selected) => setPlace({ ...place, selected })} />
    </Panel>
  );
}

interface CrumbsProps {
  workspace: string;
  dir: string;
  path?: string;
  caption?: string;
  onEnter(dir: string): void;
}

function Crumbs({ workspace, dir, path, caption, onEnter }: CrumbsProps) {
  const parts = partsOf(dir);
  const names = [baseName(workspace) || "Folder", ...parts];
  return (
    <nav aria-label="Path" className="flex items-center gap-1">
      {names.map((name, depth) => {
        const current = !path && depth === parts.length;
        return (
          <Fragment key={depth}>
            <button
              type="button"
              title={depth === 0 ? workspace : name}
              aria-current={current ? "location" : undefined}
              onClick={() => onEnter(parts.slice(0, depth).join("/"))}
              className={cx(
                "min-h-6 min-w-6 truncate rounded-sm",
                !current && "shrink-100 font-normal text-faint hover:text-ink",
              )}
            >
              {name}
            </button>
            {!current && <ChevronRight className="size-3.5 text-faint" />}
          </Fragment>
        );
      })}
      {path && (
        <span title={caption ? `${path}\n${caption}` : path} className="truncate">
          {partsOf(path).at(-1)}
        </span>
      )}
    </nav>
  );
}
