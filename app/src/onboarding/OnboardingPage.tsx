// The first start: an introduction, an account, the computer's permissions.
import { useMutation } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { Hand, Lock, Plug, Shuffle } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { isLocalUser, Starting, useEngineSilent, useUser, useWaitForSignIn } from "@/account";
import { fetchSignInAddress } from "@/api/account";
import { saveSettings } from "@/api/settings";
import { Banner, Button, Screen, Skeleton, Tile } from "@/kit";
import { MINUTE_MS, SECOND_MS } from "@/lib/format";
import { native, openOutside } from "@/lib/native";
import { prefs } from "@/lib/prefs";
import { PermissionList, usePermissions } from "@/permissions";
import { ONBOARDING_VERSION } from "./version";

export default function OnboardingPage() {
  const [introduced, setIntroduced] = useState(false);
  const { user } = useUser();
  const silent = useEngineSilent();

  useEffect(() => {
    native.setOnboardingWindow?.(true);
    return () => void native.setOnboardingWindow?.(false);
  }, []);

  if (silent) return <Starting />; // the words differ for those with a cloud of their own
  if (!introduced) return <Intro onContinue={() => setIntroduced(true)} />;
  return user ? <AllowPermissions /> : <Welcome />;
}

// Of the cloud that answers. We can promise nothing for somebody else's.
const clouds = {
  orvanta: {
    lead: "An agent that works on your computer, powered by Orvanta cloud models — nothing to download or set up.",
    data: "Your prompt data is never logged or trained on.",
  },
  local: {
    lead: "An agent that works on your computer, powered by the models of your own cloud.",
    data: "Your prompts go to the cloud that you set up, not to Orvanta.",
  },
  practice: {
    lead: "An agent that works on your computer. For now a practice cloud answers, with no model behind it.",
    data: "Your prompts stay on this computer until you set up a cloud.",
  },
};

const points = [
  { icon: Hand, title: "Hand off real work", text: "Palvo does the task: files, browser, terminal and desktop." },
  { icon: Shuffle, title: "Easily switch models", text: "Swap between frontier cloud models in one click." },
  { icon: Plug, title: "Connect your services", text: "Add connections so Palvo can use the tools you work in." },
  { icon: Lock, title: "Your data stays yours" },
];

function Intro({ onContinue }: { onContinue(): void }) {
  const { user } = useUser();
  const cloud = user?.plan === "practice" ? clouds.practice : isLocalUser(user) ? clouds.local : clouds.orvanta;
  return (
    <Screen
      size="wide"
      title="Welcome to Kovo Wenlo!"
      lead={cloud.lead}
      picture={<img src="/hello.png" alt="Kovo Wenlo waving" className="h-24" />}
    >
      <ul className="my-3 grid gap-x-8 gap-y-6 text-left sm:grid-cols-2">
        {points.map((point) => (
          <li key={point.title} className="flex gap-3">
            <Tile icon={point.icon} />
            <div>
              <h2 className="font-semibold">{point.title}</h2>
              <p className="text-soft">{point.text ?? cloud.data}</p>
            </div>
          </li>
        ))}
      </ul>
      <Button kind="primary" size="large" className="w-56 self-center" onClick={onContinue}>
        Continue
      </Button>
    </Screen>
  );
}

function Welcome() {
  const [timedOut, setTimedOut] = useState(false);
  const start = useMutation({
    async mutationFn(way: "sign-in" | "sign-up") {
      setTimedOut(false);
      const address = await fetchSignInAddress();
      if (way === "sign-up") address.searchParams.set("signup", "true");
      openOutside(address.href);
    },
    onError: (error) => console.warn("Failed to start sign in:", error),
  });
  const waiting = start.isSuccess && !timedOut;
  useWaitForSignIn(waiting, { everyMs: SECOND_MS, limitMs: 5 * MINUTE_MS, onTimeOut: () => setTimedOut(true) });

  // This screen goes when the person is signed in, and they are still in their browser then.
  const comeForward = useEffectEvent(() => waiting && native.activateKovoWenlo?.());
  useEffect(() => () => void comeForward(), []);

  const busy = start.isPending || waiting;
  const signIn = (
    <Button kind="quiet" onClick={() => start.mutate("sign-in")}>
      Sign in
    </Button>
  );
  return (
    <Screen
      title="Create an account"
      lead="Kovo Wenlo runs on Orvanta cloud models, so it needs an account — usage is billed to it."
      bar={signIn}
    >
      <Button kind="primary" size="large" busy={busy} onClick={() => start.mutate("sign-up")}>
        {busy ? "Finish in your browser…" : "Sign up"}
      </Button>
      {start.isError && <Banner className="text-left">Unable to start sign in. Please try again.</Banner>}
      {timedOut && <Banner className="text-left">Connection is taking longer than expected. Please try again.</Banner>}
      <p className="text-xs text-faint">Your data is never logged or trained on.</p>
    </Screen>
  );
}

function AllowPermissions() {
  const navigate = useNavigate();
  const { state, missing, failed } = usePermissions();
  const {
    mutate: finish,
    isPending,
    isError,
  } = useMutation({
    mutationFn: () => saveSettings({ OnboardingVersion: ONBOARDING_VERSION }),
    onSuccess: () => navigate({ to: "/agent", replace: true }),
    onError: (error) => console.warn("Failed to save onboarding state:", error),
  });

  const nothingToAsk = state ? state.permissions.length === 0 : failed;
  useEffect(() => {
    if (nothingToAsk) finish();
  }, [nothingToAsk, finish]);

  function leave() {
    prefs.permissionsPromptDone.set(true);
    if (!isPending) finish();
  }

  const linux = state?.platform === "Linux";
  const needs = linux ? "a few things from your desktop" : "your Mac's permission";
  const works = "work in other apps for you — fill in a spreadsheet, click through a settings window";
  const lead =
    missing.length > 0
      ? `To ${works} — Palvo needs ${needs}. Give it now, or later when a task needs it.`
      : `Palvo can ${works}. All that it needs for that is allowed.`;
  const retry = (
    <Button kind="quiet" size="small" onClick={() => finish()}>
      Try again
    </Button>
  );
  return (
    <Screen size="wide" picture={null} title="Let Palvo use this computer" lead={state && lead}>
      {!nothingToAsk &&
        (state ? <PermissionList label="Permissions to allow" state={state} /> : <Skeleton className="h-56" />)}
      {missing.length > 0 && (
        <p className="text-xs text-balance text-faint">
          {linux
            ? "Each one says what to install; Allow turns assistive technologies on."
            : "System Settings opens at the right switch and may ask for your password."}{" "}
          This page updates by itself when you come back. You can change these any time in Settings → Permissions.
        </p>
      )}
      <div className="flex justify-center gap-2">
        {(!state || missing.length > 0) && (
          <Button kind="quiet" size="large" onClick={leave}>
            Set up later
          </Button>
        )}
        <Button kind="primary" size="large" busy={isPending} onClick={leave}>
          Continue
        </Button>
      </div>
      {isError && (
        <Banner action={retry} className="text-left">
          Unable to save setup. Please try again.
        </Banner>
      )}
    </Screen>
  );
}
