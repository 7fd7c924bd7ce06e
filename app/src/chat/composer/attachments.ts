// Pictures, video and sound for a message. A model sees a video as a few of its frames.
import { webview } from "@/lib/native";
import type { Attachment } from "../run/entries";

export interface MediaFile {
  dataURL: string;
  filename: string;
}

/** What a model can read, or what files need of it. */
export interface Senses {
  vision: boolean;
  audio: boolean;
}

const MOST_FRAMES = 8;
const FRAME_SIDE_PX = 768;
const FRAME_QUALITY = 0.8;
const VIDEO_WAIT_MS = 10_000;

// The server drops the connection at a message of more than 8 MiB; the rest is left for the text.
const MOST_ENCODED_BYTES = 8_000_000;

export const kindOf = ({ dataURL }: MediaFile) => /^data:(image|video|audio)\//.exec(dataURL)?.[1];

export const needsOf = (files: MediaFile[]): Senses => ({
  vision: files.some((file) => kindOf(file) === "image" || kindOf(file) === "video"),
  audio: files.some((file) => kindOf(file) === "audio"),
});

/** Empty when the model can read everything. */
export function capabilityProblem(needs: Senses, model: Senses, attached: boolean): string {
  const blind = needs.vision && !model.vision;
  const deaf = needs.audio && !model.audio;
  if (!blind && !deaf) return "";
  const visual = deaf ? "images, video or audio" : "images or video";
  const advice = attached ? "Choose another model or remove them." : "Choose a model that can to add them.";
  return `This model can't read ${blind ? visual : "audio"}. ${advice}`;
}

/** Empty when they fit into one message. */
export function sizeProblem(files: MediaFile[]): string {
  const size = files.reduce((sum, { dataURL }) => sum + dataURL.length, 0);
  return size > MOST_ENCODED_BYTES
    ? "One message can carry 6 MB of attachments. Remove some, or use smaller ones."
    : "";
}

export function frameTimes(seconds: number): number[] {
  if (!Number.isFinite(seconds) || seconds <= 0) return [];
  const count = Math.min(MOST_FRAMES, Math.ceil(seconds));
  return Array.from({ length: count }, (_, i) => ((i + 0.5) / count) * seconds);
}

function reached(video: HTMLVideoElement, event: "loadeddata" | "seeked"): Promise<unknown> {
  return new Promise((resolve, reject) => {
    video.addEventListener(event, resolve, { once: true });
    video.addEventListener("error", reject, { once: true });
    setTimeout(reject, VIDEO_WAIT_MS);
  });
}

function still(video: HTMLVideoElement): string {
  const scale = Math.min(1, FRAME_SIDE_PX / Math.max(video.videoWidth, video.videoHeight));
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.round(video.videoWidth * scale));
  canvas.height = Math.max(1, Math.round(video.videoHeight * scale));
  canvas.getContext("2d")?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/jpeg", FRAME_QUALITY);
}

/** None when the video can't be played here. */
async function framesOf({ dataURL, filename }: MediaFile): Promise<Attachment[]> {
  const video = Object.assign(document.createElement("video"), { muted: true, preload: "auto", src: dataURL });
  try {
    await reached(video, "loadeddata");
    const times = video.videoWidth > 0 ? frameTimes(video.duration) : [];
    const frames: Attachment[] = [];
    for (const time of times) {
      video.currentTime = time;
      await reached(video, "seeked");
      const name = `${filename} · frame ${frames.length + 1}/${times.length}`;
      frames.push({ kind: "image", dataURL: still(video), filename: name });
    }
    return frames;
  } catch {
    return [];
  } finally {
    video.removeAttribute("src");
    video.load();
  }
}

/** `beyond` are the files that the model can't read, `unreadable` the videos that gave no frames. */
export async function attachmentsOf(files: MediaFile[], model: Senses) {
  const attachments: Attachment[] = [];
  const beyond: MediaFile[] = [];
  const unreadable: MediaFile[] = [];
  for (const file of files) {
    const kind = kindOf(file);
    if (capabilityProblem(needsOf([file]), model, false)) beyond.push(file);
    else if (kind === "image" || kind === "audio") attachments.push({ ...file, kind });
    else if (kind === "video") {
      const frames = await framesOf(file);
      attachments.push(...frames);
      if (frames.length === 0) unreadable.push(file);
    }
  }
  return { attachments, beyond, unreadable };
}

function readFile(file: File): Promise<MediaFile> {
  const filename = file.name || "pasted image";
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve({ dataURL: String(reader.result), filename });
    reader.onerror = () => resolve({ dataURL: "", filename });
    if (/^(image|video|audio)\//.test(file.type)) reader.readAsDataURL(file);
    else resolve({ dataURL: "", filename });
  });
}

async function pastedPictures(): Promise<MediaFile[]> {
  const items = await navigator.clipboard.read();
  const pictures = items.flatMap((item) => {
    const type = item.types.find((type) => type.startsWith("image/"));
    return type ? item.getType(type) : [];
  });
  return readFiles((await Promise.all(pictures)).map((picture) => new File([picture], "", { type: picture.type })));
}

/**
 * The files that were pasted or dropped; nothing for text, which the field takes by itself. WebKitGTK shows the event
 * neither a picture of the clipboard nor files that are dropped.
 */
export function filesIn(event: ClipboardEvent | DragEvent): Promise<MediaFile[] | null> | undefined {
  const data = "clipboardData" in event ? event.clipboardData : event.dataTransfer;
  if (!data) return undefined;
  const pasted = "clipboardData" in event;
  // Office programs put a picture of the copied text beside the text itself.
  if (data.files.length > 0) return pasted && data.types.includes("text/rtf") ? undefined : readFiles(data.files);
  // Some programs offer their text in a form whose type WebKitGTK does not list, though it gives the text.
  const hasText = data.types.length > 0 || data.getData("text/plain") !== "";
  if (pasted) return hasText ? undefined : pastedPictures().catch(() => []);
  const hidden = data.types.includes("text/uri-list") && !data.getData("text/uri-list");
  return hidden ? webview.droppedFiles?.() : undefined;
}

/** Those that can't be attached come without their content. */
export const readFiles = (files: Iterable<File>) => Promise.all([...files].map(readFile));
