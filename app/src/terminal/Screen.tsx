import "@xterm/xterm/css/xterm.css";
import { FitAddon } from "@xterm/addon-fit";
import { SearchAddon } from "@xterm/addon-search";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebglAddon } from "@xterm/addon-webgl";
import { type ITerminalOptions, Terminal } from "@xterm/xterm";
import { X } from "lucide-react";
import { type KeyboardEvent, type Ref, useEffect, useEffectEvent, useRef, useState } from "react";
import type { TerminalSession } from "@/api/terminal";
import { IconButton, SearchField } from "@/kit";
import { isComposing, matches } from "@/lib/keys";
import { isDark } from "@/lib/theme";
import { Attachment } from "./attachment";
import { themeOf } from "./themes";

const OPTIONS: ITerminalOptions = {
  fontFamily: 'ui-monospace, SFMono-Regular, Menlo, Consolas, "Liberation Mono", monospace',
  fontSize: 13,
  cursorBlink: true,
  cursorStyle: "bar",
  cursorWidth: 2,
  cursorInactiveStyle: "none",
  scrollback: 10_000,
  macOptionIsMeta: true,
  allowProposedApi: true,
};

interface Parts {
  terminal: Terminal;
  search: SearchAddon;
}

function openTerminal(box: HTMLElement) {
  const terminal = new Terminal({ ...OPTIONS, theme: themeOf(isDark.get()) });
  const fit = new FitAddon();
  const search = new SearchAddon();
  for (const addon of [fit, search, new Unicode11Addon()]) terminal.loadAddon(addon);
  terminal.unicode.activeVersion = "11";
  terminal.open(box);
  try {
    const webgl = new WebglAddon();
    webgl.onContextLoss(() => webgl.dispose());
    terminal.loadAddon(webgl);
  } catch {
    // Without it the terminal draws plain elements.
  }
  return { terminal, fit, search };
}

interface ScreenProps {
  /** Another session needs another key. */
  session: TerminalSession;
  onSize(size: string): void;
  onNewTab(): void;
}

export function Screen({ session, onSize, onNewTab }: ScreenProps) {
  const box = useRef<HTMLDivElement>(null);
  const findField = useRef<HTMLInputElement>(null);
  const [finding, setFinding] = useState<Parts>();

  const takeKey = useEffectEvent((event: globalThis.KeyboardEvent, parts: Parts) => {
    if (event.type !== "keydown") return false;
    if (matches("Mod+k", event)) parts.terminal.clear();
    else if (matches("Mod+Shift+c", event))
      document.execCommand("copy"); // the terminal answers with its selection
    else if (matches("Mod+t", event)) onNewTab();
    else if (matches("Mod+f", event)) {
      setFinding(parts);
      findField.current?.focus();
    } else return false;
    event.preventDefault();
    return true;
  });

  const start = useEffectEvent((element: HTMLElement) => {
    const { terminal, fit, search } = openTerminal(element);
    function resize() {
      fit.fit();
      onSize(`${terminal.cols}×${terminal.rows}`);
    }
    resize();
    const sizes = new ResizeObserver(resize);
    sizes.observe(element);
    const attachment = new Attachment(terminal, session);
    const unfollow = isDark.subscribe(() => {
      terminal.options.theme = themeOf(isDark.get());
    });
    terminal.attachCustomKeyEventHandler((event) => !takeKey(event, { terminal, search }));
    terminal.focus();
    return () => {
      unfollow();
      sizes.disconnect();
      attachment.close();
      terminal.dispose();
    };
  });
  useEffect(() => (box.current ? start(box.current) : undefined), []);

  return (
    <div className="relative min-h-0 flex-1 bg-terminal py-2 pl-3">
      <div ref={box} data-foreign className="isolate size-full overflow-hidden [&_.xterm-viewport]:bg-terminal!" />
      {finding && <FindBar {...finding} field={findField} onClose={() => setFinding(undefined)} />}
    </div>
  );
}

function FindBar({ terminal, search, field, onClose }: Parts & { field: Ref<HTMLInputElement>; onClose(): void }) {
  const [text, setText] = useState("");

  function close() {
    search.clearDecorations();
    terminal.clearSelection();
    terminal.focus();
    onClose();
  }

  function onChange(typed: string) {
    setText(typed);
    search.findNext(typed, { incremental: true });
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (matches("Enter", event)) search.findNext(text);
    else if (matches("Shift+Enter", event)) search.findPrevious(text);
    else if (matches("Escape", event)) close();
    else return;
    event.preventDefault();
  }

  return (
    <div className="floating absolute top-2 right-5 flex w-64 items-center gap-1 p-1">
      <SearchField
        autoFocus
        ref={field}
        label="Find in terminal"
        placeholder="Find…"
        value={text}
        {...{ onChange, onKeyDown }}
        className="flex-1"
      />
      <IconButton icon={X} size="small" label="Close find" onClick={close} />
    </div>
  );
}
