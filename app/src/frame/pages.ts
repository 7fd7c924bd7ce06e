// The pages that have a title in the strip and a link in the sidebar.
import { CalendarClock, createLucideIcon, Gauge, Plug, Shapes, SquareTerminal } from "lucide-react";

const PalvoMark = createLucideIcon("palvo", [
  ["path", { d: "M1.5 9.5 6 19l5-8.5 4.5 8.5 4-8", stroke: "var(--color-accent)", strokeWidth: "2.8", key: "w" }],
  ["circle", { cx: "21.7", cy: "5.5", r: "2.2", fill: "var(--color-accent)", stroke: "none", key: "dot" }],
]);

export const pages = {
  agent: { path: "/agent", title: "Palvo", icon: PalvoMark },
  scheduled: { path: "/scheduled", title: "Scheduled", icon: CalendarClock },
  console: { path: "/console", title: "Console", icon: Gauge },
  connections: { path: "/connections", title: "Connections", icon: Plug },
  skills: { path: "/skills", title: "Skills", icon: Shapes },
  terminal: { path: "/terminal", title: "Terminal", icon: SquareTerminal },
} as const;

export type PageName = keyof typeof pages;
