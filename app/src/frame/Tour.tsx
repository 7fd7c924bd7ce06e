import { useNavigate } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import { isLocalUser, settingsDialog, useUser } from "@/account";
import { Button, Tile } from "@/kit";
import { useShortcut } from "@/lib/keys";
import { useStore } from "@/lib/store";
import { finishTour, tourStep, useTourShowing } from "@/lib/tour";
import { sidebarOpen } from "./Sidebar";
import { type TourStep, tourSteps } from "./tourSteps";

const CARD = { width: 400, height: 240 };
const MARGIN = 12;
// The sidebar may still be sliding open.
const MEASURE_AFTER_MS = [80, 200, 350, 500];

function useTargetBox(target: string | undefined) {
  const [box, setBox] = useState<DOMRect>();
  useEffect(() => {
    const measure = () => setBox(document.querySelector(`[data-tour-target="${target}"]`)?.getBoundingClientRect());
    measure();
    const timers = MEASURE_AFTER_MS.map((ms) => setTimeout(measure, ms));
    window.addEventListener("resize", measure);
    return () => {
      timers.forEach(clearTimeout);
      window.removeEventListener("resize", measure);
    };
  }, [target]);
  return box;
}

const beside = (box: DOMRect) => ({
  left: Math.max(MARGIN, Math.min(box.right + 16, innerWidth - CARD.width - MARGIN)),
  top: Math.max(MARGIN, Math.min(box.top - 8, innerHeight - CARD.height - MARGIN)),
});

export function Tour() {
  const settingsOpen = useStore(settingsDialog, ({ open }) => open);
  return useTourShowing() && !settingsOpen && <TourCard />;
}

function TourCard() {
  const index = useStore(tourStep);
  const step = tourSteps[index] ?? tourSteps[0];
  const last = index === tourSteps.length - 1;
  const box = useTargetBox(step.target);
  const { user } = useUser();
  const body = (user?.plan === "practice" && step.practiceBody) || (isLocalUser(user) && step.localBody) || step.body;
  const navigate = useNavigate();
  const nextButton = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    sidebarOpen.set(true);
    if (step.path) navigate({ to: step.path });
    nextButton.current?.focus();
  }, [step, navigate]);

  function finish(to: TourStep["path"] = "/agent") {
    navigate({ to });
    finishTour();
  }

  const next = () => (last ? finish() : tourStep.set(index + 1));
  const back = () => tourStep.set(Math.max(0, index - 1));
  useShortcut("Escape", () => finish());
  useShortcut("ArrowRight", next);
  useShortcut("ArrowLeft", back);

  return (
    <div className="fixed inset-0 z-30 grid place-items-center overflow-clip">
      {box ? (
        <div
          style={{ left: box.left - 4, top: box.top - 4, width: box.width + 8, height: box.height + 8 }}
          className="absolute rounded-lg border-2 border-accent shadow-[0_0_0_100vmax_var(--color-scrim)] transition-all duration-180"
        />
      ) : (
        <div className="absolute inset-0 bg-scrim" />
      )}
      <div
        role="dialog"
        aria-modal
        aria-label="Welcome tour"
        style={{ width: CARD.width, ...(box && beside(box)) }}
        className="floating absolute max-w-[calc(100vw-24px)] rounded-xl p-5"
      >
        <div aria-live="polite">
          <div className="flex items-center gap-3">
            <Tile icon={step.icon} tone="accent" />
            <h2 className="flex-1 text-lg font-semibold">{step.title}</h2>
            <span className="text-xs text-faint tabular-nums">
              {index + 1} / {tourSteps.length}
            </span>
          </div>
          <p className="mt-3 text-soft">{body}</p>
        </div>
        <div className="mt-5 flex flex-wrap justify-end gap-1.5">
          {!last && (
            <Button size="small" kind="quiet" className="mr-auto -ml-2.5" onClick={() => finish()}>
              Skip tour
            </Button>
          )}
          {index > 0 && (
            <Button size="small" kind="quiet" onClick={back}>
              Back
            </Button>
          )}
          {step.path && (
            <Button size="small" onClick={() => finish(step.path)}>
              Open {step.title}
            </Button>
          )}
          <Button ref={nextButton} size="small" kind="primary" onClick={next}>
            {last ? "Start in Palvo" : "Next"}
          </Button>
        </div>
      </div>
    </div>
  );
}
