import { useEffect, useState } from "react";
import { readScreen } from "@/api/task/screen";
import { SECOND_MS } from "@/lib/format";

/** The screen as a JPEG in Base64, while `live`. An error keeps the last picture. */
export function useLiveFrame(chatId: string | undefined, live: boolean) {
  const [view, setView] = useState<{ frame?: string; error?: string }>({});

  useEffect(() => {
    if (!live) return;
    const stop = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function poll() {
      const answer = await readScreen(chatId, stop.signal).catch(() => undefined); // the next one may come
      if (stop.signal.aborted) return;
      if (answer) setView((before) => ({ frame: answer.frame || before.frame, error: answer.error }));
      timer = setTimeout(poll, SECOND_MS);
    }
    poll();
    return () => {
      stop.abort();
      clearTimeout(timer);
      setView({});
    };
  }, [chatId, live]);

  return view;
}
