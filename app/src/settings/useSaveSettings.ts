import { useMutation } from "@tanstack/react-query";
import { refresh } from "@/api/cache";
import { saveSettings } from "@/api/settings";
import type { StoreSettings } from "@/api/wire";
import { notify } from "@/kit";

const SAVED_MS = 1500;

export function useSaveSettings() {
  return useMutation({
    async mutationFn(changes: Partial<StoreSettings>) {
      await saveSettings(changes);
      notify("Saved", "info", SAVED_MS);
      if (changes.UpdateChannel) await refresh("update");
    },
  });
}
