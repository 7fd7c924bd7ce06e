// Ties a terminal to its shell, and does so again when the socket is lost while the shell lives.
import type { Terminal } from "@xterm/xterm";
import { cache } from "@/api/cache";
import { openTerminalSocket, type TerminalSession, type TerminalSocket, terminalsQuery } from "@/api/terminal";
import { SECOND_MS } from "@/lib/format";

const AGAIN_AFTER_MS = SECOND_MS / 2;
const STARTING_MS = 3 * SECOND_MS;
// Lines cost more to draw than their bytes tell. This is at least what the scrollback holds of ordinary ones.
const LINE_WEIGHT = 100;
const MOST_WAITING = 2_000_000;
const MOST_TYPED_AHEAD = 4096;
const NEW_LINE = 10;
const ESCAPE = "\x1b";
const RESET = `${ESCAPE}c`;
const ENDED = `\r\n${ESCAPE}[2m[session ended]${ESCAPE}[0m\r\n`;

interface Output {
  data: Uint8Array | string;
  /** Printed before we attached. The questions in it are old: their answers would be typed at today's prompt. */
  past?: boolean;
}

const weightOf = ({ data }: Output) =>
  typeof data === "string" ? 0 : data.reduce((sum, byte) => sum + (byte === NEW_LINE ? LINE_WEIGHT : 1), 0);

export class Attachment {
  private socket?: TerminalSocket;
  private readonly waiting: (Output & { weight: number })[] = [];
  private weight = 0;
  private drawing?: Output;
  private timer?: ReturnType<typeof setTimeout>;
  private closed = false;
  /** While there is no socket. */
  private typedAhead = "";

  constructor(
    private readonly terminal: Terminal,
    private readonly session: Pick<TerminalSession, "id" | "started">,
  ) {
    terminal.onData((text) => {
      if (!(this.drawing?.past && text.startsWith(ESCAPE))) this.type(text);
    });
    // The oldest kind of mouse report, which is no UTF-8.
    terminal.onBinary((text) => this.socket?.type(Uint8Array.from(text, (byte) => byte.charCodeAt(0))));
    terminal.onResize(({ cols, rows }) => this.socket?.resize(cols, rows));
    this.attach();
  }

  close() {
    this.closed = true;
    clearTimeout(this.timer);
    this.socket?.close();
  }

  private type(text: string) {
    if (this.socket?.isOpen()) this.socket.type(new TextEncoder().encode(text));
    // An answer to a program's question would come too late.
    else if (!text.startsWith(ESCAPE)) this.typedAhead = (this.typedAhead + text).slice(0, MOST_TYPED_AHEAD);
  }

  private attach() {
    // A shell that is just starting may still wait for its answers.
    let past = Date.now() - Date.parse(this.session.started) > STARTING_MS;
    this.socket = openTerminalSocket(this.session.id, {
      onOpen: () => {
        this.show({ data: RESET });
        this.socket?.resize(this.terminal.cols, this.terminal.rows);
        const typed = this.typedAhead;
        this.typedAhead = "";
        if (typed) this.type(typed);
      },
      onOutput: (data) => {
        this.show({ data, past });
        past = false;
      },
      onClose: () => this.afterLoss(),
    });
  }

  private async afterLoss() {
    const list = await cache.fetchQuery(terminalsQuery).catch(() => undefined); // then the next socket will tell
    if (this.closed) return;
    const over = list && !list.sessions.some(({ id, exited }) => id === this.session.id && !exited);
    if (over) this.show({ data: ENDED });
    else this.timer = setTimeout(() => this.attach(), AGAIN_AFTER_MS);
  }

  // A socket can't be told to wait. Of a flood only the end is kept, or Ctrl+C would seem to do nothing for minutes.
  private show(output: Output) {
    const weight = weightOf(output);
    this.waiting.push({ ...output, weight });
    this.weight += weight;
    while (this.weight - (this.waiting[0]?.weight ?? 0) > MOST_WAITING) this.takeOldest();
    if (!this.drawing) this.drawNext();
  }

  private takeOldest() {
    const oldest = this.waiting.shift();
    this.weight -= oldest?.weight ?? 0;
    return oldest;
  }

  private drawNext() {
    this.drawing = this.takeOldest();
    if (!this.drawing || this.closed) return;
    this.terminal.write(this.drawing.data, () => this.drawNext());
  }
}
