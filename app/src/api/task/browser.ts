// The private browser as its panel knows it: one socket for the state, the pictures and the person's commands.
import { createStore, type Readable } from "@/lib/store";
import { isDark } from "@/lib/theme";
import { request, socketAddress, withParams } from "../request";
import type * as Wire from "../wire";
import { newestOnly, type Picture, parseFrame, retryDelayMs } from "./browserStream";

export type BrowserState = Wire.BrowserState;
export type Tab = Wire.BrowserTabInfo;
export type Picker = Wire.BrowserPicker;
export type Destination = Wire.BrowserDestination;
export type KeyInput = Partial<Wire.BrowserKeyInput>;
export type MouseInput = Partial<Wire.BrowserMouseInput>;
export type { Picture };

export type PickerAnswer = { index: number } | { text: string } | { cancel: true };

export type BrowserCommand =
  | { type: "start" }
  | { type: "newTab"; url?: string; background?: boolean }
  | { type: "suggest"; input: string; folder: string }
  | { type: "watch" | "closeTab" | "reload" | "back" | "forward" | "stop" | "take" | "handBack"; tab: string }
  | { type: "navigate"; tab: string; input: string }
  | { type: "mouse"; tab: string; mouse: MouseInput }
  | { type: "key"; tab: string; key: KeyInput }
  | { type: "text"; tab: string; text: string }
  | { type: "location" | "dialog"; tab: string; accept: boolean; text?: string }
  | { type: "files"; tab: string; paths: string[] }
  | ({ type: "pick"; tab: string; picker: number } & PickerAnswer);

/** Where the person right-clicked, in the page's pixels, and what is there. */
export interface PageSpot {
  tab: string;
  x: number;
  y: number;
  link: string;
  image: string;
  selection: string;
  editable: boolean;
}

export type BrowserEvent =
  | { type: "cursor"; tab: string; cursor: string }
  | { type: "selection"; tab: string; text: string }
  | { type: "opened"; tab: string; opener: string; background: boolean }
  | { type: "attention"; tab: string }
  | (PageSpot & { type: "context" })
  | (Wire.BrowserErrorReply & { type: "error" })
  | (Wire.BrowserSuggestionsReply & { type: "suggestions" });

type Message = BrowserCommand | Wire.BrowserClientMsg;

const MOST_QUEUED = 50;
/** Sent late, these would hit another page than the one that was meant. */
const NEVER_QUEUED = ["mouse", "key", "text"];

export class BrowserClient {
  private readonly last = createStore<BrowserState | undefined>(undefined);
  private readonly open = createStore(false);
  readonly state: Readable<BrowserState | undefined> = this.last;
  readonly connected: Readable<boolean> = this.open;

  private socket?: WebSocket;
  private queue: Message[] = [];
  private panel?: Wire.BrowserViewport;
  private greeted = false;
  private showPicture?: (picture: Picture) => void;
  private readonly listeners = new Set<(event: BrowserEvent) => void>();

  constructor(private session: string) {}

  /** Connects, and again after each loss, until the function that it gives is called. */
  connect() {
    let losses = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const attempt = () => {
      const socket = new WebSocket(socketAddress("/api/v1/browser/socket"));
      this.socket = socket;
      socket.binaryType = "arraybuffer";
      socket.onmessage = ({ data }) => (typeof data === "string" ? this.takeText(data) : this.takeFrame(data));
      socket.onerror = () => socket.close();
      socket.onopen = () => {
        losses = 0;
        this.greet();
      };
      socket.onclose = () => {
        this.open.set(false);
        timer = setTimeout(attempt, retryDelayMs(++losses));
      };
    };
    attempt();
    const leaveTheme = isDark.subscribe(() => this.sendScheme());
    return () => {
      leaveTheme();
      clearTimeout(timer);
      if (this.socket) Object.assign(this.socket, { onopen: null, onmessage: null, onclose: null }).close();
      this.open.set(false);
    };
  }

  readonly send = (command: BrowserCommand) => this.post(command);

  follow(session: string) {
    if (session === this.session) return;
    this.session = session;
    this.post({ type: "follow", follow: session });
  }

  setPanel(panel: Wire.BrowserViewport) {
    this.panel = panel;
    this.post({ type: "panel", panel });
  }

  /** There is one listener, and the pictures are its to close. */
  onFrame(listener: (picture: Picture) => void) {
    this.showPicture = listener;
    return () => {
      this.showPicture = undefined;
    };
  }

  onEvent(listener: (event: BrowserEvent) => void) {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  private post(message: Message) {
    if (this.socket?.readyState === WebSocket.OPEN) this.socket.send(JSON.stringify(message));
    else if (!NEVER_QUEUED.includes(message.type) && this.queue.length < MOST_QUEUED) this.queue.push(message);
  }

  private sendScheme() {
    this.post({ type: "scheme", mode: isDark.get() ? "dark" : "light" });
  }

  private greet() {
    this.greeted = false;
    this.open.set(true);
    this.post({ type: "hello", panel: this.panel, follow: this.session });
    this.sendScheme();
    for (const message of this.queue.splice(0)) this.post(message);
  }

  private takeText(text: string) {
    let message: BrowserEvent | (BrowserState & { type: "state" });
    try {
      message = JSON.parse(text);
    } catch {
      return;
    }
    if (message.type !== "state") {
      for (const listener of [...this.listeners]) listener(message);
      return;
    }
    // Until it has read the hello, the server tells of no chat: the tabs would seem to have gone.
    this.greeted ||= message.follow === this.session;
    if (this.greeted) this.last.set(message);
  }

  private takeFrame(data: ArrayBuffer) {
    const frame = parseFrame(data);
    if (frame) this.decode(frame);
  }

  private readonly decode = newestOnly(async ({ header, jpeg }: NonNullable<ReturnType<typeof parseFrame>>) => {
    const image = await createImageBitmap(jpeg);
    if (this.showPicture) this.showPicture({ header, image });
    else image.close();
  });
}

/** The answer is cached for an hour, and a tab goes from site to site: so the address names the icon too. */
export const faviconAddress = ({ id, favicon }: Tab) =>
  withParams("/api/v1/browser/favicon", { tab: id, icon: encodeURI(favicon).slice(0, 200) });

/** Gives the paths at which the browser finds them. */
export async function uploadForPage(files: File[]): Promise<string[]> {
  const body = new FormData();
  for (const file of files) body.append("file", file);
  const options = { method: "POST", body, timeoutMs: 0, failure: () => "The files could not be uploaded." } as const;
  return (await request<Wire.UploadResponse>("/api/v1/browser/upload", options)).paths ?? [];
}
