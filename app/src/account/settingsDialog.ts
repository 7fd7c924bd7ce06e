// Whether the settings are open, and where. The dialog itself is loaded on first use.
import { createStore } from "@/lib/store";

export const settingsSections = ["account", "general", "updates", "permissions", "appearance", "help"] as const;
export type SettingsSection = (typeof settingsSections)[number];

export const settingsDialog = createStore<{ open: boolean; section: SettingsSection }>({
  open: false,
  section: "account",
});

/** Without a section, at the one that was shown last. */
export const openSettings = (section = settingsDialog.get().section) => settingsDialog.set({ open: true, section });
export const closeSettings = () => settingsDialog.update((dialog) => ({ ...dialog, open: false }));
