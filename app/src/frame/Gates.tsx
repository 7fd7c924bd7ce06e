// What stands in front of every page: each gate shows its children, or a screen in their place.
import { useQuery } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { requiredText, SignInButtons, Starting, UpdateBox, useEngineSilent, useIsLocalUser, useUser } from "@/account";
import { complianceQuery } from "@/api/account";
import { updateQuery } from "@/api/update";
import { Button, Card, ExternalLink, Screen } from "@/kit";
import { addresses } from "@/lib/addresses";
import { SECOND_MS } from "@/lib/format";

interface GateProps {
  children: ReactNode;
}

const UPDATE_POLL_MS = 5 * SECOND_MS;

function Aside({ title, children }: GateProps & { title: string }) {
  return (
    <Card kind="padded" className="text-left">
      <h2 className="font-semibold">{title}</h2>
      <div className="mt-0.5 grid gap-2 text-soft">{children}</div>
    </Card>
  );
}

export function UpdateGate({ children }: GateProps) {
  const status = useQuery(updateQuery(UPDATE_POLL_MS)).data;
  if (!status?.required) return children;
  const { message, minimumVersion } = status.required;
  return (
    <Screen role="alertdialog" title="Update required" lead={message}>
      <UpdateBox label="Update status" status={status} wording={requiredText} />
      <p className="text-xs text-faint">
        This is Kovo Wenlo {status.currentVersion}
        {minimumVersion && `; ${minimumVersion} or newer is needed`}.
      </p>
    </Screen>
  );
}

export function SignInGate({ children }: GateProps) {
  const { user } = useUser();
  const silent = useEngineSilent();
  if (silent) return <Starting />;
  if (user !== null) return children; // while only the account service fails, chats work
  return (
    <Screen
      title="Sign in to continue"
      lead="Kovo Wenlo runs on Orvanta cloud models, billed to your Orvanta account. Signing in links this device to that account, so Palvo and your connected apps can use them."
    >
      <SignInButtons />
      <Aside title="Already have an Orvanta account?">
        Use it — this links your machine to the account you already have. You are not creating a second one.
      </Aside>
      <p className="text-xs text-faint">
        By signing in you agree to the <ExternalLink href={addresses.terms}>Terms of Service</ExternalLink> and{" "}
        <ExternalLink href={addresses.privacy}>Privacy Policy</ExternalLink>.
      </p>
    </Screen>
  );
}

export function ComplianceGate({ children }: GateProps) {
  const { data, isError, isFetching, refetch } = useQuery({ ...complianceQuery, enabled: !useIsLocalUser() });
  if (!data || data.ok || isError) return children;
  // Only failed reports have a deadline: without one the organisation is blocked, and no network helps.
  if (!data.deadlineAt) return <Screen title="Kovo Wenlo is switched off here" lead={data.reason} />;
  return (
    <Screen title="Cannot reach Orvanta" lead={data.reason}>
      <Aside title="On a restricted or air-gapped network?">
        <p>
          Ask whoever administers it to allow outbound HTTPS to Orvanta. The usage report itself carries only usage
          counts and your hardware class — never your prompts, your files, or anything a model produced.
        </p>
        <p>
          Reporting has been failing since before{" "}
          {new Date(data.deadlineAt).toLocaleString([], { dateStyle: "medium", timeStyle: "short" })}.
        </p>
      </Aside>
      <Button kind="primary" size="large" busy={isFetching} onClick={() => refetch()}>
        Try again
      </Button>
    </Screen>
  );
}
