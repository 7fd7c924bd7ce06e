// The window: sidebar, title strip, the page, and the dialogs that can be opened from anywhere.
import { Outlet, useLocation } from "@tanstack/react-router";
import { PanelLeft } from "lucide-react";
import { Suspense, useEffect, useState } from "react";
import { openSettings, settingsDialog } from "@/account";
import { ChatPage } from "@/chat";
import { cx, ErrorBoundary, IconButton, StripSlot } from "@/kit";
import { useShortcut } from "@/lib/keys";
import { isMac, titleBar } from "@/lib/native";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { useTourShowing } from "@/lib/tour";
import { ScheduleEditor, scheduleTask } from "@/schedules";
import { SettingsDialog } from "@/settings";
import { openFinder, TaskFinder } from "@/tasks";
import { pages } from "./pages";
import { Sidebar, sidebarOpen } from "./Sidebar";

// A Mac has the window's own buttons at the top left.
const togglePlace = isMac ? { open: "left-51", closed: "left-20" } : { open: "left-2.5", closed: "left-2.5" };
const titleAfterToggle = isMac ? "pl-31" : "pl-13";

export function Layout() {
  const { pathname, href, search } = useLocation();
  const page = Object.values(pages).find(({ path }) => path === pathname);
  const open = useStore(sidebarOpen);
  const settingsOpen = useStore(settingsDialog, ({ open }) => open);
  const touring = useTourShowing();
  const [slot, setSlot] = useState<HTMLElement | null>(null);

  useShortcut("Mod+k", () => openFinder(), !touring);
  useShortcut("Mod+,", () => openSettings());
  useEffect(() => {
    if (page) prefs.lastPage.set(href);
  }, [page, href]);

  return (
    <div inert={touring} className="relative flex h-screen overflow-clip">
      <IconButton
        icon={PanelLeft}
        label={open ? "Hide sidebar" : "Show sidebar"}
        onClick={() => sidebarOpen.set(!open)}
        className={cx(
          "absolute top-2.5 z-10 transition-all duration-180",
          open ? togglePlace.open : togglePlace.closed,
        )}
      />
      <Sidebar />
      <main className="flex min-w-0 flex-1 flex-col">
        <div
          {...titleBar}
          className={cx(
            "flex h-strip shrink-0 items-center gap-3 border-b pr-3 transition-[padding] duration-180 select-none",
            open ? "pl-6" : titleAfterToggle,
          )}
        >
          {page && <h1 className="text-lg font-semibold">{page.title}</h1>}
          <div ref={setSlot} className="@container flex h-full min-w-0 flex-1 items-center gap-1" />
        </div>
        <StripSlot value={slot}>
          <ErrorBoundary key={pathname}>
            <Suspense>
              <Outlet />
            </Suspense>
          </ErrorBoundary>
          <ChatPage visible={page === pages.agent} chat={page === pages.agent ? search.chat : undefined} />
        </StripSlot>
      </main>

      <TaskFinder onSchedule={scheduleTask} />
      <ScheduleEditor />
      <Suspense>{settingsOpen && <SettingsDialog />}</Suspense>
    </div>
  );
}
