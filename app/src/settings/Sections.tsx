// The short sections.
import { useQuery } from "@tanstack/react-query";
import { Monitor, Moon, Sun } from "lucide-react";
import { useState } from "react";
import { closeSettings, displayName, isLocalUser, SignOutQuestion, useIsLocalUser, useUser } from "@/account";
import { walletQuery } from "@/api/account";
import { settingsQuery } from "@/api/settings";
import { versionQuery } from "@/api/update";
import { Avatar, Banner, Button, Card, ExternalLink, Loaded, Loading, Row, Segmented, Toggles } from "@/kit";
import { addresses } from "@/lib/addresses";
import { errorText } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { replayTour } from "@/lib/tour";
import { Guides } from "./Guides";
import { useSaveSettings } from "./useSaveSettings";

export function Account() {
  const { user, isLoading } = useUser();
  const local = isLocalUser(user);
  const wallet = useQuery({ ...walletQuery, enabled: !!user && !local }).data;
  const [signingOut, setSigningOut] = useState(false);
  if (isLoading) return <Loading />;

  const name = user ? displayName(user) : "Signed in";
  const details = [user?.email, wallet?.signedIn && `wallet $${wallet.balanceDollars}`].filter(Boolean).join(" · ");
  const buttons = (
    <>
      <ExternalLink kind="plain" href={addresses.billing}>
        Manage billing
      </ExternalLink>
      <Button kind="quiet" onClick={() => setSigningOut(true)}>
        Log out
      </Button>
    </>
  );
  return (
    <>
      <Card>
        <Row
          leading={<Avatar size="large" name={name} picture={user?.avatarurl} />}
          title={name}
          hint={local ? "Palvo works with your own cloud, so there is no account to sign in to." : details}
          actions={!local && buttons}
        />
      </Card>
      {signingOut && <SignOutQuestion onClose={() => setSigningOut(false)} />}
    </>
  );
}

const homeViews = [
  { value: "agent", label: "Palvo" },
  { value: "console", label: "Console" },
];

export function General() {
  const save = useSaveSettings();
  const openOn = (view: string) => save.mutate({ LastHomeView: view });
  return (
    <Loaded query={useQuery(settingsQuery)} failure="Failed to load settings">
      {({ LastHomeView }) => (
        <>
          <Card>
            <Row
              title="Open on startup"
              hint="What opens when the app starts."
              actions={
                <Toggles
                  label="Open on startup"
                  options={homeViews}
                  pressed={[LastHomeView === "console" ? "console" : "agent"]}
                  onPress={openOn}
                />
              }
            />
          </Card>
          {save.isError && <Banner>{errorText(save.error)}</Banner>}
          <Button className="self-start" onClick={() => openOn("agent")}>
            Reset to defaults
          </Button>
        </>
      )}
    </Loaded>
  );
}

const themes = [
  { value: "system", label: "System", icon: Monitor },
  { value: "light", label: "Light", icon: Sun },
  { value: "dark", label: "Dark", icon: Moon },
] as const;

export function Appearance() {
  const choice = <Segmented label="Theme" options={themes} value={useStore(prefs.theme)} onChange={prefs.theme.set} />;
  return (
    <Card>
      <Row title="Theme" hint="System follows your computer's light or dark setting." actions={choice} />
    </Card>
  );
}

export function Help() {
  const version = useQuery(versionQuery).data;
  const local = useIsLocalUser();

  function showTour() {
    closeSettings();
    replayTour();
  }

  return (
    <>
      <Card>
        <Row
          title="Welcome tour"
          hint="A short walk through every part of the app."
          actions={<Button onClick={showTour}>Show again</Button>}
        />
        {!local && (
          <Row
            title="API keys"
            hint="Keys for calling Orvanta models from your own code."
            actions={
              <ExternalLink kind="plain" href={addresses.apiKeys}>
                Get keys
              </ExternalLink>
            }
          />
        )}
      </Card>
      <h3 className="font-semibold">Documentation</h3>
      <Guides />
      <p className="text-xs text-faint">Kovo Wenlo {version}</p>
    </>
  );
}
