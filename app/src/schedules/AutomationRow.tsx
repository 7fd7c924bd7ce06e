// One automation of the scheduled page.
import { Play, Plug, Shapes } from "lucide-react";
import { useState } from "react";
import { type Automation, deleteSchedule, runSchedule, stopSchedule, updateSchedule } from "@/api/schedules";
import { Badge, Banner, Button, type ButtonProps, Menu, MenuQuestion, Row, StatusDot, Tile } from "@/kit";
import { errorText } from "@/lib/format";
import { modelId } from "@/models";
import { useOpenTask } from "@/tasks";
import { describe, gapsText, modeOf, stateOf, titleOf, triggerIcons, triggerOf } from "./automation";
import { openEditor } from "./editor/opening";
import { Runs } from "./Runs";
import { untilText } from "./times";
import { WebhookBox } from "./WebhookBox";

const MOST_CHIPS = 4;
const MOST_NAMED = 20;
const small = { kind: "quiet", size: "small" } as const;

interface AutomationRowProps {
  automation: Automation;
  /** As many runs are going as may. */
  slotsFull: boolean;
  highlighted: boolean;
  seenBefore: number;
  now: Date;
}

export const rowId = (id: string) => `automation-${id}`;

export function AutomationRow({ automation, slotsFull, highlighted, seenBefore, now }: AutomationRowProps) {
  const { running, done, paused, nextRun, folder, webhook } = automation;
  const [problem, setProblem] = useState("");
  const trigger = triggerOf(automation);
  const next = trigger === "schedule" && !paused && !done && !running && nextRun;
  const settling = !paused && !!folder?.pending && "Files changed; it runs once they settle.";
  const folderNote = trigger === "folder" && (folder?.note || settling);
  const gaps = automation.missing?.map(({ message }) => message) ?? [];

  return (
    <Row
      id={rowId(automation.id)}
      role="group"
      aria-label={titleOf(automation)}
      className={highlighted ? "rounded-lg outline-2 -outline-offset-2 outline-accent" : undefined}
      leading={<Tile icon={triggerIcons[trigger]} tone={running ? "accent" : "neutral"} />}
      title={
        <span title={automation.prompt} className="line-clamp-2">
          {titleOf(automation)}
        </span>
      }
      badges={
        <Badge
          tone={running ? "accent" : "neutral"}
          title={done && !running ? "A one-time schedule that has run. It will not run again on its own." : undefined}
        >
          {running && <StatusDot pulsing />}
          {stateOf(automation, slotsFull, +now)}
        </Badge>
      }
      hint={
        <span title={folder?.path}>
          {done ? "Ran once" : describe(automation)}
          {next && ` · Next: ${untilText(new Date(next), now)}`}
        </span>
      }
      actions={<Actions automation={automation} onProblem={setProblem} />}
    >
      <Facts automation={automation} />
      {gaps.length > 0 && (
        <div role="status" title={gaps.join("\n")}>
          <Banner tone="attention" action={<EditButton automation={automation} />}>
            {gapsText(gaps)}
          </Banner>
        </div>
      )}
      {webhook && <WebhookBox compact webhook={webhook} />}
      {folderNote && <Banner tone={folder?.note ? "attention" : "neutral"}>{folderNote}</Banner>}
      <Runs {...{ automation, seenBefore, now }} />
      {problem && <Banner>{problem}</Banner>}
    </Row>
  );
}

const EditButton = ({ automation }: { automation: Automation }) => (
  <Button {...small} onClick={() => openEditor({ edit: automation })}>
    Edit
  </Button>
);

function Actions({ automation, onProblem }: { automation: Automation; onProblem(text: string): void }) {
  const { id, running, paused, done } = automation;
  const [waiting, setWaiting] = useState<string[]>([]);

  function action(name: string, request: () => Promise<unknown>) {
    async function onClick() {
      onProblem("");
      setWaiting((names) => [...names, name]);
      await request().catch((error) => onProblem(errorText(error)));
      setWaiting((names) => names.filter((other) => other !== name));
    }
    return { busy: waiting.includes(name), onClick };
  }

  const start: ButtonProps = { icon: Play, children: done ? "Run again" : "Run now" };
  const stop: ButtonProps = { children: "Stop", title: "End the run in progress. The schedule itself stays as it is." };
  const deletion = action("delete", () => deleteSchedule(id));
  return (
    <>
      <Button
        size="small"
        {...(running ? stop : start)}
        {...action("run", () => (running ? stopSchedule(id) : runSchedule(id)))}
        className="min-w-22"
      />
      {!done && (
        <Button {...small} {...action("pause", () => updateSchedule(id, { paused: !paused }))} className="min-w-16">
          {paused ? "Resume" : "Pause"}
        </Button>
      )}
      <EditButton automation={automation} />
      <Menu
        label="Delete"
        align="end"
        button={(opener) => (
          <Button {...small} {...opener} busy={deletion.busy}>
            Delete
          </Button>
        )}
      >
        <MenuQuestion confirm="Delete" cancel="Cancel" onConfirm={deletion.onClick}>
          {running ? "Delete this schedule and stop its run?" : "Delete this schedule?"}
        </MenuQuestion>
      </Menu>
    </>
  );
}

function Facts({ automation }: { automation: Automation }) {
  const { model } = automation;
  const mode = modeOf(automation.mode);
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {model && (
        <Badge kind="fact" title={model}>
          {modelId(model)}
        </Badge>
      )}
      <Badge kind={mode.risky ? "state" : "fact"} tone="attention" title={mode.label}>
        {mode.tag}
      </Badge>
      <AccessChips automation={automation} />
      <span className="ml-1 min-w-0 text-xs text-faint wrap-anywhere">
        <Context automation={automation} />
      </span>
    </div>
  );
}

function AccessChips({ automation: { connectors, skills, missing } }: { automation: Automation }) {
  if (!connectors && !skills) return null;
  const gapOf = (name: string, skill: boolean) =>
    missing?.find((gap) => gap.name === name && (gap.kind === "skill") === skill)?.message;
  const chips = [
    ...(connectors ?? []).map((name) => ({ name, icon: Plug, title: `Connection: ${name}`, gap: gapOf(name, false) })),
    ...(skills ?? []).map((name) => ({ name, icon: Shapes, title: `Skill: ${name}`, gap: gapOf(name, true) })),
  ].sort((a, b) => Number(!a.gap) - Number(!b.gap));
  const rest = chips.slice(MOST_CHIPS).map(({ name }) => name);
  const unnamed = rest.length > MOST_NAMED ? ` and ${rest.length - MOST_NAMED} more` : "";
  return (
    <>
      {chips.length === 0 && (
        <Badge kind="fact" title="Its runs use no connections or skills">
          No connections or skills
        </Badge>
      )}
      {chips.slice(0, MOST_CHIPS).map(({ name, icon, title, gap }) => (
        <Badge key={title} kind={gap ? "state" : "fact"} tone="attention" icon={icon} title={gap ?? title}>
          {name}
        </Badge>
      ))}
      {rest.length > 0 && (
        <Badge kind="fact" title={rest.slice(0, MOST_NAMED).join(", ") + unnamed}>
          +{rest.length} more
        </Badge>
      )}
    </>
  );
}

function Context({ automation: { context, groupName, chatId, chatTitle } }: { automation: Automation }) {
  const openTask = useOpenTask();
  if (context === "fresh") {
    return `A new task each run, in ${groupName ? `the group ${groupName}` : "a group Kovo Wenlo makes on its first run"}`;
  }
  if (!chatTitle) return "One task for all runs: the first run starts it";
  return (
    <button
      type="button"
      title="Open the task"
      onClick={() => openTask(chatId)}
      className="min-h-6 rounded-sm text-left hover:underline"
    >
      Every run continues “{chatTitle}”
    </button>
  );
}
