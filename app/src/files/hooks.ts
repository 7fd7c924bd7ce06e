// What the viewers share.
import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";

/**
 * Reads once; a `key` on the component reads anew. No query: a document is large, and must be neither kept after
 * its viewer has gone nor swapped under the person who reads it. The signal also tells when to free what was made.
 */
export function useReading<Data>(read: (signal: AbortSignal) => Promise<Data>) {
  const [outcome, setOutcome] = useState<{ data?: Data; error?: unknown }>({});
  const start = useEffectEvent(read);

  useEffect(() => {
    const stop = new AbortController();
    start(stop.signal).then(
      (data) => stop.signal.aborted || setOutcome({ data }),
      (error) => stop.signal.aborted || setOutcome({ error: error ?? new Error() }),
    );
    return () => stop.abort();
  }, []);

  return outcome;
}

/** An address for the bytes, valid until the signal. */
function objectAddress(blob: Blob, signal: AbortSignal): string {
  signal.throwIfAborted();
  const address = URL.createObjectURL(blob);
  signal.addEventListener("abort", () => URL.revokeObjectURL(address));
  return address;
}

/** As an address of the page's own origin, an SVG that is opened by itself would run its scripts with our cookie. */
export async function pictureAddress(blob: Blob, signal: AbortSignal): Promise<string> {
  if (blob.type !== "image/svg+xml") return objectAddress(blob, signal);
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** The inner size of the element that gets `ref`; 0 until it is measured. */
export function useViewSize() {
  const [element, ref] = useState<HTMLElement | null>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });

  useLayoutEffect(() => {
    if (!element) return;
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight });
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [element]);

  return { ref, element, ...size };
}
