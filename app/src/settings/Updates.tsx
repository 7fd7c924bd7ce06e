import { useMutation, useQuery } from "@tanstack/react-query";
import { settingsText, UpdateBox } from "@/account";
import { settingsQuery } from "@/api/settings";
import { checkForUpdate, setAutoInstall, type UpdateStatus, updateQuery } from "@/api/update";
import { Banner, Button, Card, Loaded, Row, Section, Segmented, Switch, Well } from "@/kit";
import { MINUTE_MS, SECOND_MS, timeAgo } from "@/lib/format";
import { useNow } from "@/lib/useNow";
import { releaseNotes } from "./releaseNotes";
import { useSaveSettings } from "./useSaveSettings";

const IDLE_POLL_MS = 5 * SECOND_MS;

export function Updates() {
  return (
    <Loaded
      query={useQuery(updateQuery(IDLE_POLL_MS))}
      failure="Couldn't read the update status. Try again in a moment."
    >
      {(status) => (
        <>
          <Version status={status} />
          <UpdateBox label="Update status" status={status} wording={settingsText} />
          <WhatIsNew status={status} />
          <Card>
            <AutoInstall on={!!status.autoInstall} />
            <Channel stored={status.channel || "stable"} />
          </Card>
          <p className="text-xs text-faint">
            Kovo Wenlo checks for updates every hour and never restarts while a task is running unless you say so. Every
            download is checked against its checksum and Kovo Wenlo's code signature before it is installed.
          </p>
        </>
      )}
    </Loaded>
  );
}

function Version({ status: { state, currentVersion = "", checkedAt } }: { status: UpdateStatus }) {
  const now = useNow(MINUTE_MS);
  const check = useMutation({ mutationFn: checkForUpdate });
  const checked = checkedAt ? `Checked ${timeAgo(checkedAt, now)}` : "Not checked yet";
  const button = !["checking", "downloading", "installing", "development"].includes(state) && (
    <Button busy={check.isPending} onClick={() => check.mutate()}>
      Check for updates
    </Button>
  );
  return (
    <Card>
      <Row
        title={`Kovo Wenlo ${currentVersion}`}
        hint={state === "development" ? "A development build" : checked}
        actions={button}
      />
    </Card>
  );
}

const lineLooks = {
  heading: "font-semibold not-first:mt-2",
  item: "ml-4 list-item list-disc text-soft",
  text: "text-soft",
};

function WhatIsNew({ status: { state, latest } }: { status: UpdateStatus }) {
  if (!latest?.notes || !["available", "downloading", "ready", "installing"].includes(state)) return null;
  return (
    <Section title={`What's new in ${latest.version}`}>
      <Well kind="text" className="max-h-48">
        {releaseNotes(latest.notes).map(({ kind, text }, index) => (
          <p key={index} className={lineLooks[kind]}>
            {text}
          </p>
        ))}
      </Well>
    </Section>
  );
}

function AutoInstall({ on }: { on: boolean }) {
  const change = useMutation({ mutationFn: setAutoInstall });
  const hint = on
    ? "Downloads updates and installs them when no task is running, after a minute's notice."
    : "Updates are only installed when you choose. Kovo Wenlo still checks and tells you.";
  return (
    <Row
      title="Update automatically"
      hint={hint}
      actions={<Switch label="Update automatically" checked={on} onChange={change.mutate} />}
    />
  );
}

const channels = [
  { value: "stable", label: "Stable" },
  { value: "beta", label: "Beta" },
];

function Channel({ stored }: { stored: string }) {
  const loaded = !!useQuery(settingsQuery).data;
  const save = useSaveSettings();
  const channel = (save.isPending && save.variables.UpdateChannel) || stored;
  const hint =
    channel === "beta"
      ? "Beta gets new features first and may have rough edges. Going back to Stable keeps this version until the next stable release is newer."
      : "Stable gets each release once it is ready. Choose Beta to try new features first.";
  const choose = (UpdateChannel: string) => save.mutate({ UpdateChannel });
  return (
    <Row
      title="Update channel"
      hint={hint}
      actions={
        <Segmented
          label="Update channel"
          options={channels}
          value={channel}
          disabled={!loaded || save.isPending}
          onChange={choose}
        />
      }
    >
      {save.isError && <Banner>Couldn't change the channel. Try again.</Banner>}
    </Row>
  );
}
