// The rules of the browser's socket that need no socket.
import type * as Wire from "../wire";

export interface Picture {
  header: Wire.BrowserFrameHeader;
  image: ImageBitmap;
}

const LENGTH_BYTES = 4;
const SHORTEST_FRAME_BYTES = 8;

/** After so many losses in a row. */
export const retryDelayMs = (losses: number) => Math.min(5000, 300 * 2 ** losses);

/** Undefined for a frame that makes no sense. */
export function parseFrame(data: ArrayBuffer): { header: Wire.BrowserFrameHeader; jpeg: Blob } | undefined {
  if (data.byteLength < SHORTEST_FRAME_BYTES) return undefined;
  const length = new DataView(data).getUint32(0);
  if (length === 0 || LENGTH_BYTES + length > data.byteLength) return undefined;
  try {
    const header = JSON.parse(new TextDecoder().decode(new Uint8Array(data, LENGTH_BYTES, length)));
    return { header, jpeg: new Blob([new Uint8Array(data, LENGTH_BYTES + length)], { type: "image/jpeg" }) };
  } catch {
    return undefined;
  }
}

/** Works on one item at a time. Of those that come meanwhile only the newest is kept, so no backlog builds up. */
export function newestOnly<Item>(work: (item: Item) => Promise<void>) {
  let waiting: Item | undefined;
  let busy = false;
  return async (item: Item) => {
    waiting = item;
    if (busy) return;
    busy = true;
    while (waiting !== undefined) {
      const next = waiting;
      waiting = undefined;
      await work(next).catch(() => {}); // the next one takes its place
    }
    busy = false;
  };
}
