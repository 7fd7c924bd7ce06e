// The foot of the sidebar.
import { useQuery } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { BookOpen, Compass, Gauge, KeyRound, LogOut, Settings } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { billingQuery, type User, workspacesQuery } from "@/api/account";
import { cache } from "@/api/cache";
import { Avatar, IconButton, Kbd, Menu, MenuItem, MenuNote, MenuSeparator, type OpenerProps } from "@/kit";
import { addresses } from "@/lib/addresses";
import { keyHint } from "@/lib/keys";
import { replayTour } from "@/lib/tour";
import { useEver } from "@/lib/useDelay";
import { SignOutQuestion } from "./SignOutQuestion";
import { openSettings } from "./settingsDialog";
import { isLocalUser, useUser } from "./user";
import { workspaceName } from "./workspace";

/** "Personal · Standard"; nothing until both are known, so that it does not come in two steps. */
function useWorkspaceLine(user: User | null | undefined) {
  const enabled = !!user && !isLocalUser(user);
  const workspaces = useQuery({ ...workspacesQuery, enabled }).data;
  const billing = useQuery({ ...billingQuery, enabled });
  const billingKnown = useEver(!billing.isPending);

  // The command line can choose another workspace too, and the plan is the workspace's.
  const selected = workspaces?.selected_workspace_id;
  const lastSelected = useRef(selected);
  useEffect(() => {
    if (lastSelected.current !== undefined && lastSelected.current !== selected) cache.resetQueries(billingQuery);
    lastSelected.current = selected;
  }, [selected]);

  if (isLocalUser(user)) return <span className="block text-xs text-faint">Your own cloud</span>;
  if (!workspaces || !billingKnown) return null;
  const name = workspaceName(workspaces);
  const plan = billing.data?.account?.tier_name;
  return (
    <span className="flex text-xs whitespace-pre text-faint">
      <span title={name} className="truncate">
        {name}
      </span>
      {name && plan && " · "}
      {plan}
    </span>
  );
}

export function AccountRow() {
  const { user } = useUser();
  const navigate = useNavigate();
  const [signingOut, setSigningOut] = useState(false);
  const workspaceLine = useWorkspaceLine(user);
  const name = user?.name?.trim() || user?.email || "Account";
  const hasAccount = !isLocalUser(user);

  const button = (props: OpenerProps) => (
    <button type="button" {...props} className="row relative h-11 min-w-0 flex-1 px-1">
      <span className="sr-only">Account menu</span>
      <Avatar name={name} picture={user?.avatarurl} />
      <span className="min-w-0">
        <span title={name} className="block truncate font-medium text-ink">
          {name}
        </span>
        {workspaceLine}
      </span>
    </button>
  );

  return (
    <div className="flex items-center gap-1 p-2">
      <Menu above width={248} label="Account" button={button}>
        <MenuNote>
          <span className="block truncate text-sm text-ink">{user?.email || name}</span>
          {workspaceLine}
        </MenuNote>
        <MenuSeparator />
        <MenuItem icon={Settings} aside={<Kbd keys="Mod+," />} onClick={() => openSettings()}>
          Settings
        </MenuItem>
        <MenuItem icon={Gauge} onClick={() => navigate({ to: "/console" })}>
          {hasAccount ? "Usage and billing" : "Usage"}
        </MenuItem>
        <MenuItem icon={Compass} onClick={replayTour}>
          Welcome tour
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={BookOpen} onClick={() => openSettings("help")}>
          Documentation
        </MenuItem>
        {hasAccount && (
          <>
            <MenuItem icon={KeyRound} href={addresses.apiKeys}>
              Get API keys
            </MenuItem>
            <MenuSeparator />
            <MenuItem icon={LogOut} onClick={() => setSigningOut(true)}>
              Log out
            </MenuItem>
          </>
        )}
      </Menu>
      <IconButton
        data-tour-target="settings"
        icon={Settings}
        label="Settings"
        title={`Settings (${keyHint("Mod+,")})`}
        onClick={() => openSettings()}
        className="mr-0.5"
      />
      {signingOut && <SignOutQuestion onClose={() => setSigningOut(false)} />}
    </div>
  );
}
