// The place of the open work panel: beside the chat where there is room, else over the transcript.
import { type KeyboardEvent, type PointerEvent, Suspense, useLayoutEffect, useRef, useState } from "react";
import { refresh } from "@/api/cache";
import type { Shell } from "@/api/task/runs";
import { ErrorBoundary, Loading } from "@/kit";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { closePanel } from "../run/state";
import { useTask, useTaskFields, useTaskState } from "../run/useTask";
import { PANELS } from "./panels";
import { searchFoldersOf } from "./searchFolders";
import { isUsingScreen } from "./surfaces";
import { useOpenFile } from "./useOpenFile";

const NARROWEST_PANEL_PX = 420;
const NARROWEST_CHAT_PX = 360;
const NARROWEST_WINDOW_PX = 900;
const ASSUMED_VIEW_PX = 1200;
const STEP_PX = 24;
const LARGE_STEP_PX = 80;

/** Put `ref` on the view that chat and panel share. */
export function useDocking() {
  const ref = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(ASSUMED_VIEW_PX);

  useLayoutEffect(() => {
    const view = ref.current;
    if (!view) return;
    const sizes = new ResizeObserver(() => view.clientWidth > 0 && setWidth(view.clientWidth));
    sizes.observe(view);
    return () => sizes.disconnect();
  }, []);

  const docked = width >= NARROWEST_PANEL_PX + NARROWEST_CHAT_PX && innerWidth >= NARROWEST_WINDOW_PX;
  return { ref, width, docked };
}

export function WorkPanel({ docking, shells }: { docking: ReturnType<typeof useDocking>; shells: Shell[] }) {
  const open = useTaskState(({ panel }) => panel);
  const stored = useStore(prefs.stageWidth);
  const [dragged, setDragged] = useState<number>();
  if (!open) return null;

  const widest = Math.max(NARROWEST_PANEL_PX, docking.width - NARROWEST_CHAT_PX);
  const clamped = (width: number) => Math.round(Math.max(NARROWEST_PANEL_PX, Math.min(width, widest)));
  const width = clamped(dragged ?? stored ?? docking.width / 2);

  function onKeyDown(event: KeyboardEvent) {
    const step = event.shiftKey ? LARGE_STEP_PX : STEP_PX;
    if (event.key === "ArrowLeft") prefs.stageWidth.set(clamped(width + step));
    else if (event.key === "ArrowRight") prefs.stageWidth.set(clamped(width - step));
    else if (event.key === "Home") prefs.stageWidth.remove();
    else return;
    event.preventDefault();
  }

  // Captured, the pointer keeps its cursor and can't be taken by a frame in the panel. Its moves come once a frame.
  function onPointerDown(event: PointerEvent) {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function onPointerMove({ currentTarget, pointerId, clientX }: PointerEvent) {
    const right = docking.ref.current?.getBoundingClientRect().right;
    if (right && currentTarget.hasPointerCapture(pointerId)) setDragged(right - clientX);
  }

  function onLostPointerCapture() {
    if (dragged !== undefined) prefs.stageWidth.set(width);
    setDragged(undefined);
  }

  return (
    <div
      style={docking.docked ? { width } : undefined}
      className={
        docking.docked
          ? "relative col-2 row-span-full flex min-h-0 border-l"
          : "z-10 col-1 row-1 mb-3 flex min-h-0 min-w-0 animate-arrive border-b bg-sheet"
      }
    >
      {docking.docked && (
        <div
          role="separator"
          aria-orientation="vertical"
          aria-label="Resize the conversation and the work panel"
          aria-valuenow={width}
          aria-valuemin={NARROWEST_PANEL_PX}
          aria-valuemax={widest}
          title="Drag to resize — double-click to reset"
          tabIndex={0}
          {...{ onKeyDown, onPointerDown, onPointerMove, onLostPointerCapture }}
          onDoubleClick={() => prefs.stageWidth.remove()}
          className="absolute inset-y-0 -left-1 z-10 w-2 cursor-col-resize touch-none -outline-offset-2 transition select-none hover:bg-hover"
        />
      )}
      <ErrorBoundary key={open}>
        <Suspense fallback={<Loading />}>
          <OpenPanel shells={shells} />
        </Suspense>
      </ErrorBoundary>
    </div>
  );
}

function OpenPanel({ shells }: { shells: Shell[] }) {
  const task = useTask();
  const state = useTaskFields(
    "panel",
    "chatId",
    "folder",
    "filesRoot",
    "run",
    "files",
    "focus",
    "captions",
    "link",
    "actions",
    "pause",
    "stepChanges",
  );
  const { chatId, focus, captions, link, actions } = state;
  const Panel = state.panel && PANELS[state.panel];
  const onClose = () => task.update(closePanel);
  const onOpenFile = useOpenFile();

  function onUseSkill(name: string) {
    onClose();
    task.propose(`/${name} `);
    refresh("skills");
  }

  return (
    Panel && (
      <Panel
        {...{ chatId, focus, captions, link, actions, shells, onClose, onOpenFile, onUseSkill }}
        searchFolders={searchFoldersOf(state.entries)}
        {...state.files}
        session={chatId ?? task.draftKey}
        workspace={state.filesRoot ?? state.folder}
        running={state.run !== undefined}
        onLinkOpened={() => task.set({ link: undefined })}
        usingScreen={isUsingScreen(state)}
        heldBy={state.pause?.heldBy ?? ""}
      />
    )
  );
}
