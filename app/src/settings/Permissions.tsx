import type { Permission } from "@/api/permissions";
import { Banner, Loading } from "@/kit";
import { PermissionList, permissionNames, usePermissions } from "@/permissions";

function whatIsMissing(missing: Permission[]): string {
  const toReopen = missing.filter(({ status }) => status === "needs-restart");
  const toAllow = missing.filter(({ status }) => status !== "needs-restart");
  const sentences = [
    toAllow.length > 0 && `Allow ${permissionNames(toAllow)} so Palvo can work in other apps for you.`,
    toReopen.length > 0 && `Reopen Kovo Wenlo to finish ${permissionNames(toReopen)}.`,
    `The web, files and the terminal work without ${missing.length === 1 ? "it" : "them"}.`,
  ];
  return sentences.filter(Boolean).join(" ");
}

export function Permissions() {
  const { state, missing, failed } = usePermissions();
  if (!state)
    return failed ? <Banner>Couldn't read this computer's permissions. Try again in a moment.</Banner> : <Loading />;
  if (state.permissions.length === 0) {
    return (
      <Banner tone="accent">
        {state.platform || "This computer"} doesn't ask for any permission for this: Palvo can see and use this computer
        when a task needs it.
      </Banner>
    );
  }
  return (
    <>
      {missing.length > 0 ? (
        <Banner tone="attention">{whatIsMissing(missing)}</Banner>
      ) : (
        <Banner tone="accent">Palvo can see and use this computer whenever a task needs it.</Banner>
      )}
      <PermissionList label="Permissions" state={state} />
      <p className="text-xs text-faint">
        {state.platform === "Linux"
          ? "Each one says what to install; Allow turns assistive technologies on, and apps already open may need reopening."
          : "You switch these on in System Settings, which may ask for your password; Kovo Wenlo never changes them itself."}{" "}
        Palvo uses them only while a task needs this computer, and you can take control at any time.
      </p>
    </>
  );
}
