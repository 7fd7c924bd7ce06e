import type { ITheme } from "@xterm/xterm";

const COLOURS: { [Field in keyof ITheme]: [dark: string, light: string] } = {
  background: ["#0a0a0a", "#ffffff"],
  foreground: ["#e5e5e5", "#171717"],
  cursor: ["#63cdaf", "#13775b"],
  cursorAccent: ["#0a0a0a", "#ffffff"],
  selectionBackground: ["#33555580", "#b5e3d580"],
  black: ["#0a0a0a", "#171717"],
  red: ["#f87171", "#dc2626"],
  green: ["#4ade80", "#15803d"],
  yellow: ["#facc15", "#a16207"],
  blue: ["#60a5fa", "#2563eb"],
  magenta: ["#c084fc", "#9333ea"],
  cyan: ["#22d3ee", "#0e7490"],
  white: ["#e5e5e5", "#e5e5e5"],
  brightBlack: ["#525252", "#737373"],
  brightRed: ["#fca5a5", "#ef4444"],
  brightGreen: ["#86efac", "#16a34a"],
  brightYellow: ["#fde047", "#ca8a04"],
  brightBlue: ["#93c5fd", "#3b82f6"],
  brightMagenta: ["#d8b4fe", "#a855f7"],
  brightCyan: ["#67e8f9", "#06b6d4"],
  brightWhite: ["#fafafa", "#fafafa"],
};

export const themeOf = (dark: boolean): ITheme =>
  Object.fromEntries(Object.entries(COLOURS).map(([field, colours]) => [field, colours[dark ? 0 : 1]]));
