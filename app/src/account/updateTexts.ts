// What is said of an update: in the settings, on the screen that requires one, and in the sidebar.
import type { UpdateStatus } from "@/api/update";
import { addresses } from "@/lib/addresses";
import { SECOND_MS } from "@/lib/format";

export type UpdateAction = "check" | "download" | "install" | "force" | "later" | "open-download";

export interface UpdateText {
  tone: "neutral" | "busy" | "good" | "attention" | "problem";
  title: string;
  detail?: string;
  actions?: { action: UpdateAction; label: string }[];
  percent?: number;
}

const offer = (action: UpdateAction, label: string) => ({ action, label });
const check = offer("check", "Check for updates");
const later = offer("later", "Later");
const downloadYourself = offer("open-download", "Download it yourself");

const version = (status: UpdateStatus) => status.latest?.version ?? "";
const release = (status: UpdateStatus) => `Kovo Wenlo ${version(status)}`;
const theTasks = ({ runningTasks }: UpdateStatus) => (runningTasks === 1 ? "the running task" : "the running tasks");
const tasksFinish = ({ runningTasks }: UpdateStatus) =>
  runningTasks === 1 ? "the task finishes" : `the ${runningTasks} running tasks finish`;
const waitsForTasks = (status: UpdateStatus) =>
  status.state === "ready" && status.installRequested && !!status.runningTasks;

function secondsToRestart({ restartAt = "" }: UpdateStatus, now: number): number | undefined {
  const time = Date.parse(restartAt);
  return Number.isNaN(time) ? undefined : Math.max(0, Math.ceil((time - now) / SECOND_MS));
}

export function settingsText(status: UpdateStatus, now: number): UpdateText {
  switch (status.state) {
    case "development":
      return {
        tone: "neutral",
        title: "Updates are off in this development build.",
        detail: "Released versions of Kovo Wenlo update themselves.",
      };
    case "checking":
      return { tone: "busy", title: "Checking for updates…" };
    case "idle":
      return { tone: "neutral", title: "Kovo Wenlo checks for updates every hour.", actions: [check] };
    case "up-to-date":
      return { tone: "good", title: "Kovo Wenlo is up to date.", actions: [check] };
    case "available":
      return availableText(status);
    case "downloading": {
      const percent = Math.round(status.progress?.percent ?? 0);
      return { tone: "busy", title: `Downloading ${release(status)}… ${percent}%`, percent };
    }
    case "ready":
      return { tone: "attention", ...readyText(status, now) };
    case "installing":
      return { tone: "busy", title: `Installing ${release(status)}…`, detail: "Kovo Wenlo restarts in a moment." };
    case "failed":
      return {
        tone: "problem",
        title: status.error || "The update didn't work.",
        actions: [offer("check", "Try again"), downloadYourself],
      };
  }
}

function availableText(status: UpdateStatus): UpdateText {
  const title = `${release(status)} is available.`;
  if (!status.canInstall) return { tone: "attention", title, actions: [offer("open-download", "Download update")] };
  const detail = status.autoInstall
    ? undefined
    : "It downloads when you choose, then installs once no task is running.";
  return { tone: "attention", title, detail, actions: [offer("download", "Download and install")] };
}

function readyText(status: UpdateStatus, now: number): Omit<UpdateText, "tone"> {
  if (waitsForTasks(status)) {
    return {
      title: `Restarting when ${tasksFinish(status)}.`,
      detail: `${release(status)} installs then. Restarting now stops ${theTasks(status)}.`,
      actions: [offer("force", "Restart now anyway"), later],
    };
  }
  const seconds = secondsToRestart(status, now);
  if (seconds !== undefined) {
    return {
      title: `Restarting to update in ${seconds} s.`,
      detail: `${release(status)} installs while no task is running.`,
      actions: [offer("install", "Restart now"), later],
    };
  }
  return {
    title: `${release(status)} is ready to install.`,
    detail: whenItInstalls(status),
    actions: [offer("install", "Install and restart")],
  };
}

function whenItInstalls({ error, runningTasks, autoInstall }: UpdateStatus) {
  if (error) return error;
  if (runningTasks) return "It installs once no task is running.";
  return autoInstall ? "It installs by itself when no task is running, after a minute's notice." : undefined;
}

export function requiredText(status: UpdateStatus, now: number): UpdateText | undefined {
  const updateNow = offer("install", "Update now");
  switch (status.state) {
    case "development":
      return undefined;
    case "checking":
    case "idle":
      return { tone: "busy", title: "Looking for the update…" };
    case "available":
      return status.canInstall
        ? { ...availableText(status), detail: undefined, actions: [updateNow] }
        : availableText(status);
    case "ready":
      if (!status.runningTasks)
        return { tone: "busy", title: `Installing ${release(status)}…`, detail: status.error, actions: [updateNow] };
      return {
        tone: "attention",
        title: `${release(status)} installs when ${tasksFinish(status)}.`,
        detail: `Updating now stops ${theTasks(status)}.`,
        actions: [offer("force", "Update now")],
      };
    case "up-to-date":
      return {
        tone: "problem",
        title: "The required update isn't published yet.",
        detail: `Kovo Wenlo looks again by itself. You can also check now, or download it from ${new URL(addresses.website).host}.`,
        actions: [offer("check", "Check again"), downloadYourself],
      };
    default:
      return settingsText(status, now);
  }
}

export function noticeText(status: UpdateStatus, now: number): UpdateText | undefined {
  const asking = (title: string, action: UpdateAction, label: string): UpdateText => ({
    tone: "attention",
    title,
    actions: [offer(action, label), later],
  });

  if (status.state === "installing") return { tone: "busy", title: `Installing update ${version(status)}…` };
  if (waitsForTasks(status)) return asking(`Restarting when ${tasksFinish(status)}`, "force", "Restart now");
  if (Date.parse(status.laterUntil ?? "") > now) return undefined;
  if (status.state === "ready") {
    const seconds = secondsToRestart(status, now);
    if (seconds !== undefined) return asking(`Restarting to update in ${seconds} s`, "install", "Restart now");
    return asking(`Update ready — ${version(status)}`, "install", "Restart to update");
  }
  if (status.state !== "available") return undefined;
  const title = `Update available — ${version(status)}`;
  return status.canInstall ? asking(title, "download", "Install") : asking(title, "open-download", "Download");
}
