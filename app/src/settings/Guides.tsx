// The guides of docs/, which come with the application.
import { useLayoutEffect, useRef, useState } from "react";
import { Card, Disclosure } from "@/kit";
import { Markdown } from "@/markdown";

const texts = import.meta.glob<string>("../../../docs/*.md", { query: "?raw", import: "default", eager: true });

const guides = Object.entries(texts).map(([path, text]) => {
  const [heading = "", ...body] = text.split("\n");
  return { file: path.replace(/.*\//, ""), title: heading.replace("# ", ""), body: body.join("\n") };
});

const files = guides.map(({ file }) => file);

export function Guides() {
  const [open, setOpen] = useState<string>();
  const card = useRef<HTMLDivElement>(null);
  // The one that was open may have been long, and has folded above it.
  useLayoutEffect(() => {
    if (open) card.current?.querySelector("[aria-expanded=true]")?.scrollIntoView({ block: "nearest" });
  }, [open]);
  return (
    <Card ref={card}>
      {guides.map(({ file, title, body }) => (
        <Disclosure
          key={file}
          summary={title}
          open={file === open}
          onToggle={(opened) => setOpen(opened ? file : undefined)}
          className="px-4 py-2"
        >
          {/* They name each other as files. */}
          <Markdown content={body} size="sm" producedFiles={files} onlyProduced onOpenFile={setOpen} />
        </Disclosure>
      ))}
    </Card>
  );
}
