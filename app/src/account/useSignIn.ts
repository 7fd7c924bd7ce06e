// Signing in happens in the person's browser; the page opens it there and asks until it has happened.
import { useEffect, useEffectEvent, useState } from "react";
import { fetchSignInAddress } from "@/api/account";
import { ApiError } from "@/api/request";
import { SECOND_MS } from "@/lib/format";
import { openOutside } from "@/lib/native";
import { useUser } from "./user";

interface Waiting {
  everyMs: number;
  limitMs: number;
  onTimeOut(): void;
}

/** While `waiting`, asks who is signed in: at once, at each tick and at each return to the window. */
export function useWaitForSignIn(waiting: boolean, { everyMs, limitMs, onTimeOut }: Waiting) {
  const { refetch } = useUser();
  const timeOut = useEffectEvent(onTimeOut);

  useEffect(() => {
    if (!waiting) return;
    let current = true;
    // Joins a question that is under way.
    const ask = () => refetch({ cancelRefetch: false });
    const ticks = setInterval(ask, everyMs);
    const limit = setTimeout(async () => !(await ask()).data && current && timeOut(), limitMs);
    window.addEventListener("focus", ask);
    ask();
    return () => {
      current = false;
      clearInterval(ticks);
      clearTimeout(limit);
      window.removeEventListener("focus", ask);
    };
  }, [waiting, everyMs, limitMs, refetch]);
}

function whyNot(error: unknown): string {
  if (!(error instanceof ApiError) || error.status === 0) {
    return "Could not reach Orvanta. Check your connection and try again — signing in needs the network once.";
  }
  if (error.status === 503) {
    return "The Orvanta account service is not responding. Your connection is fine — this is on our side. Please try again shortly.";
  }
  return `Sign-in is unavailable (the account service returned ${error.status}). This is a server-side problem, not your connection.`;
}

export function useSignIn() {
  const { user, refetch } = useUser();
  const [state, setState] = useState<{ step: "idle" | "busy" | "awaiting"; error?: string }>({ step: "idle" });
  const error =
    "Still not signed in. If the browser showed an error, try again — approval sometimes fails on the first attempt.";
  useWaitForSignIn(state.step === "awaiting" && !user, {
    everyMs: 3 * SECOND_MS,
    limitMs: 120 * SECOND_MS,
    onTimeOut: () => setState({ step: "idle", error }),
  });

  async function signIn() {
    setState({ step: "busy" });
    try {
      const address = await fetchSignInAddress();
      address.searchParams.set("launch", "true");
      openOutside(address.href);
      setState({ step: "awaiting" });
    } catch (error) {
      setState({ step: "idle", error: whyNot(error) });
      refetch(); // there is no address either for someone who is signed in by now
    }
  }

  function finished() {
    setState({ step: "idle" });
    refetch();
  }

  return { ...state, signIn, finished };
}
