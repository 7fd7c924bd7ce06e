// Pictures, sound and video.
import { useState } from "react";
import { addressOf, type FileRef, readFile } from "@/api/task/files";
import { Loading, Segmented } from "@/kit";
import { baseName, errorText } from "@/lib/format";
import { extensionOf, knownKind } from "@/lib/paths";
import { pictureAddress, useReading } from "./hooks";
import { Failure, NotShown, Scroller, type ViewerProps } from "./parts";

const SPEEDS = ["1", "1.5", "2"].map((value) => ({ value, label: `${value}×` }));

const isDrawing = (file: FileRef) => extensionOf(file.path) === "svg";

async function load(file: FileRef, signal: AbortSignal) {
  const blob = await readFile(file, signal);
  // The server calls an SVG text, so that it never runs as a page.
  return pictureAddress(isDrawing(file) ? new Blob([blob], { type: "image/svg+xml" }) : blob, signal);
}

function useMedia(file: FileRef) {
  const { data: src, error } = useReading((signal) => load(file, signal));
  const [broken, setBroken] = useState(false);
  const source = { src, onError: () => setBroken(true) };
  if (error) return { instead: <Failure>{errorText(error)}</Failure> };
  if (broken) return { instead: <NotShown file={file} /> };
  return src ? { source } : { instead: <Loading /> };
}

export function Picture({ file }: ViewerProps) {
  const { source, instead } = useMedia(file);
  const name = baseName(file.path);
  return (
    instead ?? (
      <Scroller label={name} className="p-4">
        <img {...source} alt={name} className="mx-auto max-w-full" />
      </Scroller>
    )
  );
}

export function Player({ file, Tag }: ViewerProps & { Tag: "audio" | "video" }) {
  const { source, instead } = useMedia(file);
  const [speed, setSpeed] = useState("1");

  function keepSpeed(player: HTMLMediaElement | null) {
    if (player) player.playbackRate = Number(speed);
  }

  return (
    instead ?? (
      <div className="flex flex-col gap-3 p-4">
        <Tag {...source} ref={keepSpeed} controls aria-label={baseName(file.path)} className="max-h-[70vh] w-full" />
        <div className="flex items-center gap-2 text-xs text-soft">
          Speed
          <Segmented label="Speed" options={SPEEDS} value={speed} onChange={setSpeed} />
        </div>
      </div>
    )
  );
}

export function Thumbnails({ file, shown, onSelect }: ViewerProps & { shown: string[]; onSelect(path: string): void }) {
  const pictures = shown.filter((path) => knownKind(path) === "image");
  if (knownKind(file.path) !== "image" || pictures.length < 2) return null;
  return (
    <div role="group" aria-label="Pictures" className="mt-auto flex shrink-0 gap-2 overflow-x-auto border-t p-2.5">
      {pictures.map((path) => {
        const picture = { ...file, path };
        return (
          <button
            key={path}
            type="button"
            title={path}
            aria-label={baseName(path)}
            aria-pressed={path === file.path}
            onClick={() => onSelect(path)}
            className="size-14 shrink-0 overflow-hidden rounded-md border bg-well ring-accent aria-pressed:ring-2"
          >
            {isDrawing(picture) ? <DrawnThumbnail file={picture} /> : <Thumbnail src={addressOf(picture)} />}
          </button>
        );
      })}
    </div>
  );
}

const Thumbnail = ({ src }: { src?: string }) => (
  <img src={src} alt="" loading="lazy" className="size-full object-cover" />
);

function DrawnThumbnail({ file }: ViewerProps) {
  return <Thumbnail src={useReading((signal) => load(file, signal)).data} />;
}
