import { useNavigate } from "@tanstack/react-router";
import { prefs } from "./prefs";

/** Shows the chat with this text in its composer. The person sends it. */
export function useHandOver() {
  const navigate = useNavigate();
  return (prompt: string) => {
    prefs.pendingPrompt.set(prompt);
    navigate({ to: "/agent" });
  };
}
