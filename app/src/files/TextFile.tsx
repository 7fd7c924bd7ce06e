import { FileText } from "lucide-react";
import { memo } from "react";
import { readText } from "@/api/task/files";
import { Empty, Loading } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { extensionOf, knownKind } from "@/lib/paths";
import { Markdown } from "@/markdown";
import { useReading } from "./hooks";
import { Failure, Note, NotShown, PlainTable, Scroller, type ViewerProps } from "./parts";
import { parseTable, separatorOf } from "./table";

const SNIFFED_CHARACTERS = 8192;
const MOST_CHARACTERS = 500_000; // more would freeze the window

const Nothing = () => <Empty icon={FileText} title="The file is empty." />;

export function TextFile({ file }: ViewerProps) {
  const { data: text, error } = useReading((signal) => readText(file, signal));
  const kind = knownKind(file.path) ?? "text";
  if (error) return <Failure>{errorText(error)}</Failure>;
  if (text === undefined) return <Loading />;
  if (text === "") return <Nothing />;
  if (kind === "table") return <SeparatedValues path={file.path} text={text} />;
  if (kind === "text" && text.slice(0, SNIFFED_CHARACTERS).includes("\0")) return <NotShown file={file} />;
  const shown = text.slice(0, MOST_CHARACTERS);
  return (
    <>
      <Scroller label={baseName(file.path)}>
        {kind === "markdown" ? (
          <Markdown content={shown} workspace={file.workspace} className="mx-auto max-w-read px-6 py-7 @lg:px-10" />
        ) : (
          <pre className="p-4 font-mono text-xs whitespace-pre-wrap wrap-anywhere">{shown}</pre>
        )}
      </Scroller>
      {text.length > MOST_CHARACTERS && (
        <Note>Showing the beginning — the file continues. Open it in its app for everything.</Note>
      )}
    </>
  );
}

const SeparatedValues = memo(function SeparatedValues({ path, text }: { path: string; text: string }) {
  const { rows, continues } = parseTable(text, extensionOf(path) === "tsv" ? "\t" : separatorOf(text));
  if (rows.length === 0) return <Nothing />;
  return (
    <>
      <PlainTable label={baseName(path)} rows={rows.map((row) => row.map((field) => ({ text: field })))} />
      {continues && (
        <Note>Showing the first {rows.length} rows — the file continues. Open it in its app for everything.</Note>
      )}
    </>
  );
});
