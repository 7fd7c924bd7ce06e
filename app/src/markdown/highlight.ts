// The page's side of the worker that colours code.
import { useEffect, useState } from "react";

export interface Line {
  text: string;
  tokens: { text: string; light?: string; dark?: string; bold: boolean; italic: boolean }[];
}

export interface Question {
  id: number;
  code: string;
  language: string;
}

export interface Answer {
  id: number;
  /** None for a language that is not known. */
  lines: Line[];
  error?: string;
}

interface Coloured {
  code: string;
  language: string;
  lines: Line[];
}

const LONGEST_CODE = 100_000;
const REMEMBERED = 20;

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (lines: Line[]) => void>();

// A message is drawn anew when its stream ends; its blocks must not turn grey for a moment.
let recent: Coloured[] = [];

function startWorker(): Worker {
  const started = new Worker(new URL("./highlight.worker.ts", import.meta.url), { type: "module" });
  started.onmessage = ({ data: { id, lines, error } }: MessageEvent<Answer>) => {
    if (error) console.error("Failed to highlight code:", error);
    waiting.get(id)?.(lines);
    waiting.delete(id);
  };
  return started;
}

async function colour(code: string, language: string, before?: Coloured): Promise<Coloured> {
  worker ??= startWorker();
  const id = ++lastId;
  worker.postMessage({ id, code, language } satisfies Question);
  const fresh = await new Promise<Line[]>((resolve) => waiting.set(id, resolve));
  // Lines that only got others after them keep their identity, and are not drawn again.
  const old = before?.language === language && code.startsWith(before.code) ? before.lines.slice(0, -1) : [];
  const coloured = { code, language, lines: fresh.map((line, index) => old[index] ?? line) };
  recent = [coloured, ...recent.filter((other) => other !== before)].slice(0, REMEMBERED);
  return coloured;
}

/** Each line of the code; as a plain text while its colours are not known. */
export function useHighlighted(code: string, language: string): (Line | string)[] {
  const [known, setKnown] = useState(() =>
    recent.find((old) => old.language === language && code.startsWith(old.code)),
  );
  const [asking, setAsking] = useState(false);
  const outdated =
    language !== "" && code.length <= LONGEST_CODE && (known?.code !== code || known.language !== language);

  // One question at a time, so that a fast stream can't pile them up.
  useEffect(() => {
    if (!outdated || asking) return;
    setAsking(true);
    colour(code, language, known).then((coloured) => {
      setKnown(coloured);
      setAsking(false);
    });
  }, [outdated, asking, code, language, known]);

  return code.split("\n").map((text, index) => {
    const line = known?.lines[index];
    if (!line || !text.startsWith(line.text)) return text;
    if (text === line.text) return line;
    return { text, tokens: [...line.tokens, { text: text.slice(line.text.length), bold: false, italic: false }] };
  });
}
