// What is said of a server.
import type { RegistryEntry, Server, ServerState } from "@/api/connections";
import type { Tone } from "@/kit";
import { counted } from "@/lib/format";
import type { Test } from "./useConnections";

const NAMED_TOOLS = 6;

export const EXAMPLE_CONFIGURATION = `{
  "mcpServers": {
    "acme": {
      "command": "npx", "args": ["-y", "@acme/mcp-server"]
    }
  }
}`;

export function scopeLabel({ scope, catalogId }: Server): string {
  if (scope === "account") return "Account";
  if (scope === "project") return "Project";
  return catalogId ? "Platform" : "This device";
}

interface StateWords {
  tone: Tone;
  page: string;
  panel: string;
}

const STATES = new Map<string, StateWords>([
  ["connected", { tone: "accent", page: "connected", panel: "connected" }],
  ["unauthorized", { tone: "attention", page: "sign-in needed", panel: "sign-in required" }],
  ["off", { tone: "neutral", page: "off", panel: "off" }],
  ["needs-approval", { tone: "attention", page: "needs approval", panel: "needs approval" }],
]);
const BROKEN: StateWords = { tone: "danger", page: "not working", panel: "unavailable" };
const CHECKING: StateWords = { tone: "neutral", page: "checking…", panel: "checking…" };
const UNCHECKED: StateWords = { tone: "neutral", page: "not checked yet", panel: "not checked" };

export function stateWords(state: ServerState | undefined, checking: boolean, where: "page" | "panel") {
  const words = state ? (STATES.get(state.status) ?? BROKEN) : checking ? CHECKING : UNCHECKED;
  const tools = state?.status === "connected" ? ` · ${counted(state.tools ?? 0, "tool")}` : "";
  return { tone: words.tone, text: words[where] + tools };
}

/** On the page. */
export function healthText(test?: Test): string {
  if (!test) return "not tested in this session — press Test";
  if (test === "running") return "checking…";
  return test.ok ? `✓ last test passed · ${test.ms} ms round trip` : `✕ last test failed — ${test.error || "unknown"}`;
}

/** In the panel. */
export function testLine(test: Test): string {
  if (test === "running") return "checking…";
  if (test.unauthorized) return "sign-in required";
  if (!test.ok) return test.unsent ? "failed" : `failed: ${test.error || "unknown"}`;
  const names = test.tools.slice(0, NAMED_TOOLS).join(", ") + (test.tools.length > NAMED_TOOLS ? "…" : "");
  return `working — ${counted(test.tools.length, "tool")}${names && `: ${names}`}`;
}

export function whereItRuns({ transport, command, args = [], url }: RegistryEntry): string {
  if (transport === "stdio") return `runs on your computer: ${[command, ...args].join(" ")}`;
  return url ? `${transport} · ${url}` : "";
}

// What stands in quotes, or behind a backslash, may hold blanks. Other quotes are the argument's own, as in {"a":1}.
export const argumentsIn = (text: string) =>
  [...text.matchAll(/([^\s"'=]*=)?(?:"([^"]*)"|'([^']*)')(?=\s|$)|(?:\\\s|\S)+/g)].map(
    ([word, key = "", double, single]) => {
      const quoted = double ?? single;
      return quoted === undefined ? word.replace(/\\(\s)/g, "$1") : key + quoted;
    },
  );
