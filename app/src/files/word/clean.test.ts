import { expect, test } from "vitest";
import { cleanStyle } from "./clean";

test.each([
  ["background: url(data:image/png;base64,AA==)", "background: url(data:image/png;base64,AA==)"],
  ["background: URL( 'https://spy.example/a')", "background: none"],
  ["background: \\75 r\\l(//spy.example)", "background: none"],
  ["background: \\5c 75rl(//spy.example)", "background: \\5c 75rl(//spy.example)"],
  ["background: url(/api/v1/never-closed", "background: none"],
  ['@\\69mport "x.css";p{}', " p{}"],
  ["background: u@import;rl(x)", "background: u rl(x)"],
  ['background: -webkit-image-set("x" 1x); behavior: x', 'background: disabled("x" 1x); disabled: x'],
  ['content: "\uf0a7\\f0b7 \uf0aa"', 'content: "▪••"'],
])("%s", (css, cleaned) => expect(cleanStyle(css)).toBe(cleaned));
