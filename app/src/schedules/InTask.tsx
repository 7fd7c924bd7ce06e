// What a task shows of automations: where a message came from, the chip in the strip, and what the agent set up.
import { useQuery } from "@tanstack/react-query";
import { useNavigate } from "@tanstack/react-router";
import { CalendarClock, Ellipsis } from "lucide-react";
import { Fragment, useState } from "react";
import { type Automation, schedulesQuery, updateSchedule } from "@/api/schedules";
import { Button, Card, cx, IconButton, Menu, MenuItem, MenuNote, notify, Well } from "@/kit";
import { errorText } from "@/lib/format";
import { describe, titleOf, triggerIcons, triggerOf } from "./automation";
import { openEditor } from "./editor/opening";
import { describeSchedule } from "./grammar";
import type { RunOrigin } from "./origin";

const FOLDED_LENGTH = 280;
const FOLDED_LINES = 4;
const small = { kind: "quiet", size: "small" } as const;

function useAutomation(id: string) {
  const schedules = useQuery(schedulesQuery).data?.schedules;
  const automation = schedules?.find((each) => each.id === id);
  return { automation, deleted: !!schedules && !automation };
}

function useOpenInScheduled() {
  const navigate = useNavigate();
  return (focus: string) => navigate({ to: "/scheduled", search: { focus } });
}

function Options({ automation }: { automation: Automation }) {
  const { id, paused } = automation;
  const openInScheduled = useOpenInScheduled();
  return (
    <>
      <MenuItem onClick={() => updateSchedule(id, { paused: !paused }).catch((error) => notify(errorText(error)))}>
        {paused ? "Resume schedule" : "Pause schedule"}
      </MenuItem>
      <MenuItem onClick={() => openEditor({ edit: automation })}>Edit schedule</MenuItem>
      <MenuItem onClick={() => openInScheduled(id)}>Open in Scheduled</MenuItem>
    </>
  );
}

const origins = {
  Scheduled: { label: "Scheduled run", icon: triggerIcons.schedule },
  Webhook: { label: "Webhook run", icon: triggerIcons.webhook },
  Folder: { label: "Folder change", icon: triggerIcons.folder },
  Manual: { label: "Run now", icon: triggerIcons.manual },
};

export function OriginLine({ origin: { kind, id, detail, schedule = "" } }: { origin: RunOrigin }) {
  const { automation, deleted } = useAutomation(id);
  const { label, icon: Icon } = origins[kind];
  const parts = [
    label,
    kind === "Scheduled" && (schedule.startsWith("+") ? "Once" : describeSchedule(schedule)),
    deleted && !/^(\+|@at )/.test(schedule) && "Schedule deleted",
    automation?.paused && "Paused",
  ];
  return (
    <div className="flex min-h-7 items-center gap-1.5 text-xs text-soft">
      <Icon className="size-3.5" />
      <span title={kind === "Scheduled" ? undefined : detail} className="wrap-anywhere">
        {parts.filter(Boolean).join(" · ")}
      </span>
      {automation && (
        <Menu
          label="Schedule options"
          align="end"
          button={(opener) => <IconButton {...opener} icon={Ellipsis} size="small" label="Schedule options" />}
        >
          <Options automation={automation} />
        </Menu>
      )}
    </div>
  );
}

const summary = (automation: Automation) => `${describe(automation)}${automation.paused ? " · Paused" : ""}`;
const named = (automation: Automation) => titleOf(automation).trim() || "Schedule";

export function ScheduleChip({ chatId }: { chatId: string }) {
  const own = useQuery(schedulesQuery).data?.schedules.filter((automation) => automation.chatId === chatId) ?? [];
  if (!own[0]) return null;
  const text = `Scheduled · ${own.length === 1 ? summary(own[0]) : `${own.length} schedules`}`;
  const title = own.map((each) => `${named(each)}: ${describe(each)}${each.paused ? " (paused)" : ""}`).join("\n");
  return (
    <Menu
      label="Schedule options"
      width={280}
      button={(opener) => (
        <Button {...small} {...opener} icon={CalendarClock} title={title} className="max-w-64 min-w-9 shrink">
          <span className={cx("truncate", own.every(({ paused }) => paused) && "font-normal text-faint")}>{text}</span>
        </Button>
      )}
    >
      {own.map((automation) => (
        <Fragment key={automation.id}>
          {own.length > 1 && <MenuNote>{`${named(automation)} · ${summary(automation)}`}</MenuNote>}
          <Options automation={automation} />
        </Fragment>
      ))}
    </Menu>
  );
}

const untimed = { webhook: "When its webhook is called", folder: "When files change", manual: "On Run now" };

/** Stands for the call by which the agent set an automation up. */
export function ScheduleCard({ id, args }: { id: string; args: Record<string, unknown> }) {
  const { automation, deleted } = useAutomation(id);
  const openInScheduled = useOpenInScheduled();
  const asked = (name: string) => (typeof args[name] === "string" ? args[name].trim() : "");
  const value = (name: "name" | "prompt" | "schedule" | "trigger" | "context") => automation?.[name] || asked(name);

  const name = value("name") || "Scheduled task";
  const trigger = triggerOf({ trigger: value("trigger"), schedule: value("schedule") });
  const Icon = triggerIcons[trigger];
  const facts = [
    trigger === "schedule" ? describeSchedule(value("schedule")) : untimed[trigger],
    automation?.paused && "Paused",
    deleted && "Deleted",
  ];
  return (
    <Card kind="padded" role="group" aria-label={`Scheduled: ${name}`} className="grid grid-cols-1 gap-1.5">
      <div className="flex flex-wrap items-center gap-x-2">
        <Icon className="text-soft" />
        <p className="min-w-0 flex-1 basis-40 text-soft wrap-anywhere">
          <span className="font-semibold text-ink">{name}</span>
          {facts.map((fact) => fact && ` · ${fact}`)}
        </p>
        {automation && (
          <div className="-mr-2">
            <Button {...small} onClick={() => openEditor({ edit: automation })}>
              Edit
            </Button>
            <Button {...small} onClick={() => openInScheduled(id)}>
              Scheduled
            </Button>
          </div>
        )}
      </div>
      <p className="text-xs text-soft">
        {deleted ? "It sent these instructions:" : "Each run is sent these instructions:"}
      </p>
      <FoldedInstructions text={value("prompt")} />
      <p className="text-xs text-faint">
        {value("prompt").trim() !== asked("prompt") && "Edited since it was set up. "}
        {value("context") === "fresh"
          ? "Each run starts a new task with only these instructions."
          : "Each run lands in this task and also sees the conversation here, including anything you say between runs."}
        {automation && " Edit to change what it is told."}
      </p>
    </Card>
  );
}

function FoldedInstructions({ text }: { text: string }) {
  const [unfolded, setUnfolded] = useState(false);
  const long = text.length > FOLDED_LENGTH || text.split("\n").length > FOLDED_LINES;
  return (
    <div>
      <Well kind="text">
        <p className={cx("whitespace-pre-wrap", long && !unfolded && "line-clamp-3")}>{text}</p>
      </Well>
      {long && (
        <Button {...small} aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)} className="-ml-2.5">
          {unfolded ? "Show less" : "Show the full instructions"}
        </Button>
      )}
    </div>
  );
}
