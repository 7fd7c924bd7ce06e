// One task of the window: its state, what is typed for it, and the socket of its run. It lives outside React.
// Begin with Task.start.
import { refresh } from "@/api/cache";
import {
  type AgentSocket,
  type Answer,
  type ClientMessage,
  type Decision,
  openAgentSocket,
  type ServerMessage,
} from "@/api/task/agent";
import { answerCard } from "@/api/task/cards";
import { createChat, readChat, truncateChat } from "@/api/task/runs";
import { keptName } from "@/api/task/stepMedia";
import { createStore, type Readable } from "@/lib/store";
import { withCards } from "./cards";
import { draftOf, keepDraft } from "./drafts";
import type { Draft } from "./entries";
import { beginRun, type Ending, endRun, type Request, requestOf } from "./lifecycle";
import { applyMessage } from "./messages";
import { addEntry, newTaskState, type TaskState, withEntries } from "./state";
import { isBusy, loadChat, reloadChat } from "./stored";

export interface RunModel {
  name: string;
  vision: boolean;
  think?: string | boolean;
}

// A window that is hidden gets no frames.
const WITHOUT_FRAMES_MS = 250;

const NO_REWIND = "Could not rewind the conversation to that message, so nothing was changed.";

const randomKey = () => crypto.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`;

export class Task {
  /** Stands for the chat until there is one. */
  readonly draftKey = `draft-${randomKey()}`;
  readonly draft;
  /** Whether the transcript keeps to its end. */
  readonly following = createStore(true);
  /** Counts the texts put into the composer from outside it. */
  readonly proposals = createStore(0);
  /** As it is drawn: what the socket brings gets here once a frame. */
  readonly state: Readable<TaskState>;
  /** Of the next run. Without one, none starts. */
  model?: RunModel;

  private current: TaskState;
  private readonly drawn;
  private cancelDrawing?: () => void;
  private connection?: { socket?: AgentSocket; opened: boolean };
  private creating?: Promise<void>;
  private reloading = false;
  private shownCards = false;
  /** The card that was answered last: a list that was asked for before may still hold it. */
  private answered?: string;

  constructor(start: Pick<TaskState, "chatId" | "folder" | "mode">) {
    this.draft = draftOf(start.chatId);
    this.current = newTaskState(start);
    this.drawn = createStore(this.current);
    this.state = this.drawn;
  }

  update(change: (state: TaskState) => TaskState) {
    this.current = change(this.current);
    this.draw();
  }

  set(fields: Partial<TaskState>) {
    this.update((state) => ({ ...state, ...fields }));
  }

  type(text: string) {
    this.draft.update((draft) => ({ ...draft, text }));
  }

  /** Puts the text into the composer, and the focus after it. */
  replaceTyped(text: string) {
    this.type(text);
    this.proposals.update((count) => count + 1);
  }

  /** The same for a text from elsewhere: what is typed stays, behind it. */
  propose(text: string) {
    const typed = this.draft.get().text.trim();
    const gap = text.startsWith("/") ? " " : "\n\n";
    this.replaceTyped(typed ? text.trimEnd() + gap + typed : text);
  }

  /** Throws when the chat can't be read; the task then goes on as a new one. */
  async load(signal: AbortSignal) {
    const { chatId, loading } = this.current;
    if (!chatId || !loading) return;
    try {
      const chat = await readChat(chatId, signal);
      this.update((state) => loadChat(state, chat, Date.now()));
    } catch (error) {
      if (signal.aborted) return;
      this.set({ chatId: undefined, loading: false });
      throw error;
    }
  }

  /** False when it could not be read, or when something has happened here meanwhile. */
  async reload(updatedAt: number): Promise<boolean> {
    const { chatId, entries } = this.current;
    if (!chatId || this.reloading) return false;
    this.reloading = true;
    const chat = await readChat(chatId).catch(() => undefined); // the next poll tries again
    this.reloading = false;
    if (!chat || isBusy(this.current) || this.current.entries !== entries) return false;
    this.update((state) => reloadChat(state, chat, updatedAt, Date.now()));
    return true;
  }

  /** `typed` is taken out of the composer once the server has the message, and no sooner. */
  start(draft: Draft, typed?: Draft) {
    return this.run(requestOf(draft), typed);
  }

  resume() {
    return this.run({ kind: "resume" });
  }

  /** Sends another text in place of one of the person's messages, and forgets all that followed it. */
  async rewind(entryId: number, text: string) {
    const { chatId, entries } = this.current;
    const index = entries.findIndex((entry) => entry.id === entryId);
    const entry = entries[index];
    if (isBusy(this.current) || !this.model || entry?.kind !== "user" || !text.trim()) return;
    this.set({ rewinding: true });
    try {
      if (chatId) await truncateChat(chatId, entry.message ?? 0);
    } catch {
      this.update((state) => addEntry({ ...state, rewinding: false }, { kind: "error", text: NO_REWIND }));
      return;
    }
    this.update((state) => withEntries({ ...state, rewinding: false, todos: [] }, entries.slice(0, index)));
    await this.start({ text, attachments: entry.attachments });
  }

  stop() {
    this.send({ type: "cancel" });
    this.end("stopped");
  }

  /** Lets go of the socket. The run goes on at the server. */
  leave() {
    this.connection?.socket?.close();
    this.connection = undefined;
  }

  /** Of a run that works without this window; none when there is no such run. */
  showCards(cards: ServerMessage[]) {
    if (this.connection || (cards.length === 0 && !this.shownCards)) return;
    this.shownCards = cards.length > 0;
    const open = cards.filter((card) => !("requestId" in card) || card.requestId !== this.answered);
    this.update((state) => withCards(state, open, Date.now()));
  }

  /** An answer names its card: the next one may have come, and not be drawn yet. */
  decide(requestId: string, decision: Decision, more: { remember?: number; feedback?: string } = {}) {
    if (this.current.approval?.requestId !== requestId) return;
    this.send({ type: "approval", requestId, decision, ...more });
    this.goOn({ approval: undefined });
  }

  answer(requestId: string, answers: Answer[]) {
    const { question } = this.current;
    if (question?.requestId !== requestId) return;
    this.send({ type: "answer", requestId, answers });
    const given = question.questions.map(({ question }, i) => ({
      question,
      selected: [],
      skipped: true,
      ...answers[i],
    }));
    this.update((state) => addEntry(state, { kind: "answers", at: Date.now(), answers: given }));
    this.goOn({ question: undefined });
  }

  reviewPlan(requestId: string, decision: "once" | "reject", feedback: string) {
    if (this.current.planReview?.requestId !== requestId) return;
    this.send({ type: "plan", requestId, decision, feedback: feedback || undefined });
    this.goOn({ planReview: undefined });
  }

  changeMode(mode: string) {
    this.send({ type: "mode", mode });
    this.set({ mode });
  }

  /** The time that the person took to answer is no stall. */
  private goOn(answered: Partial<TaskState>) {
    this.following.set(true);
    this.set({ ...answered, activityAt: Date.now() });
  }

  private async run(request: Request, typed?: Draft) {
    const { model } = this;
    if (!model || isBusy(this.current)) return;
    const connection: Task["connection"] = { opened: false };
    this.connection = connection;
    this.following.set(true);
    this.update((state) => beginRun(state, request, Date.now()));

    if (!this.current.chatId) await this.createChat();
    if (this.connection !== connection) return;
    connection.socket = openAgentSocket({
      onOpen: () => {
        connection.opened = true;
        this.send(startMessage(request, this.current, model));
        if (typed) this.draft.update((draft) => remainder(draft, typed, request));
      },
      onMessage: (message) => {
        this.current = applyMessage(this.current, message, Date.now());
        // By now the message is stored, which names a new task in the lists. Connections may have taken long to start.
        if (message.type === "ready") refresh("chats");
        // The run did not start, and the message has left the transcript too.
        if (typed && message.type === "ready" && message.error) this.draft.update((draft) => joined(typed, draft));
        this.drawSoon();
      },
      onClose: () => this.end("closed"),
    });
  }

  private createChat() {
    this.creating ??= createChat(this.draftKey)
      .then((chatId) => {
        keepDraft(this.draft, chatId);
        this.set({ chatId });
      })
      .catch(() => {}) // a run works without, and tells if the server is away
      .finally(() => {
        this.creating = undefined;
      });
    return this.creating;
  }

  private send(message: ClientMessage) {
    if (this.connection) return this.connection.socket?.send(message);
    if (!message.requestId) return;
    this.answered = message.requestId;
    answerCard(message);
  }

  private end(ending: Ending) {
    if (!this.connection) return;
    const { opened } = this.connection;
    this.leave();
    this.update((state) => endRun(state, ending, opened, Date.now()));
  }

  private draw = () => {
    this.cancelDrawing?.();
    this.cancelDrawing = undefined;
    this.drawn.set(this.current);
  };

  private drawSoon() {
    if (this.cancelDrawing) return;
    const frame = requestAnimationFrame(this.draw);
    const timer = setTimeout(this.draw, WITHOUT_FRAMES_MS);
    this.cancelDrawing = () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }
}

function startMessage(request: Request, state: TaskState, model: RunModel): ClientMessage {
  const { chatId, folder, mode } = state;
  const known = state.entries.some(({ kind }) => kind === "assistant");
  const workspace = folder.trim() || undefined;
  const start = { type: "start", model: model.name, workspace, mode, chatId, known } as const;
  if (request.kind === "compact") return { ...start, compact: true, keepUserTurns: request.keepUserTurns };
  const run = { ...start, think: model.think, vision: model.vision };
  if (request.kind === "resume") return { ...run, prompt: "", resume: true };
  const images = request.draft.attachments.map(
    ({ dataURL }) => keptName(dataURL) ?? dataURL.slice(dataURL.indexOf(",") + 1),
  );
  return { ...run, prompt: request.draft.text, images: images.length > 0 ? images : undefined };
}

const joined = (first: Draft, second: Draft): Draft => ({
  text: first.text + second.text,
  attachments: [...first.attachments, ...second.attachments],
});

/** What the person has added to the composer since. */
function remainder({ text, attachments }: Draft, typed: Draft, request: Request): Draft {
  const sent = request.kind === "prompt" ? request.draft.attachments : [];
  return {
    text: text.startsWith(typed.text) ? text.slice(typed.text.length) : text,
    attachments: attachments.filter((attachment) => !sent.includes(attachment)),
  };
}
