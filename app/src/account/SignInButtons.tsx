import { useQuery } from "@tanstack/react-query";
import { modelPoolQuery } from "@/api/models";
import { Banner, Button } from "@/kit";
import { useSignIn } from "./useSignIn";

const labels = {
  idle: "Sign in with Orvanta",
  busy: "Opening your browser…",
  awaiting: "Waiting for approval in the browser…",
};

/** The whole of signing in, with its errors. */
export function SignInButtons() {
  const { step, error, signIn, finished } = useSignIn();
  // A key without its address sends people here, who have no account.
  const reason = useQuery(modelPoolQuery).data?.reason;
  return (
    <div className="flex w-full flex-col gap-2">
      <Button kind="primary" size="large" busy={step !== "idle"} onClick={signIn}>
        {labels[step]}
      </Button>
      {step === "awaiting" && (
        <Button kind="quiet" onClick={finished}>
          I have finished signing in
        </Button>
      )}
      {(error || reason) && <Banner className="text-left">{error || reason}</Banner>}
    </div>
  );
}
