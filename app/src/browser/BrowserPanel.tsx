import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { BrowserClient, type BrowserState } from "@/api/task/browser";
import { isMac } from "@/lib/native";
import { useStore } from "@/lib/store";
import { useMoment } from "@/lib/useDelay";
import { ControlLine, LocationRequest } from "./ControlLine";
import { type Shortcut, shortcutOf } from "./keys";
import { Stage } from "./stage/Stage";
import { TabStrip } from "./TabStrip";
import { Toolbar } from "./Toolbar";
import { type Browser, BrowserContext, useBrowserEvents } from "./useBrowser";

const MESSAGE_MS = 6000;

interface BrowserPanelProps {
  /** The chat whose tabs are shown. */
  session: string;
  workspace: string;
  /** A new object for each address that is to open. */
  link?: { url: string };
  onLinkOpened(): void;
  onClose(): void;
}

export default function BrowserPanel({ session, workspace, link, onLinkOpened, onClose }: BrowserPanelProps) {
  const client = useClient(session);
  const { send } = client;
  const state = useStore(client.state);
  const tabs = state?.tabs ?? [];
  const tab = tabs.find(({ id }) => id === state?.watching);
  const address = useRef<HTMLInputElement>(null);
  const typing = useRef<HTMLTextAreaElement>(null);
  const [message, tell] = useMoment<string>(MESSAGE_MS);
  useDownloadNews(state?.downloads, tell);
  useLink(link, (url) => {
    send({ type: "newTab", url });
    onLinkOpened();
  });

  useBrowserEvents(client, (event) => {
    const popUp = event.type === "opened" && event.opener === tab?.id && !event.background;
    if (popUp || (event.type === "attention" && event.tab !== tab?.id)) send({ type: "watch", tab: event.tab });
    else if (event.type === "error") tell(event.message);
  });

  const focusPage = () => typing.current?.focus({ preventScroll: true });

  function focusAddress() {
    address.current?.focus();
    address.current?.select();
  }

  function openTab() {
    send({ type: "newTab" });
    focusAddress(); // at once, or the first letters would go to the old page
  }

  function go(input: string) {
    send(tab ? { type: "navigate", tab: tab.id, input } : { type: "newTab", url: input });
    focusPage();
  }

  function run(shortcut: Shortcut) {
    if (shortcut === "newTab") return openTab();
    if (!tab) return;
    if (shortcut === "address") return focusAddress();
    if (shortcut !== "nextTab" && shortcut !== "previousTab") return send({ type: shortcut, tab: tab.id });
    const other = tabs.at((tabs.indexOf(tab) + (shortcut === "nextTab" ? 1 : -1)) % tabs.length);
    if (other && other !== tab) send({ type: "watch", tab: other.id });
  }

  function onKeyDown(event: KeyboardEvent) {
    const shortcut = shortcutOf(event.nativeEvent, isMac);
    if (!shortcut) return;
    event.preventDefault();
    event.stopPropagation();
    run(shortcut);
  }

  const browser: Browser = { client, send, folder: workspace, go, openTab, focusPage, tell };
  return (
    <BrowserContext value={browser}>
      <section
        aria-label="Browser"
        data-browser
        onKeyDown={onKeyDown}
        className="@container relative flex h-full min-h-0 min-w-0 flex-1 flex-col bg-sheet"
      >
        {tabs.length > 1 && <TabStrip tabs={tabs} watched={tab} agentTab={state?.agentTabs[session]} />}
        <Toolbar tab={tab} addressRef={address} onClose={onClose} />
        {tab && <ControlLine tab={tab} />}
        {tab?.locationAsk && <LocationRequest tab={tab.id} origin={tab.locationAsk.origin} />}
        <Stage state={state} tab={tab} typingRef={typing} />
        {message && (
          <p role="alert" className="floating absolute inset-x-3 bottom-3 z-20 px-3 py-2 text-xs wrap-anywhere">
            {message}
          </p>
        )}
      </section>
    </BrowserContext>
  );
}

function useClient(session: string) {
  const [client] = useState(() => new BrowserClient(session));
  useEffect(() => client.connect(), [client]);
  useEffect(() => client.follow(session), [client, session]);
  return client;
}

function useLink(link: BrowserPanelProps["link"], open: (url: string) => void) {
  const onOpen = useEffectEvent(open);
  const opened = useRef<typeof link>(undefined);
  useEffect(() => {
    if (!link || opened.current === link) return;
    opened.current = link;
    onOpen(link.url);
  }, [link]);
}

/** Those that were complete when the panel opened are no news. */
function useDownloadNews(downloads: BrowserState["downloads"] | undefined, tell: (message: string) => void) {
  const onNews = useEffectEvent(tell);
  const seen = useRef<Set<string>>(undefined);
  useEffect(() => {
    if (!downloads) return;
    const completed = downloads.filter(({ state }) => state === "completed");
    const news = completed.find(({ guid }) => seen.current && !seen.current.has(guid));
    if (news) onNews(`Downloaded ${news.name} to your Downloads folder.`);
    seen.current = new Set(completed.map(({ guid }) => guid));
  }, [downloads]);
}
