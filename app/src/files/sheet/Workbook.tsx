// A workbook as the server has worked it out, or else as plain tables that the page reads itself.
import { Sheet } from "lucide-react";
import { type ReactNode, useState } from "react";
import { type FileRef, readDocument, viewWorkbook } from "@/api/task/files";
import { Disclosure, Empty, Loading, Tabs } from "@/kit";
import { baseName, counted, errorText } from "@/lib/format";
import { Archive } from "../archive";
import { useReading } from "../hooks";
import { Note, NotShown, PlainTable, type ViewerProps } from "../parts";
import { MOST_ROWS } from "../table";
import { SheetGrid } from "./SheetGrid";
import type { PlainSheet } from "./sheet.worker";

const READING_LIMIT_MS = 20_000;
const DRAWINGS = "Charts and pictures of this workbook are not drawn here. “Open in its app” shows them.";

/** In a worker: a crafted file can keep the library busy for ever. */
function readInPage(bytes: ArrayBuffer, signal: AbortSignal): Promise<PlainSheet[]> {
  const worker = new Worker(new URL("./sheet.worker.ts", import.meta.url), { type: "module" });
  let timer: ReturnType<typeof setTimeout>;
  return new Promise<PlainSheet[]>((resolve, reject) => {
    timer = setTimeout(() => reject(new Error("it took too long to read")), READING_LIMIT_MS);
    signal.addEventListener("abort", () => reject(signal.reason));
    worker.onerror = () => reject(new Error("it could not be read"));
    worker.onmessage = ({ data }) => (typeof data === "string" ? reject(new Error(data)) : resolve(data));
    worker.postMessage(bytes, [bytes]);
  }).finally(() => {
    clearTimeout(timer);
    worker.terminate();
  });
}

async function read(file: FileRef, signal: AbortSignal) {
  const view = await viewWorkbook(file, signal);
  if (!view) return { plain: await readInPage(await readDocument(file, signal), signal) };
  const parts = await readDocument(file, signal).then(Archive.list, () => []);
  return { view, hasDrawings: parts.some((path) => /^xl\/drawings\/drawing\d*\.xml$/.test(path)) };
}

export default function Workbook({ file }: ViewerProps) {
  const { data, error } = useReading((signal) => read(file, signal));
  if (error) return <NotShown file={file} reason={errorText(error)} />;
  if (!data) return <Loading>{`Reading ${baseName(file.path)}…`}</Loading>;
  if (data.plain) return <Sheets all={data.plain}>{(sheet) => <PlainSheetView sheet={sheet} />}</Sheets>;
  const { sheets, notComputed = [] } = data.view;
  const summary = `${counted(notComputed.length, "formula")} could not be computed here and show as written; Excel computes them on opening`;
  return (
    <>
      <Sheets all={sheets ?? []}>{(sheet) => <SheetGrid key={sheet.name} sheet={sheet} />}</Sheets>
      {data.hasDrawings && <Note>{DRAWINGS}</Note>}
      {notComputed.length > 0 && (
        <Disclosure summary={<span title={summary}>{summary}</span>} className="shrink-0 border-t px-4 text-xs">
          <ul className="pb-2 font-mono wrap-anywhere">
            {notComputed.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </Disclosure>
      )}
    </>
  );
}

function Sheets<One extends { name: string; hidden?: boolean }>(props: {
  all: One[];
  children(sheet: One): ReactNode;
}) {
  const [name, setName] = useState<string>();
  const visible = props.all.filter((sheet) => !sheet.hidden);
  const sheets = visible.length > 0 ? visible : props.all;
  const sheet = sheets.find((other) => other.name === name) ?? sheets[0];
  if (!sheet) return <Empty icon={Sheet} title="This workbook is empty." />;
  const content = <div className="flex min-h-0 flex-1 flex-col">{props.children(sheet)}</div>;
  if (sheets.length === 1) return content;
  const options = sheets.map((other) => ({ value: other.name, label: other.name }));
  return (
    <Tabs
      label="Sheets"
      options={options}
      value={sheet.name}
      onChange={setName}
      className="min-h-0 flex-1 gap-0! *:first:border-b *:first:p-2"
    >
      {content}
    </Tabs>
  );
}

function PlainSheetView({ sheet }: { sheet: PlainSheet }) {
  if (sheet.rows.length === 0) return <Empty icon={Sheet} title="This sheet is empty." />;
  return (
    <>
      <PlainTable label={sheet.name} rows={sheet.rows} />
      {sheet.continues && (
        <Note>Showing the first {MOST_ROWS} rows — the sheet continues. Open it in its app for everything.</Note>
      )}
    </>
  );
}
