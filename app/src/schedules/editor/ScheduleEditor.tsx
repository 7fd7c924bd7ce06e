import { lazy, Suspense } from "react";
import { useStore } from "@/lib/store";
import { editorRequest } from "./opening";

const Editor = lazy(() => import("./Editor"));

/** The frame draws this once. */
export function ScheduleEditor() {
  const { options, opened } = useStore(editorRequest);
  return <Suspense>{options && <Editor key={opened} options={options} />}</Suspense>;
}
