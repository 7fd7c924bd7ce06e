// The pictures and recordings of steps. Only what the server itself keeps is ever loaded.
import type { AssistantEventMedia, StoreFile } from "../wire";

export type Media = Required<AssistantEventMedia>;

const ROUTE = "/api/v1/agent/media/";
const TYPES = new Map(
  Object.entries({
    jpg: "image/jpeg",
    png: "image/png",
    gif: "image/gif",
    webp: "image/webp",
    mp4: "video/mp4",
    webm: "video/webm",
    mp3: "audio/mpeg",
    wav: "audio/wav",
  }),
);

function named(prefix: string, text = ""): Media[] {
  const name = text.startsWith(prefix) ? text.slice(prefix.length) : "";
  const type = TYPES.get(/^[0-9a-f]{32}\.(\w+)$/.exec(name)?.[1] ?? "");
  return type ? [{ type, url: ROUTE + name }] : [];
}

/** How the server is told of a picture that it keeps; undefined for any other. */
export const keptName = (url: string) => (url.startsWith(ROUTE) ? `media:${url.slice(ROUTE.length)}` : undefined);

export const eventMedia = (media: AssistantEventMedia[] = []) => media.flatMap(({ url }) => named(ROUTE, url));

export const storedMedia = (files: StoreFile[] = []) => files.flatMap(({ filename }) => named("media:", filename));
