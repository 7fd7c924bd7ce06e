// The pieces that the wording of a step is made of. A model may pass anything as an argument.
import type { Args } from "@/api/task/agent";
import { capitalised, cut } from "@/lib/format";
import { isMac } from "@/lib/native";

/** What an approval of the folder's own settings has as its tool: the question is no call of the model's. */
export const FOLDER_CONSENT = "folder_consent";

export function textArg(args: Args | undefined, ...names: string[]): string {
  for (const name of names) {
    const value = args?.[name];
    if (typeof value === "string" && value.trim()) return value;
  }
  return "";
}

export function listArg(args: Args | undefined, name: string): string[] {
  const value = args?.[name];
  return Array.isArray(value) ? value.filter((item) => typeof item === "string" && item !== "") : [];
}

export const numberArg = (args: Args, name: string) => Number(args[name]) || 0;

/** At most `length` characters, the ellipsis among them. */
export const atMost = (text: string, length: number) =>
  text.length > length ? cut(text.slice(0, 2 * length), length - 1) : text;

export const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();
export const quoted = (text: string, length = 40) => (text.trim() ? `“${atMost(oneLine(text), length)}”` : "");
export const spaced = (name: string) => name.replace(/[_-]/g, " ");

export function hostOf(address: string): string {
  try {
    return new URL(address).hostname.replace(/^www\./, "") || atMost(address, 60);
  } catch {
    return atMost(address, 60);
  }
}

/** The two halves of the name of a tool that a connection brings. */
export function connectionTool(name: string): { server: string; tool: string } | undefined {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/.exec(name) ?? [];
  return server && tool ? { server, tool } : undefined;
}

const KEY_NAMES = new Map(
  Object.entries({
    [isMac ? "⌘" : "Super"]: ["cmd", "command", "meta", "super"],
    [isMac ? "⌃" : "Ctrl"]: ["ctrl", "control"],
    [isMac ? "⌥" : "Alt"]: ["alt", "option", "opt"],
    [isMac ? "⇧" : "Shift"]: ["shift"],
    Return: ["enter", "return"],
    Esc: ["esc", "escape"],
    Delete: ["backspace", "delete"],
    "↑": ["up", "arrowup"],
    "↓": ["down", "arrowdown"],
    "←": ["left", "arrowleft"],
    "→": ["right", "arrowright"],
    "Page Up": ["pageup"],
    "Page Down": ["pagedown"],
  }).flatMap(([shown, names]) => names.map((name) => [name, shown] as const)),
);

const keyName = (key: string) => KEY_NAMES.get(key.toLowerCase()) ?? capitalised(key.toLowerCase());

export function keysText(keys: string): string {
  const combinations = keys.trim().split(/\s+/);
  // A plus at the very end is the key itself.
  return combinations
    .map((keys) =>
      keys
        .split(/\+(?!$)/)
        .map(keyName)
        .join(isMac ? "" : "+"),
    )
    .join(" ");
}

const WINDOW_TOOLS = ["open_app", "quit_app", "list_apps", "list_windows", "raise_window"];
export const isComputerTool = (tool: string) => /^(computer|app)_/.test(tool) || WINDOW_TOOLS.includes(tool);
