import { useState } from "react";
import { errorText } from "./format";

/** The changes of a view that has one line for what went wrong last. */
export function useAttempts() {
  const [error, setError] = useState<string>();
  const [pending, setPending] = useState(0);

  /** Whether it succeeded. */
  async function attempt(change: () => Promise<unknown>): Promise<boolean> {
    setError(undefined);
    setPending((count) => count + 1);
    try {
      await change();
      return true;
    } catch (error) {
      setError(errorText(error));
      return false;
    } finally {
      setPending((count) => count - 1);
    }
  }

  return { error, busy: pending > 0, attempt };
}
