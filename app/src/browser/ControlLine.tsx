// The lines above the page: who has the tab, and who wants to know where this computer is.
import { MapPin } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import type { Tab } from "@/api/task/browser";
import { Button, cx, PanelLine, YourTurn } from "@/kit";
import { useBrowser } from "./useBrowser";
import { hostOf } from "./wording";

export function ControlLine({ tab: { id, control } }: { tab: Tab }) {
  const { send, focusPage } = useBrowser();
  const handBack = () => send({ type: "handBack", tab: id });

  function take() {
    send({ type: "take", tab: id });
    focusPage();
  }

  if (control.holder === "user" && (control.title || control.reason)) {
    return (
      <div className="shrink-0 border-b p-2.5">
        <YourTurn
          title="Your turn"
          aside={
            <Button kind="primary" size="small" onClick={handBack}>
              Done — hand back
            </Button>
          }
          className="gap-1"
        >
          <p className="wrap-anywhere">{control.title || "The task needs you here"}</p>
          {control.reason && <Reason key={control.reason} text={control.reason} />}
        </YourTurn>
      </div>
    );
  }
  if (control.holder === "user") {
    return (
      <PanelLine
        tone="attention"
        action={
          <Button size="small" onClick={handBack}>
            Hand back
          </Button>
        }
      >
        You have control — the task waits until you hand back.
      </PanelLine>
    );
  }
  if (!control.agentUsing) return null;
  return (
    <PanelLine
      tone="accent"
      action={
        <Button size="small" onClick={take}>
          Take control
        </Button>
      }
    >
      A task is working in this tab — click or type in it to take over.
    </PanelLine>
  );
}

function Reason({ text }: { text: string }) {
  const ref = useRef<HTMLParagraphElement>(null);
  const [whole, setWhole] = useState(false);
  const [overflows, setOverflows] = useState(false);

  useLayoutEffect(() => {
    const reason = ref.current;
    if (!reason || whole) return;
    const sizes = new ResizeObserver(() => setOverflows(reason.scrollHeight > reason.clientHeight + 1));
    sizes.observe(reason);
    return () => sizes.disconnect();
  }, [whole]);

  return (
    <div>
      <p
        ref={ref}
        tabIndex={whole ? 0 : undefined}
        className={cx(
          "text-xs whitespace-pre-wrap text-soft wrap-anywhere",
          whole ? "max-h-48 overflow-y-auto" : "line-clamp-3",
        )}
      >
        {text}
      </p>
      {overflows && (
        <Button kind="quiet" size="small" onClick={() => setWhole(!whole)} className="-mb-1.5 -ml-2.5">
          {whole ? "Show less" : "Show more"}
        </Button>
      )}
    </div>
  );
}

export function LocationRequest({ tab, origin }: { tab: string; origin: string }) {
  const { send } = useBrowser();
  const answer = (accept: boolean) => () => send({ type: "location", tab, accept });
  const answers = (
    <>
      <Button size="small" onClick={answer(false)}>
        Block
      </Button>
      <Button size="small" onClick={answer(true)}>
        Allow
      </Button>
    </>
  );
  return (
    <PanelLine label="Location request" tone="attention" icon={MapPin} action={answers}>
      {hostOf(origin) || origin} wants to know your location.
    </PanelLine>
  );
}
