// The chat views that are open in the window: the one that is shown, and those that still run.
import { prefs } from "@/lib/prefs";
import { createStore, type Readable, useStore } from "@/lib/store";

export interface Session {
  key: string;
  chatId?: string;
  running: boolean;
}

export interface Sessions {
  sessions: Session[];
  activeKey: string;
}

let made = 0;
const newSession = (chatId?: string): Session => ({
  key: `palvo-${Date.now().toString(36)}-${++made}`,
  chatId,
  running: false,
});

const activate = (sessions: Session[], session: Session): Sessions => ({
  sessions: sessions.includes(session) ? sessions : [...sessions, session],
  activeKey: session.key,
});

export const activeChatId = ({ sessions, activeKey }: Sessions) =>
  sessions.find(({ key }) => key === activeKey)?.chatId;
export const anyRunning = ({ sessions }: Sessions) => sessions.some(({ running }) => running);

const store = createStore<Sessions>({ sessions: [], activeKey: "" });

function change(to: (state: Sessions) => Sessions) {
  const before = store.get();
  const { sessions, activeKey } = to(before);
  if (sessions === before.sessions && activeKey === before.activeKey) return;
  store.set({ sessions: sessions.filter(({ key, running }) => running || key === activeKey), activeKey });
  prefs.agentChatId.set(activeChatId(store.get()));
}

function setField<Name extends "chatId" | "running">(key: string, name: Name, value: Session[Name]) {
  change((state) => {
    const changed = state.sessions.find((session) => session.key === key && session[name] !== value);
    if (!changed) return state;
    return { ...state, sessions: state.sessions.with(state.sessions.indexOf(changed), { ...changed, [name]: value }) };
  });
}

export const TaskSessions = {
  ...({ get: store.get, subscribe: store.subscribe } satisfies Readable<Sessions>),

  /** Opens the chat that was shown last. For the page's start, once the preferences are there. */
  start: () => change(() => activate([], newSession(prefs.agentChatId.get()))),

  openChat: (chatId: string) =>
    change(({ sessions }) =>
      activate(sessions, sessions.find((session) => session.chatId === chatId) ?? newSession(chatId)),
    ),

  newTask: () =>
    change(({ sessions }) =>
      activate(sessions, sessions.find(({ chatId, running }) => !chatId && !running) ?? newSession()),
    ),

  setChat: (key: string, chatId: string | undefined) => setField(key, "chatId", chatId),
  setRunning: (key: string, running: boolean) => setField(key, "running", running),

  forgetChat: (chatId: string) =>
    change(({ sessions, activeKey }) => {
      const kept = sessions.filter((session) => session.running || session.chatId !== chatId);
      return activate(kept, kept.find(({ key }) => key === activeKey) ?? newSession());
    }),
};

export const useSessions = () => useStore(store);
export const useActiveChatId = () => useStore(store, activeChatId);
