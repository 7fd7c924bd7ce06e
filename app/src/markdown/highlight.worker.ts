// Colours code away from the page: the first use of a large grammar takes a second.
import { createHighlighterCore, type LanguageInput } from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import type { Answer, Line, Question } from "./highlight";
import { theme } from "./themes";

// The first name of each is the grammar's own.
const GRAMMARS: [names: string, load: LanguageInput][] = [
  ["javascript js mjs cjs", () => import("shiki/langs/javascript.mjs")],
  ["typescript ts", () => import("shiki/langs/typescript.mjs")],
  ["python py", () => import("shiki/langs/python.mjs")],
  ["bash shell sh zsh", () => import("shiki/langs/bash.mjs")],
  ["json", () => import("shiki/langs/json.mjs")],
  ["html", () => import("shiki/langs/html.mjs")],
  ["css", () => import("shiki/langs/css.mjs")],
  ["tsx", () => import("shiki/langs/tsx.mjs")],
  ["jsx", () => import("shiki/langs/jsx.mjs")],
  ["go", () => import("shiki/langs/go.mjs")],
  ["rust rs", () => import("shiki/langs/rust.mjs")],
  ["java", () => import("shiki/langs/java.mjs")],
  ["c", () => import("shiki/langs/c.mjs")],
  ["cpp c++", () => import("shiki/langs/cpp.mjs")],
  ["sql", () => import("shiki/langs/sql.mjs")],
  ["swift", () => import("shiki/langs/swift.mjs")],
  ["yaml yml", () => import("shiki/langs/yaml.mjs")],
  ["markdown md", () => import("shiki/langs/markdown.mjs")],
];

const LONGEST_LINE = 2000;
const LINE_LIMIT_MS = 2000;
const ITALIC = 1;
const BOLD = 2;

const highlighter = createHighlighterCore({
  themes: [theme("light"), theme("dark")],
  langs: [],
  engine: createJavaScriptRegexEngine({ target: "ES2018", forgiving: true }),
});

async function highlight({ code, language }: Question): Promise<Line[]> {
  const [names, load] = GRAMMARS.find(([names]) => names.split(" ").includes(language.toLowerCase())) ?? [];
  if (!names || !load) return [];
  const shiki = await highlighter;
  const [lang = ""] = names.split(" ");
  if (!shiki.getLoadedLanguages().includes(lang)) await shiki.loadLanguage(load);
  const lines = shiki.codeToTokensWithThemes(code, {
    lang,
    themes: { light: "one-light", dark: "one-dark" },
    tokenizeMaxLineLength: LONGEST_LINE,
    tokenizeTimeLimit: LINE_LIMIT_MS,
  });
  return lines.map((tokens) => ({
    text: tokens.map((token) => token.content).join(""),
    tokens: tokens.map(({ content, variants: { light, dark } }) => ({
      text: content,
      light: light?.color,
      dark: dark?.color,
      bold: Boolean((light?.fontStyle ?? 0) & BOLD),
      italic: Boolean((light?.fontStyle ?? 0) & ITALIC),
    })),
  }));
}

addEventListener("message", async ({ data }: MessageEvent<Question>) => {
  const answer: Answer = await highlight(data).then(
    (lines) => ({ id: data.id, lines }),
    (error) => ({ id: data.id, lines: [], error: String(error) }),
  );
  postMessage(answer);
});
