// Who is signed in, signing in and out, updates, and the way into the settings.
export { AccountRow } from "./AccountRow";
export { SignInButtons } from "./SignInButtons";
export { SignOutQuestion } from "./SignOutQuestion";
export { Starting, useEngineSilent } from "./Starting";
export { closeSettings, openSettings, type SettingsSection, settingsDialog, settingsSections } from "./settingsDialog";
export { UpdateBox, UpdateNotice } from "./Updates";
export { requiredText, settingsText } from "./updateTexts";
export { displayName, isLocalUser, useIsLocalUser, useUser } from "./user";
export { useWaitForSignIn } from "./useSignIn";
export { WorkspaceRevoked } from "./WorkspaceRevoked";
export { isRevoked, workspaceName } from "./workspace";
