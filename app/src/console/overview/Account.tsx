// Who pays, with what, and how much so far.
import { useMutation, useQuery } from "@tanstack/react-query";
import { ShieldAlert } from "lucide-react";
import { useState } from "react";
import { displayName, isRevoked, useUser, workspaceName } from "@/account";
import { fetchSignInAddress, selectWorkspace, type Workspaces, workspacesQuery } from "@/api/account";
import { usageSummaryQuery } from "@/api/spend";
import {
  Avatar,
  Badge,
  Banner,
  Button,
  Card,
  Empty,
  ExternalLink,
  Figure,
  Loaded,
  Progress,
  Row,
  SelectButton,
  Skeleton,
} from "@/kit";
import { addresses } from "@/lib/addresses";
import { errorText } from "@/lib/format";
import { openOutside } from "@/lib/native";
import { balanceText, dollars, percentText, periodText, shareOf } from "../numbers";
import { recentSpend, type Standing, totalSpend } from "./figures";
import { useStanding } from "./useStanding";
import { currentWorkspace, WorkspaceSwitcher } from "./WorkspaceSwitcher";

const CREDIT_MARKED_FROM = 90;
const CAP_MARKED_FROM = 80;

export function Account() {
  const { user } = useUser();
  const { billing, standing } = useStanding();
  const workspaces = useQuery(workspacesQuery).data;
  const [switching, setSwitching] = useState(false);
  if (billing.isSuccess && !standing.signedIn) return <NotApproved />;

  const name = user ? displayName(user) : "";
  const workspaceButton = workspaces?.signed_in && workspaces.workspaces.length > 0 && (
    <>
      {currentWorkspace(workspaces)?.is_default && <Badge kind="fact">default</Badge>}
      <SelectButton
        title="Switch workspace"
        aria-expanded={switching}
        className="max-w-56!"
        onClick={() => setSwitching(!switching)}
      >
        {workspaceName(workspaces) || "Workspace"}
      </SelectButton>
    </>
  );
  return (
    <section aria-label="Account" className="flex flex-col gap-3">
      <Card>
        <Row
          leading={<Avatar size="large" name={name} picture={user?.avatarurl} />}
          title={name}
          hint={user?.email}
          actions={workspaceButton}
        />
        {switching && workspaces && <WorkspaceSwitcher workspaces={workspaces} onDone={() => setSwitching(false)} />}
        <div className="grid @xl:grid-cols-2 @max-xl:divide-y @xl:divide-x">
          <div className="flex min-w-0 flex-col gap-3 px-5 py-4">
            {standing.postpaid ? <CreditLine {...standing} /> : standing.wallet && <Wallet {...standing} />}
            <Loaded
              query={billing}
              loading={standing.wallet ? false : undefined}
              failure="Billing could not load just now."
            >
              {() => null}
            </Loaded>
          </div>
          <SpendSoFar />
        </div>
      </Card>
      {workspaces && isRevoked(workspaces) && <Revoked {...workspaces} />}
      {standing.low && <LowBalance {...standing} />}
    </section>
  );
}

function NotApproved() {
  const approve = useMutation({ mutationFn: async () => openOutside((await fetchSignInAddress()).href) });
  const button = (
    <Button kind="primary" busy={approve.isPending} onClick={() => approve.mutate()}>
      Approve this device
    </Button>
  );
  return (
    <Card>
      <Empty icon={ShieldAlert} title="This device is not approved for cloud" action={button}>
        Approve it in the browser to use Orvanta models and web search, billed per token from your wallet.
        {approve.error && <Banner className="mt-3 text-left">{errorText(approve.error)}</Banner>}
      </Empty>
    </Card>
  );
}

function BillingLink({ kind = "plain", children }: { kind?: "plain" | "quiet"; children: string }) {
  return (
    <ExternalLink kind={kind} size="small" href={addresses.billing}>
      {children}
    </ExternalLink>
  );
}

function Wallet({ wallet, balanceCents, currency }: Standing) {
  const exact = wallet?.balance_dollars ? `$${wallet.balance_dollars}` : dollars(balanceCents);
  return (
    <>
      <Figure label="Wallet balance" value={<span title={exact}>{balanceText(balanceCents, currency)}</span>} />
      <div className="mt-auto flex flex-wrap gap-1.5">
        <BillingLink>Add funds</BillingLink>
        <BillingLink kind="quiet">Manage billing</BillingLink>
      </div>
    </>
  );
}

function CreditLine({ account: { outstanding_cents: owed = 0, credit_limit_cents: limit = 0, suspended } }: Standing) {
  const used = shareOf(owed, limit);
  return (
    <>
      <div className="flex items-start justify-between gap-2">
        <Figure label="Credit line" value={dollars(owed)} note={`owed of ${dollars(limit)}`} />
        {suspended ? <Badge tone="danger">Suspended</Badge> : <Badge kind="fact">invoiced monthly</Badge>}
      </div>
      <Progress label="Credit used" percent={used} tone={used >= CREDIT_MARKED_FROM ? "attention" : "accent"} />
      <div className="mt-auto">
        <BillingLink>Invoices & billing</BillingLink>
      </div>
    </>
  );
}

function SpendSoFar() {
  const { standing, money } = useStanding();
  const query = useQuery(usageSummaryQuery);
  const summary = query.data?.signed_in ? query.data : undefined;
  const total = summary && totalSpend(summary);
  const recent = recentSpend(summary?.savings?.by_day ?? [], Date.now());
  const shown = recent?.month ?? total;
  const period = periodText(summary?.period);
  const whose = summary?.scope === "kovo-wenlo" ? "Kovo Wenlo spend" : "Workspace spend";
  const { capUsed, capCents } = standing;

  const paid = shown && (
    <>
      {money(shown.paid)} <span className="text-sm font-normal tracking-normal text-soft">paid</span>
    </>
  );
  return (
    <div className="flex min-w-0 flex-col gap-1 px-5 py-4 text-xs text-faint tabular-nums">
      {query.isFetched || query.data ? (
        <Figure
          label={shown ? `${whose} · ${recent ? "this month" : period}` : whose}
          value={paid ?? "—"}
          className="text-ink"
        />
      ) : (
        <Skeleton className="h-12" />
      )}
      {shown && shown.saved > 0 && (
        <p className="text-accent">
          {money(shown.saved)} saved ({percentText(shown.percent)}) off the standard {money(shown.standard)}
        </p>
      )}
      {recent && total && (
        <p>
          Last 7 days {money(recent.week.paid)} · {summary.period === "all" ? "All time" : `In ${period}`}{" "}
          {money(total.paid)}
        </p>
      )}
      {capUsed !== undefined && (
        <>
          <Progress
            label="Workspace limit"
            percent={capUsed}
            tone={capUsed >= CAP_MARKED_FROM ? "attention" : "accent"}
            className="mt-2"
          />
          <p>
            Workspace limit: {Math.round(capUsed)}% of {dollars(capCents)} this month, every app and key
            {capUsed >= CAP_MARKED_FROM && " · cloud requests stop at the limit"}
          </p>
        </>
      )}
    </div>
  );
}

function Revoked({ selected_workspace_name: name }: Workspaces) {
  const toDefault = useMutation({ mutationFn: () => selectWorkspace({ id: "", name: "" }) });
  const button = (
    <Button kind="quiet" size="small" busy={toDefault.isPending} onClick={() => toDefault.mutate()}>
      Switch back to your default workspace
    </Button>
  );
  return (
    <Banner action={button}>
      You no longer have access to {name || "the selected workspace"}. {toDefault.error?.message}
    </Banner>
  );
}

function LowBalance({ wallet = {}, balanceCents }: Standing) {
  const {
    auto_topup_enabled: topsUp,
    auto_topup_amount_cents: amount = 0,
    auto_topup_threshold_cents: below = 0,
  } = wallet;
  const links = (
    <>
      <BillingLink kind="quiet">Add funds</BillingLink>
      {!topsUp && <BillingLink kind="quiet">Set up auto top-up</BillingLink>}
    </>
  );
  return (
    <Banner tone="attention" title={`Balance low — ${dollars(balanceCents)} left`} action={links}>
      Cloud requests stop at $0.{" "}
      {topsUp ? `Auto top-up adds ${dollars(amount)} below ${dollars(below)}.` : "Auto top-up is off."}
    </Banner>
  );
}
