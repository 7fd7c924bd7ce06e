import { ArrowDown } from "lucide-react";
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { Button, Loading, StatusDot } from "@/kit";
import { useStore } from "@/lib/store";
import { Approval } from "../prompts/Approval";
import { PlanReview } from "../prompts/PlanReview";
import { useRunning, useTask, useTaskState } from "../run/useTask";
import { Row, Step } from "./Row";
import { StatusLine } from "./StatusLine";
import { useFollowing } from "./useFollowing";
import { Welcome } from "./Welcome";

const PAGE_ITEMS = 60;
const NEAR_TOP_PX = 600;

export function Transcript() {
  const task = useTask();
  const following = useStore(task.following);
  const loading = useTaskState((state) => state.loading);
  const empty = useTaskState((state) => state.items.length === 0);
  const asking = useTaskState((state) => Boolean(state.approval ?? state.planReview));
  const waitingStep = useTaskState((state) => state.waitingStep);
  const running = useRunning();
  const scrolling = useFollowing(task.following, !empty);

  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <section
        {...scrolling}
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must do so by keyboard too
        tabIndex={0}
        // Contained, or WebKit lays out and paints the whole window again for each streamed word, and typing lags.
        className="relative flex-1 overflow-y-auto px-6 -outline-offset-2 contain-strict @max-md:px-4"
      >
        <div className="mx-auto flex min-h-full max-w-read flex-col gap-3 pt-5 pb-6">
          {loading && <Loading>Opening the task…</Loading>}
          {empty ? !loading && !running && <Welcome /> : <Rows box={scrolling.ref} following={following} />}
          <Approval />
          <PlanReview />
          {waitingStep && <Step step={waitingStep} />}
          {running && <StatusLine />}
        </div>
      </section>
      {!following && !empty && (
        <Button
          size="small"
          icon={ArrowDown}
          onClick={() => task.following.set(true)}
          className="absolute bottom-3 animate-arrive self-center"
        >
          Jump to latest
          {asking && <StatusDot tone="attention" label="Palvo is waiting for you" />}
        </Button>
      )}
    </div>
  );
}

function Rows({ box, following }: { box: RefObject<HTMLElement | null>; following: boolean }) {
  const items = useTaskState((state) => state.items);
  const [paging, setPaging] = useState({ total: items.length, shown: PAGE_ITEMS });
  const anchor = useRef<{ row: Element; top: number }>(undefined);

  if (paging.total !== items.length) {
    // While the person reads, nothing goes at the top for what comes at the end.
    const added = following ? 0 : Math.max(0, items.length - paging.total);
    setPaging({ total: items.length, shown: paging.shown + added });
  }
  const hidden = Math.max(0, items.length - paging.shown);

  function showEarlier(row: Element | null) {
    if (row) anchor.current = { row, top: row.getBoundingClientRect().top };
    setPaging((old) => ({ ...old, shown: old.shown + PAGE_ITEMS }));
  }

  useLayoutEffect(() => {
    if (!anchor.current || !box.current) return;
    box.current.scrollTop += anchor.current.row.getBoundingClientRect().top - anchor.current.top;
    anchor.current = undefined;
  });

  return (
    <>
      {hidden > 0 && <Earlier box={box} shown={paging.shown} onShow={showEarlier} />}
      {items.slice(hidden).map((item) => (
        <Row key={item.id} item={item} last={item === items.at(-1)} />
      ))}
    </>
  );
}

interface EarlierProps {
  box: RefObject<HTMLElement | null>;
  shown: number;
  onShow(firstRow: Element | null): void;
}

function Earlier({ box, shown, onShow }: EarlierProps) {
  const button = useRef<HTMLButtonElement>(null);
  const show = () => onShow(button.current?.nextElementSibling ?? null);
  const onNear = useEffectEvent(show);

  // After each page, it may still be near.
  useEffect(() => {
    const options = { root: box.current, rootMargin: `${NEAR_TOP_PX}px 0px 0px` };
    const nearness = new IntersectionObserver((seen) => seen.at(-1)?.isIntersecting && onNear(), options);
    if (button.current) nearness.observe(button.current);
    return () => nearness.disconnect();
  }, [box, shown]);

  return (
    <Button ref={button} kind="quiet" size="small" onClick={show} className="self-center">
      Show earlier messages
    </Button>
  );
}
