import { Check, CircleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { createStore, useStore } from "@/lib/store";
import { IconButton } from "./Button";

const MOST_NOTICES = 3;
const kinds = {
  error: { forMs: 8000, icon: <CircleAlert className="text-danger" /> },
  info: { forMs: 4000, icon: <Check className="text-accent" /> },
};

interface Notice {
  text: string;
  kind: keyof typeof kinds;
  forMs: number;
}

const notices = createStore<Notice[]>([]);
const dismiss = (notice: Notice) => notices.update((all) => all.filter((other) => other !== notice));

/** A few words at the bottom of the window, for a moment. The same words again begin that moment anew. */
export function notify(text: string, kind: Notice["kind"] = "error", forMs = kinds[kind].forMs) {
  notices.update((all) => [...all.filter((other) => other.text !== text), { text, kind, forMs }].slice(-MOST_NOTICES));
}

/** The frame draws this once. It lies outside the page, which falls silent under a dialog. */
export function Notices() {
  const [hovered, setHovered] = useState<Notice>();
  const shown = useStore(notices);
  // A notice that is dismissed under the pointer never tells that the pointer has left it.
  const paused = !!hovered && shown.includes(hovered);
  return createPortal(
    <div role="status" className="pointer-events-none fixed inset-x-4 top-15 z-60 flex flex-col items-center gap-2">
      {shown.map((notice) => (
        <NoticeBox key={notice.text} notice={notice} paused={paused} onHover={setHovered} />
      ))}
    </div>,
    document.body,
  );
}

function NoticeBox({ notice, paused, onHover }: { notice: Notice; paused: boolean; onHover(notice?: Notice): void }) {
  useEffect(() => {
    if (paused) return;
    const timer = setTimeout(() => dismiss(notice), notice.forMs);
    return () => clearTimeout(timer);
  }, [notice, paused]);

  return (
    <div
      role={notice.kind === "error" ? "alert" : undefined}
      onPointerEnter={() => onHover(notice)}
      onPointerLeave={() => onHover()}
      className="floating pointer-events-auto flex max-w-110 items-center gap-2 p-1.5 pl-3"
    >
      {kinds[notice.kind].icon}
      <span className="min-w-0 wrap-anywhere">{notice.text}</span>
      <IconButton icon={X} size="small" label="Dismiss" onClick={() => dismiss(notice)} />
    </div>
  );
}
