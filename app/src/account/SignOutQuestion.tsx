import { useQuery } from "@tanstack/react-query";
import { signOut } from "@/api/account";
import { updateQuery } from "@/api/update";
import { Banner, Confirm } from "@/kit";
import { thisComputer } from "@/lib/native";
import { closeSettings } from "./settingsDialog";

export function SignOutQuestion({ onClose }: { onClose(): void }) {
  const running = useQuery(updateQuery()).data?.runningTasks ?? 0;
  return (
    <Confirm
      kind="primary"
      title="Log out of Kovo Wenlo?"
      confirm="Log out"
      confirming="Logging out…"
      onConfirm={() => signOut().then(closeSettings)}
      onClose={onClose}
    >
      <p>
        You'll need to sign in with your Orvanta account to use Kovo Wenlo on {thisComputer} again. Your tasks, files
        and settings stay on {thisComputer}.
      </p>
      {running > 0 && (
        <Banner tone="attention">
          {running === 1
            ? "A task is running. Logging out stops it."
            : `${running} tasks are running. Logging out stops them.`}
        </Banner>
      )}
    </Confirm>
  );
}
