import { useQuery } from "@tanstack/react-query";
import { Outlet, useMatch } from "@tanstack/react-router";
import { Suspense } from "react";
import { WorkspaceRevoked } from "@/account";
import { settingsQuery } from "@/api/settings";
import { Button, Notices, Screen } from "@/kit";
import { errorText } from "@/lib/format";
import { ComplianceGate, SignInGate, UpdateGate } from "./Gates";
import { Layout } from "./Layout";
import { Tour } from "./Tour";

export function Root() {
  useQuery(settingsQuery);
  const onboarding = useMatch({ from: "/onboarding", shouldThrow: false, select: () => true });
  // The start page only leads elsewhere, so it is shown only when that has failed.
  const startFailure = useMatch({ from: "/", shouldThrow: false, select: ({ error }) => error });
  if (startFailure) return <AppError error={startFailure} />;
  return (
    <UpdateGate>
      {onboarding ? (
        <Suspense>
          <Outlet />
        </Suspense>
      ) : (
        <SignInGate>
          <ComplianceGate>
            <Layout />
            <Tour />
            <WorkspaceRevoked />
          </ComplianceGate>
        </SignInGate>
      )}
      <Notices />
    </UpdateGate>
  );
}

export function AppError({ error }: { error: unknown }) {
  return (
    <Screen title="The app hit an error" lead={errorText(error, String(error))}>
      <Button kind="primary" size="large" onClick={() => location.assign("/")}>
        Restart the app UI
      </Button>
    </Screen>
  );
}
