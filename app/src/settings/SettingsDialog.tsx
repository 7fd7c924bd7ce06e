import {
  CircleArrowUp,
  CircleHelp,
  type LucideIcon,
  Palette,
  SearchX,
  ShieldCheck,
  SlidersHorizontal,
  UserRound,
  X,
} from "lucide-react";
import { type ComponentType, useState } from "react";
import { closeSettings, openSettings, type SettingsSection, settingsDialog } from "@/account";
import { Empty, IconButton, Modal, RowButton, SearchField } from "@/kit";
import { hasEveryWord } from "@/lib/format";
import { useStore } from "@/lib/store";
import { Permissions } from "./Permissions";
import { Account, Appearance, General, Help } from "./Sections";
import { Updates } from "./Updates";

interface Section {
  id: SettingsSection;
  label: string;
  description: string;
  keywords: string;
  icon: LucideIcon;
  Body: ComponentType;
}

const sections: Section[] = [
  {
    id: "account",
    label: "Account",
    description: "Who this device is signed in as, and billing.",
    keywords: "account profile email name sign out log out billing wallet balance",
    icon: UserRound,
    Body: Account,
  },
  {
    id: "general",
    label: "General",
    description: "What the app opens on, and defaults.",
    keywords: "general startup open palvo console reset defaults",
    icon: SlidersHorizontal,
    Body: General,
  },
  {
    id: "updates",
    label: "Updates",
    description: "This version, new versions, and installing them.",
    keywords: "updates update upgrade version new release install restart automatic auto download what's new",
    icon: CircleArrowUp,
    Body: Updates,
  },
  {
    id: "permissions",
    label: "Permissions",
    description: "What Palvo may use on this computer, and where to allow it.",
    keywords:
      "permissions privacy screen recording accessibility system settings allow access control computer apps mouse keyboard",
    icon: ShieldCheck,
    Body: Permissions,
  },
  {
    id: "appearance",
    label: "Appearance",
    description: "How the app looks.",
    keywords: "appearance theme dark light system mode colour color",
    icon: Palette,
    Body: Appearance,
  },
  {
    id: "help",
    label: "Help",
    description: "The welcome tour, documentation and this app's version.",
    keywords: "help tour tutorial welcome guide documentation docs api keys version about",
    icon: CircleHelp,
    Body: Help,
  },
];

export default function SettingsDialog() {
  const [search, setSearch] = useState("");
  const current = useStore(settingsDialog, ({ section }) => section);
  const found = sections.filter(({ label, description, keywords }) =>
    hasEveryWord(`${label} ${description} ${keywords}`, search),
  );
  const shown = found.find(({ id }) => id === current) ?? found[0];

  return (
    <Modal size="widest" label="Settings" onClose={closeSettings} className="h-[min(640px,88vh)]">
      <div className="flex h-strip shrink-0 items-center justify-between border-b pr-3 pl-5">
        <h2 className="text-lg font-semibold">Settings</h2>
        <IconButton icon={X} label="Close settings" onClick={closeSettings} />
      </div>
      <div className="flex min-h-0 flex-1 flex-col @xl:flex-row">
        <nav
          aria-label="Settings sections"
          className="grid shrink-0 grid-cols-2 content-start border-b p-2.5 @xl:w-52 @xl:grid-cols-1 @xl:border-r @xl:border-b-0"
        >
          <SearchField
            data-autofocus
            label="Search settings"
            value={search}
            onChange={setSearch}
            className="col-span-full mb-2"
          />
          {found.map(({ id, label, icon }) => (
            <RowButton
              key={id}
              icon={icon}
              aria-current={id === shown?.id ? "page" : undefined}
              onClick={() => openSettings(id)}
            >
              {label}
            </RowButton>
          ))}
        </nav>
        {shown ? (
          <section
            key={shown.id}
            aria-label={shown.label}
            className="flex min-w-0 flex-1 flex-col gap-4 overflow-y-auto px-6 py-5 *:shrink-0"
          >
            <header>
              <h3 className="text-base font-semibold">{shown.label}</h3>
              <p className="text-soft">{shown.description}</p>
            </header>
            <shown.Body />
          </section>
        ) : (
          <Empty icon={SearchX} title="No setting matches." className="flex-1" />
        )}
      </div>
    </Modal>
  );
}
