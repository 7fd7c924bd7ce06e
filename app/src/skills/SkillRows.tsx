// A skill in the list: told in full while there are few, in two lines when there are many.
import { Copy, Ellipsis, Eye, Pencil, Play, Trash2 } from "lucide-react";
import type { Skill } from "@/api/skills";
import { Badge, Button, IconButton, Menu, MenuItem, notify, Row, Switch, Tile } from "@/kit";
import { copyToClipboard } from "@/lib/clipboard";
import { isRecipe, originLabel, summaryOf, tokenText, triggerText, usageText, wasUsed } from "./wording";

export interface SkillActions {
  /** In a task's panel. */
  embedded: boolean;
  open(name: string, editing?: boolean): void;
  run(name: string): void;
  toggle(name: string, enabled: boolean): void;
  askToDelete(skill: Pick<Skill, "name" | "dir">): void;
}

interface SkillProps {
  skill: Skill;
  actions: SkillActions;
}

export function SkillCard({ skill, actions }: SkillProps) {
  const trigger = triggerText(skill);
  const badges = (
    <>
      <Badge kind="fact">{originLabel(skill).toUpperCase()}</Badge>
      {skill.importedFrom && <Badge kind="fact">{skill.importedFrom}</Badge>}
      {isRecipe(skill) && (
        <Badge kind="fact" title="A browser flow Palvo recorded and replays at the browser's speed">
          SITE RECIPE
        </Badge>
      )}
      <span
        title="Approximate tokens added to the conversation when this skill loads"
        className="text-xs text-faint tabular-nums"
      >
        {tokenText(skill.tokens)} tok
      </span>
    </>
  );
  return (
    <Row
      role="group"
      aria-label={skill.name}
      leading={<Tile name={skill.name} />}
      title={<Name {...{ skill, actions }} />}
      badges={badges}
      hint={<span className="line-clamp-3">{summaryOf(skill)}</span>}
    >
      {trigger && <p className="-mt-1 line-clamp-2 text-xs text-faint wrap-anywhere">{trigger}</p>}
      <div className="-mr-1.5 -mb-1.5 flex flex-wrap items-center gap-x-1">
        <SkillSwitch {...{ skill, actions }} />
        <span className="mr-auto ml-1 text-xs text-faint tabular-nums">{usageText(skill, Date.now())}</span>
        <Button kind="quiet" size="small" onClick={() => actions.open(skill.name)}>
          View
        </Button>
        {skill.editable && (
          <Button kind="quiet" size="small" onClick={() => actions.open(skill.name, true)}>
            Edit
          </Button>
        )}
        <SkillMenu {...{ skill, actions }} />
      </div>
    </Row>
  );
}

export function SkillRow({ skill, actions }: SkillProps) {
  const facts = [originLabel(skill), skill.importedFrom, isRecipe(skill) && "site recipe"].filter(Boolean);
  return (
    <div role="group" aria-label={skill.name} className="flex items-center gap-2 py-2.5 pr-2.5 pl-4">
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-baseline gap-x-2 font-semibold wrap-anywhere">
          <Name {...{ skill, actions }} />
          <span className="text-2xs font-normal text-faint">{facts.join(" · ").toUpperCase()}</span>
          {skill.enabled && wasUsed(skill) && (
            <span className="text-xs font-normal text-faint tabular-nums">{usageText(skill, Date.now())}</span>
          )}
        </div>
        <p title={summaryOf(skill)} className="truncate text-soft">
          {summaryOf(skill)}
        </p>
      </div>
      {actions.embedded && skill.enabled && (
        <Button size="small" title="Put it in the composer for this task" onClick={() => actions.run(skill.name)}>
          Use
        </Button>
      )}
      <SkillSwitch {...{ skill, actions }} />
      <SkillMenu {...{ skill, actions }} inRow />
    </div>
  );
}

function Name({ skill, actions }: SkillProps) {
  return (
    <button type="button" onClick={() => actions.open(skill.name)} className="rounded-sm text-left hover:underline">
      {skill.name}
    </button>
  );
}

function SkillSwitch({ skill: { name, enabled }, actions }: SkillProps) {
  const label = `${enabled ? "Disable" : "Enable"} ${name}`;
  return <Switch label={label} title={label} checked={enabled} onChange={(on) => actions.toggle(name, on)} />;
}

function SkillMenu({ skill, actions, inRow }: SkillProps & { inRow?: boolean }) {
  const label = `More actions for ${skill.name}`;
  const copyPath = () =>
    copyToClipboard(`${skill.dir}/SKILL.md`).then(
      () => notify("Copied", "info"),
      () => notify("Couldn't copy"),
    );
  return (
    <Menu
      label={label}
      align="end"
      button={(props) => <IconButton {...props} icon={Ellipsis} size="small" label={label} />}
    >
      {inRow && (
        <MenuItem icon={Eye} onClick={() => actions.open(skill.name)}>
          View details
        </MenuItem>
      )}
      {inRow && skill.editable && (
        <MenuItem icon={Pencil} onClick={() => actions.open(skill.name, true)}>
          Edit
        </MenuItem>
      )}
      {!(inRow && actions.embedded) && (
        <MenuItem icon={Play} disabled={!skill.enabled} onClick={() => actions.run(skill.name)}>
          Test run in Palvo
        </MenuItem>
      )}
      {skill.dir && (
        <MenuItem icon={Copy} onClick={copyPath}>
          Copy path
        </MenuItem>
      )}
      {skill.deletable && (
        <MenuItem icon={Trash2} tone="danger" onClick={() => actions.askToDelete(skill)}>
          Delete skill…
        </MenuItem>
      )}
    </Menu>
  );
}
