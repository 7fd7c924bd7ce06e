import { expect, test } from "vitest";
import type { UpdateStatus } from "@/api/update";
import { noticeText, requiredText, settingsText, type UpdateText } from "./updateTexts";

const now = Date.parse("2026-03-12T09:00:00Z");
const ahead = (ms: number) => new Date(now + ms).toISOString();
const said = (text?: UpdateText) => text && [text.title, ...(text.actions ?? []).map(({ action }) => action)].join(" ");

const cases: [Partial<UpdateStatus>, settings: string, required: string | undefined, notice: string | undefined][] = [
  [{ state: "development" }, "Updates are off in this development build.", undefined, undefined],
  [
    { state: "up-to-date" },
    "Kovo Wenlo is up to date. check",
    "The required update isn't published yet. check open-download",
    undefined,
  ],
  [
    { state: "available", canInstall: true },
    "Kovo Wenlo 2.0 is available. download",
    "Kovo Wenlo 2.0 is available. install",
    "Update available — 2.0 download later",
  ],
  [
    { state: "available", laterUntil: ahead(-1) },
    "Kovo Wenlo 2.0 is available. open-download",
    "Kovo Wenlo 2.0 is available. open-download",
    "Update available — 2.0 open-download later",
  ],
  [{ state: "downloading" }, "Downloading Kovo Wenlo 2.0… 0%", "Downloading Kovo Wenlo 2.0… 0%", undefined],
  [
    { state: "ready", restartAt: ahead(41_200) },
    "Restarting to update in 42 s. install later",
    "Installing Kovo Wenlo 2.0… install",
    "Restarting to update in 42 s install later",
  ],
  [
    { state: "ready", runningTasks: 1, laterUntil: ahead(1) },
    "Kovo Wenlo 2.0 is ready to install. install",
    "Kovo Wenlo 2.0 installs when the task finishes. force",
    undefined,
  ],
  [
    { state: "ready", runningTasks: 2, installRequested: true, laterUntil: ahead(1) },
    "Restarting when the 2 running tasks finish. force later",
    "Kovo Wenlo 2.0 installs when the 2 running tasks finish. force",
    "Restarting when the 2 running tasks finish force later",
  ],
  [
    { state: "installing", laterUntil: ahead(1) },
    "Installing Kovo Wenlo 2.0…",
    "Installing Kovo Wenlo 2.0…",
    "Installing update 2.0…",
  ],
  [{ state: "failed", error: "No room." }, "No room. check open-download", "No room. check open-download", undefined],
];

test.each(cases)("%j", (changes, ...want) => {
  const status = { latest: { version: "2.0" }, ...changes } as UpdateStatus;
  expect([settingsText, requiredText, noticeText].map((text) => said(text(status, now)))).toEqual(want);
});
