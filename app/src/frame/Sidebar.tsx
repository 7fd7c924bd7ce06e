import { Link, useLocation } from "@tanstack/react-router";
import { ChevronUp, Ellipsis, Search } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { AccountRow, UpdateNotice } from "@/account";
import { Badge, cx, Kbd, RowButton, StatusDot } from "@/kit";
import { counted } from "@/lib/format";
import { titleBar } from "@/lib/native";
import { prefs } from "@/lib/prefs";
import { createStore, useStore } from "@/lib/store";
import { scheduleTask } from "@/schedules";
import { openFinder, TaskLists, useScheduledNews } from "@/tasks";
import { type PageName, pages } from "./pages";

const MOST_COUNTED = 99;
const roomy = matchMedia("(min-width: 768px)");

export const sidebarOpen = createStore(roomy.matches);

export function Sidebar() {
  const open = useStore(sidebarOpen);

  useEffect(() => {
    const closeIfNarrow = () => roomy.matches || sidebarOpen.set(false);
    roomy.addEventListener("change", closeIfNarrow);
    return () => roomy.removeEventListener("change", closeIfNarrow);
  }, []);

  return (
    <aside
      aria-label="Sidebar"
      inert={!open}
      className={cx("shrink-0 overflow-clip transition-[width] duration-180", open ? "w-sidebar" : "w-0")}
    >
      <div className="flex h-full w-sidebar flex-col border-r bg-desk">
        <div {...titleBar} className="h-strip shrink-0" />
        <Navigation />
        <TaskLists onSchedule={scheduleTask} />
        <UpdateNotice />
        <AccountRow />
      </div>
    </aside>
  );
}

function Navigation() {
  const pathname = useLocation({ select: ({ pathname }) => pathname });
  const more = useStore(prefs.sidebarMore) || pathname === pages.terminal.path;
  return (
    <nav aria-label="Pages" className="flex flex-col gap-px px-2 pb-3.5">
      <PageLink name="agent" />
      <RowButton data-tour-target="search" icon={Search} aside={<Kbd keys="Mod+k" />} onClick={() => openFinder()}>
        Search
      </RowButton>
      <PageLink name="scheduled">
        <ScheduledNews counting={pathname !== pages.scheduled.path} />
      </PageLink>
      <PageLink name="console" />
      <PageLink name="connections" />
      <PageLink name="skills" />
      {more && <PageLink name="terminal" />}
      <RowButton
        data-tour-target="more"
        icon={more ? ChevronUp : Ellipsis}
        aria-expanded={more}
        onClick={() => prefs.sidebarMore.set(!more)}
      >
        {more ? "Less" : "More"}
      </RowButton>
    </nav>
  );
}

function PageLink({ name, children }: { name: PageName; children?: ReactNode }) {
  const { path, title, icon: Icon } = pages[name];
  return (
    <Link to={path} draggable={false} data-tour-target={name} className="row cursor-default">
      <Icon />
      <span className="flex-1">{title}</span>
      {children}
    </Link>
  );
}

function ScheduledNews({ counting }: { counting: boolean }) {
  const { working, unseen } = useScheduledNews();
  const label = counted(unseen, "new result");
  return (
    <>
      {working && <StatusDot pulsing label="A scheduled run is working" />}
      {counting && unseen > 0 && (
        <Badge tone="accent" role="img" aria-label={label} title={`${label} since you last looked`}>
          {unseen > MOST_COUNTED ? `${MOST_COUNTED}+` : unseen}
        </Badge>
      )}
    </>
  );
}
