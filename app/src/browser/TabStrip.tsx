import { Globe, X } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { faviconAddress, type Tab } from "@/api/task/browser";
import { cx, IconButton, Spinner, StatusDot } from "@/kit";
import { TabMenu } from "./Menus";
import type { Point } from "./stage/geometry";
import { useBrowser } from "./useBrowser";
import { addressOf, titleOf } from "./wording";

const MIDDLE_BUTTON = 1;

export function TabStrip({ tabs, watched, agentTab }: { tabs: Tab[]; watched?: Tab; agentTab?: string }) {
  const [menu, setMenu] = useState<{ tab: string; at: Point }>();
  const menuTab = tabs.find(({ id }) => id === menu?.tab);
  return (
    <>
      <ul aria-label="Browser tabs" className="flex shrink-0 gap-0.5 overflow-x-auto px-2 pt-2">
        {tabs.map((tab) => (
          <TabButton
            key={tab.id}
            tab={tab}
            watched={tab === watched}
            used={tab.id === agentTab || tab.control.agentUsing}
            onMenu={(at) => setMenu({ tab: tab.id, at })}
          />
        ))}
      </ul>
      {menu && menuTab && <TabMenu tab={menuTab} tabs={tabs} at={menu.at} onClose={() => setMenu(undefined)} />}
    </>
  );
}

function TabButton({
  tab,
  watched,
  used,
  onMenu,
}: {
  tab: Tab;
  watched: boolean;
  used: boolean;
  onMenu(at: Point): void;
}) {
  const { send } = useBrowser();
  const title = titleOf(tab);
  const close = () => send({ type: "closeTab", tab: tab.id });

  function onContextMenu(event: MouseEvent) {
    event.preventDefault();
    onMenu({ x: event.clientX, y: event.clientY });
  }

  return (
    <li
      ref={watched ? scrollTo : undefined}
      onContextMenu={onContextMenu}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && close()}
      className={cx("flex max-w-48 min-w-28 flex-1 items-center rounded-md", watched ? "bg-chosen" : "hover:bg-hover")}
    >
      <button
        type="button"
        aria-current={watched || undefined}
        title={`${title}\n${addressOf(tab)}`.trim()}
        onClick={() => send({ type: "watch", tab: tab.id })}
        className={cx(
          "flex h-7 min-w-0 flex-1 items-center gap-1.5 rounded-md pl-2 text-xs -outline-offset-2",
          watched ? "font-medium" : "text-soft",
        )}
      >
        {tab.loading ? <Spinner /> : <Favicon tab={tab} />}
        <span className="truncate">{title}</span>
        {used && <StatusDot label="A task is using this tab" />}
        {tab.control.holder === "user" && <StatusDot tone="attention" label="You have control" />}
      </button>
      <IconButton icon={X} size="small" label={`Close ${title}`} onClick={close} />
    </li>
  );
}

const scrollTo = (element: HTMLElement | null) => void element?.scrollIntoView({ block: "nearest", inline: "nearest" });

function Favicon({ tab }: { tab: Tab }) {
  const [missing, setMissing] = useState<string>();
  if (!tab.favicon || tab.favicon === missing) return <Globe className="text-faint" />;
  return <img src={faviconAddress(tab)} alt="" onError={() => setMissing(tab.favicon)} className="size-4 shrink-0" />;
}
