// The picture of the watched tab, and all that lies over it.
import { type RefObject, useRef, useState } from "react";
import type { BrowserState, PageSpot, PickerAnswer, Tab } from "@/api/task/browser";
import { PageMenu } from "../Menus";
import { useBrowser, useBrowserEvents } from "../useBrowser";
import { titleOf } from "../wording";
import { Cover } from "./Cover";
import { fromPage, type Point } from "./geometry";
import { PagePicker } from "./Pickers";
import { FileChooser, PageDialog } from "./Prompts";
import { TypingArea } from "./TypingArea";
import { usePicture } from "./usePicture";
import { usePointer } from "./usePointer";

interface StageProps {
  state?: BrowserState;
  tab?: Tab;
  typingRef: RefObject<HTMLTextAreaElement | null>;
}

export function Stage({ state, tab, typingRef }: StageProps) {
  const { client, send, focusPage } = useBrowser();
  const canvas = useRef<HTMLCanvasElement>(null);
  const { box, page } = usePicture(client, canvas, tab?.id);
  const [menu, setMenu] = useState<{ spot: PageSpot; at: Point }>();
  const answered = useRef("");

  function answerPicker(answer: PickerAnswer) {
    const name = `${tab?.id} ${tab?.picker?.id}`;
    if (!tab?.picker || answered.current === name) return;
    answered.current = name;
    send({ type: "pick", tab: tab.id, picker: tab.picker.id, ...answer });
    focusPage();
  }

  usePointer(canvas, {
    box,
    page,
    send: (mouse) => tab && send({ type: "mouse", tab: tab.id, mouse }),
    onPress() {
      answerPicker({ cancel: true });
      focusPage();
      return !tab?.picker;
    },
  });

  useBrowserEvents(client, (event) => {
    if (!canvas.current || !("tab" in event) || event.tab !== tab?.id) return;
    if (event.type === "cursor") canvas.current.style.cursor = event.cursor || "default";
    if (event.type !== "context" || !page) return;
    const { left, top } = canvas.current.getBoundingClientRect();
    const { x, y } = fromPage(event, box, page);
    setMenu({ spot: event, at: { x: left + x, y: top + y } });
  });

  return (
    <div className="relative min-h-0 flex-1 overflow-hidden bg-well">
      <canvas
        ref={canvas}
        role="img"
        aria-label={`Web page: ${tab ? titleOf(tab) : "New tab"}`}
        onContextMenu={(event) => event.preventDefault()}
        className="absolute inset-0 size-full"
      />
      <TypingArea ref={typingRef} tab={tab} />
      <Cover state={state} tab={tab} pictured={!!page} />
      {tab?.picker && (
        <PagePicker
          key={`${tab.id} ${tab.picker.id}`}
          picker={tab.picker}
          box={box}
          page={page ?? box}
          onAnswer={answerPicker}
        />
      )}
      {tab?.dialog && <PageDialog key={`${tab.id} ${tab.dialog.message}`} tab={tab} dialog={tab.dialog} />}
      {tab?.fileChooser && <FileChooser key={tab.id} tab={tab.id} multiple={tab.fileChooser.multiple} />}
      {menu && tab?.id === menu.spot.tab && <PageMenu tab={tab} {...menu} onClose={() => setMenu(undefined)} />}
    </div>
  );
}
