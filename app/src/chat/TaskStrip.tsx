// A task's share of the title strip.
import { Folder, SquarePen, TriangleAlert } from "lucide-react";
import { Suspense } from "react";
import type { Shell } from "@/api/task/runs";
import { type ServerSummary, useServerSummary } from "@/connections";
import { Button, IconButton, notify, Strip, TextInput } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { webview } from "@/lib/native";
import { prefs } from "@/lib/prefs";
import { ScheduleChip } from "@/schedules";
import { useOpenTask } from "@/tasks";
import { Rail } from "./panels/Rail";
import { useRunning, useTask, useTaskState } from "./run/useTask";

export function TaskStrip({ shells }: { shells: Shell[] }) {
  const running = useRunning();
  const empty = useTaskState((state) => state.entries.length === 0);
  const chatId = useTaskState((state) => state.chatId);
  const servers = useServerSummary(useTaskState((state) => state.filesRoot ?? state.folder));
  const openTask = useOpenTask();
  return (
    <Strip>
      <FolderChooser />
      <Suspense>{chatId && <ScheduleChip chatId={chatId} />}</Suspense>
      <BrokenConnections {...servers} />
      <Rail {...{ shells, servers }} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press on the greyed button leaves the focus in the field */}
      <span onMouseDown={(event) => event.preventDefault()}>
        <Button
          size="small"
          icon={SquarePen}
          title={running ? "Start another task; this one keeps running" : "Start a new task"}
          disabled={empty && !running}
          onClick={() => openTask()}
          className="disabled:pointer-events-none"
        >
          <span className="@max-md:sr-only">New task</span>
        </Button>
      </span>
    </Strip>
  );
}

function FolderChooser() {
  const task = useTask();
  const folder = useTaskState((state) => state.folder);
  const running = useRunning();
  const select = webview.selectWorkingDirectory;

  function choose(path: string | null) {
    if (path === null) return;
    task.set({ folder: path, filesRoot: undefined });
    prefs.agentWorkspace.set(path);
  }

  if (!select) {
    return (
      <TextInput
        mono
        aria-label="Workspace folder"
        placeholder="/path/to/your/project"
        title={folder}
        value={folder}
        disabled={running}
        onChange={(event) => choose(event.target.value)}
        className="mr-2 max-w-64 min-w-12 shrink-100 truncate"
      />
    );
  }
  return (
    <Button
      kind="quiet"
      size="small"
      icon={Folder}
      title={folder || "Choose the folder Palvo works in"}
      disabled={running}
      onClick={() => select().then(choose, (error) => notify(errorText(error)))}
      className="max-w-64 min-w-8 shrink-100 disabled:opacity-100"
    >
      <span className="truncate">{baseName(folder) || "Desktop (default)"}</span>
    </Button>
  );
}

function BrokenConnections({ broken }: ServerSummary) {
  const task = useTask();
  if (broken.length === 0) return null;
  return (
    <IconButton
      icon={TriangleAlert}
      size="small"
      label={broken.map(({ name, error }) => `${name}: ${error || "not responding"}`).join("\n")}
      onClick={() => task.set({ panel: "connections" })}
      className="*:text-attention"
    />
  );
}
