// What a right click brings up: on a tab, and in the page.
import type { ReactNode } from "react";
import type { PageSpot, Tab } from "@/api/task/browser";
import { MenuAt, MenuItem, MenuSeparator } from "@/kit";
import { copyToClipboard } from "@/lib/clipboard";
import { openOutside } from "@/lib/native";
import type { Point } from "./stage/geometry";
import { useBrowser } from "./useBrowser";
import { addressOf, isWebAddress } from "./wording";

const SEARCH_LABEL_LENGTH = 24;

interface MenuProps {
  tab: Tab;
  at: Point;
  onClose(): void;
}

function Item({ run, ...props }: { run(): void; disabled?: boolean; children: ReactNode }) {
  const { focusPage } = useBrowser();
  function onClick() {
    focusPage();
    run();
  }
  return <MenuItem {...props} onClick={onClick} />;
}

const Group = ({ children }: { children: ReactNode }) => (
  <>
    {children}
    <MenuSeparator />
  </>
);

export function TabMenu({ tab, tabs, at, onClose }: MenuProps & { tabs: Tab[] }) {
  const { send, openTab } = useBrowser();
  const url = addressOf(tab);
  const close = (closed: Tab[]) => () => {
    for (const { id } of closed) send({ type: "closeTab", tab: id });
  };
  return (
    <MenuAt label="Tab menu" anchor={at} onClose={onClose}>
      <Group>
        <Item run={openTab}>New tab</Item>
        <Item run={() => send({ type: "reload", tab: tab.id })}>Reload</Item>
        {url && <Item run={() => send({ type: "newTab", url })}>Duplicate</Item>}
      </Group>
      <Item run={close([tab])}>Close tab</Item>
      {tabs.length > 1 && <Item run={close(tabs.filter((other) => other !== tab))}>Close other tabs</Item>}
    </MenuAt>
  );
}

function shortened(selection: string) {
  const characters = [...selection.trim()];
  return characters.slice(0, SEARCH_LABEL_LENGTH).join("") + (characters.length > SEARCH_LABEL_LENGTH ? "…" : "");
}

export function PageMenu({ tab, spot, at, onClose }: MenuProps & { spot: PageSpot }) {
  const { send, tell } = useBrowser();
  const { link, image, selection, editable } = spot;
  const command = (type: "back" | "forward" | "reload") => () => send({ type, tab: tab.id });
  const openBehind = (url: string) => () => send({ type: "newTab", url, background: true });
  const copy = (text: string) => () => copyToClipboard(text).catch(() => tell("Couldn't copy."));
  const paste = () =>
    navigator.clipboard.readText().then(
      (text) => send({ type: "text", tab: tab.id, text }),
      () => tell("Couldn't read the clipboard. Paste with the keyboard."),
    );
  return (
    <MenuAt label="Page menu" anchor={at} width={288} onClose={onClose}>
      {link && (
        <Group>
          <Item run={openBehind(link)}>Open link in new tab</Item>
          {isWebAddress(link) && <Item run={() => openOutside(link)}>Open link in your browser</Item>}
          <Item run={copy(link)}>Copy link address</Item>
        </Group>
      )}
      {image && (
        <Group>
          <Item run={openBehind(image)}>Open image in new tab</Item>
          <Item run={copy(image)}>Copy image address</Item>
        </Group>
      )}
      {selection.trim() && (
        <Group>
          <Item run={copy(selection)}>Copy</Item>
          <Item run={() => send({ type: "newTab", url: selection })}>Search for “{shortened(selection)}”</Item>
        </Group>
      )}
      {editable && (
        <Group>
          <Item run={paste}>Paste</Item>
        </Group>
      )}
      <Item disabled={!tab.canBack} run={command("back")}>
        Back
      </Item>
      <Item disabled={!tab.canForward} run={command("forward")}>
        Forward
      </Item>
      <Item run={command("reload")}>Reload</Item>
    </MenuAt>
  );
}
