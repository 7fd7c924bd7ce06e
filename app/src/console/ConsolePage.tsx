import { useNavigate, useSearch } from "@tanstack/react-router";
import { lazy, Suspense } from "react";
import { useIsLocalUser } from "@/account";
import { Loading, Page, Tabs } from "@/kit";
import { ApiTab } from "./calling/ApiTab";
import { Account } from "./overview/Account";
import { Device } from "./overview/Device";
import { Usage } from "./overview/Usage";

const ModelsPage = lazy(() => import("./models/ModelsPage"));

const TABS = [
  { value: "overview", label: "Overview" },
  { value: "models", label: "Models" },
  { value: "api", label: "API" },
] as const;

type Tab = (typeof TABS)[number]["value"];

export default function ConsolePage() {
  const search = useSearch({ strict: false });
  const navigate = useNavigate();
  const hasAccount = !useIsLocalUser();
  const tabs = TABS.filter(({ value }) => hasAccount || value !== "api");
  const tab = tabs.find(({ value }) => value === search.tab)?.value ?? "overview";

  function show(tab: Tab, model?: string) {
    navigate({ to: "/console", search: tab === "overview" ? {} : { tab, model }, replace: true, resetScroll: false });
  }

  return (
    <Page>
      <Tabs<Tab> label="Console view" options={tabs} value={tab} onChange={show}>
        {tab === "overview" && (
          <div className="flex flex-col gap-8">
            {hasAccount && <Account />}
            {hasAccount && <Usage />}
            <Device onShowApi={hasAccount ? () => show("api") : undefined} />
          </div>
        )}
        {tab === "models" && (
          <Suspense fallback={<Loading>Loading models…</Loading>}>
            <ModelsPage open={search.model} onOpen={(model) => show("models", model)} />
          </Suspense>
        )}
        {tab === "api" && <ApiTab />}
      </Tabs>
    </Page>
  );
}
