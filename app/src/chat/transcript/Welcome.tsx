// What a task shows before its first message.
import { ArrowUpRight, Lightbulb, ShieldCheck, X } from "lucide-react";
import { useState } from "react";
import { openSettings } from "@/account";
import { Button, Card, IconButton, RowButton } from "@/kit";
import { baseName } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { useTourShowing } from "@/lib/tour";
import { permissionNames, usePermissions } from "@/permissions";
import { useTask, useTaskState } from "../run/useTask";
import { pickSuggestions } from "../wording/suggestions";

const SUGGESTIONS = pickSuggestions();

const tipsFor = (folder: string) => [
  {
    title: `It works in your ${baseName(folder) || "Desktop"} folder`,
    text: "It starts in your folder, but a command that you approve can change anything that you can. The folder button above the conversation changes it.",
  },
  {
    title: "You choose what to approve",
    text: "Reading and searching happen freely, and in “Accept edits” so do edits in your folder. Other writing, deleting or running a command asks first — once, for this session, or always.",
  },
  {
    title: "Long work runs in the background",
    text: "Background tasks keep going while you work and report back when done. Type / to see every command.",
  },
];

const ASKS_FIRST = "It asks you before anything is changed, and before it goes outside your folder.";
// The modes in which that would not be true.
const PROMISES: Partial<Record<string, string>> = {
  acceptEdits: "It edits files in your folder by itself, and asks you before it changes anything else or goes outside.",
  bypassPermissions: "In this mode it changes things without asking you, also outside your folder.",
};

export function Welcome() {
  const task = useTask();
  const mode = useTaskState((state) => state.mode);
  const touring = useTourShowing();
  const tipsDone = useStore(prefs.tipsDone);
  const promptDone = useStore(prefs.permissionsPromptDone);
  return (
    <div className="my-auto flex flex-col gap-5">
      <div>
        <h2 className="text-2xl font-semibold">What would you like done?</h2>
        <p className="mt-2 text-base text-soft">
          Describe a task and Palvo does it — files and code, the browser, other applications, the terminal, documents
          and media. {PROMISES[mode] ?? ASKS_FIRST}
        </p>
      </div>
      <div role="group" aria-label="Suggested tasks" className="-mx-2.5">
        {SUGGESTIONS.map((text) => (
          <RowButton key={text} icon={ArrowUpRight} title={text} onClick={() => task.propose(text)}>
            {text}
          </RowButton>
        ))}
      </div>
      {!touring && !tipsDone && <Tips />}
      {!touring && !promptDone && <PermissionsPrompt />}
    </div>
  );
}

function Tips() {
  const [at, setAt] = useState(0);
  const tips = tipsFor(useTaskState((state) => state.folder));
  const isLast = at === tips.length - 1;
  const finish = () => prefs.tipsDone.set(true);
  return (
    <Card kind="padded" role="region" aria-label="Palvo tips" className="flex gap-2.5">
      <Lightbulb className="mt-0.5 text-soft" />
      <div className="min-w-0 flex-1">
        <div aria-live="polite">
          <h3 className="font-semibold">{tips[at]?.title}</h3>
          <p className="mt-0.5 min-h-10 text-soft">{tips[at]?.text}</p>
        </div>
        <div className="mt-2 flex items-center gap-1.5">
          <span className="mr-auto text-xs text-faint tabular-nums">{`${at + 1} / ${tips.length}`}</span>
          <Button kind="quiet" size="small" onClick={finish}>
            Skip
          </Button>
          {at > 0 && (
            <Button kind="quiet" size="small" onClick={() => setAt(at - 1)}>
              Back
            </Button>
          )}
          <Button size="small" onClick={isLast ? finish : () => setAt(at + 1)}>
            {isLast ? "Got it" : "Next"}
          </Button>
        </div>
      </div>
    </Card>
  );
}

function PermissionsPrompt() {
  const { state, missing } = usePermissions({ poll: false });
  const dismiss = () => prefs.permissionsPromptDone.set(true);
  if (missing.length === 0 || state?.platform === "Linux") return null; // Linux has no switches for them
  return (
    <Card kind="padded" role="region" aria-label="Let Palvo use this computer" className="flex gap-2.5">
      <ShieldCheck className="mt-0.5 text-soft" />
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">Let Palvo use this computer</h3>
        <p className="mt-0.5 text-soft">
          Allow {permissionNames(missing)} so it can work in other apps for you. The web works without{" "}
          {missing.length > 1 ? "them" : "it"}.
        </p>
        <div className="mt-3 flex gap-1.5">
          <Button size="small" onClick={() => openSettings("permissions")}>
            Set up
          </Button>
          <Button kind="quiet" size="small" onClick={dismiss}>
            Not now
          </Button>
        </div>
      </div>
      <IconButton icon={X} size="small" label="Dismiss" onClick={dismiss} className="-mt-1 -mr-1" />
    </Card>
  );
}
