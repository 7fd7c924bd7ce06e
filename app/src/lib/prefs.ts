// What outlives the window: each key once, with its parser and default. Read one with useStore(prefs.theme).
// `theme` and the keys that begin with "kovowenlo." are mirrored to the server (frame/mirror.ts).
import { type Codec, pref } from "./storage";

const text = (fallback = ""): Codec<string> => ({ parse: (stored) => stored ?? fallback, write: (value) => value });

const optionalText: Codec<string | undefined> = {
  parse: (stored) => stored || undefined,
  write: (value) => value ?? null,
};

/** The first is the default. */
const oneOf = <const Word extends string>(...words: [Word, ...Word[]]): Codec<Word> => ({
  parse: (stored) => words.find((word) => word === stored) ?? words[0],
  write: (value) => value,
});

const flag: Codec<boolean> = { parse: (stored) => stored === "true", write: String };

/** Without storage it counts as done, or the same card would come back at every start. */
const done: Codec<boolean> = {
  parse: (stored) => stored === undefined || stored === "done",
  write: (value) => (value ? "done" : null),
};

const positiveNumber: Codec<number | undefined> = {
  parse: (stored) => (Number.isFinite(Number(stored)) && Number(stored) > 0 ? Number(stored) : undefined),
  write: (value) => (value === undefined ? null : String(value)),
};

/** A JSON object; members of another type are dropped. */
const mapOf = <Value>(type: "string" | "boolean"): Codec<Partial<Record<string, Value>>> => ({
  parse(stored) {
    try {
      const members = Object.entries<Value>(JSON.parse(stored ?? "{}"));
      return Object.fromEntries(members.filter(([, value]) => typeof value === type));
    } catch {
      return {};
    }
  },
  write: (value) => JSON.stringify(value),
});

export const prefs = {
  theme: pref("theme", oneOf("dark", "light", "system")),
  lastPage: pref("kovowenlo.lastPage", text("/agent"), "sessionStorage"),
  /** A task's own page has just been shown. Still set when the window comes back, it was that page that hung it. */
  appJustShown: pref("palvo.appJustShown", flag, "sessionStorage"),

  agentChatId: pref("kovowenlo.agentChatId", optionalText),
  agentModel: pref("kovowenlo.agentModel", text()),
  /** Of a cloud that lists none. */
  namedModel: pref("kovowenlo.namedModel", text()),
  cloudOfNamedModel: pref("kovowenlo.cloudOfNamedModel", text()),
  agentWorkspace: pref("kovowenlo.agentWorkspace", text()),
  agentMode: pref("kovowenlo.agentMode", text()),
  agentReasoning: pref("kovowenlo.agentReasoning", mapOf<string>("string")),
  pendingPrompt: pref("kovowenlo.pendingPrompt", optionalText),
  stageWidth: pref("palvo.stageWidth.v2", positiveNumber),

  tourDone: pref("kovowenlo.welcome-tour.v3", done),
  tipsDone: pref("kovowenlo.agent-onboarding.v1", done),
  permissionsPromptDone: pref("kovowenlo.permissions-prompt.v1", done),

  sidebarMore: pref("kovowenlo.sidebar.more", flag),
  sidebarCollapsed: pref("kovowenlo.sidebar.collapsed", mapOf<boolean>("boolean")),
  sidebarOpenGroups: pref("kovowenlo.sidebar.openGroups", mapOf<boolean>("boolean")),
  sidebarAllGroups: pref("kovowenlo.sidebar.allGroups", flag),
  scheduledSeenAt: pref("kovowenlo.scheduled.seenAt", positiveNumber),

  usageGranularity: pref("kovowenlo.console.usageGranularity", oneOf("day", "week", "month")),
};
