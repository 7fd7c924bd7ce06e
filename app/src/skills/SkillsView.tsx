import { useQuery } from "@tanstack/react-query";
import { Download, Plus, Shapes } from "lucide-react";
import { type ReactNode, useState } from "react";
import { importPreviewQuery, removeSkill, type Skill, skillsQuery, toggleSkill } from "@/api/skills";
import { Banner, Button, Card, Diagnostics, Dialog, Empty, Loaded, Page, Panel } from "@/kit";
import { errorText } from "@/lib/format";
import { useAttempts } from "@/lib/useAttempts";
import { useHandOver } from "@/lib/useHandOver";
import { ImportSkills } from "./ImportSkills";
import { NewSkill } from "./NewSkill";
import { SkillDetails } from "./SkillDetails";
import { SkillList } from "./SkillList";
import type { SkillActions } from "./SkillRows";

type Opened =
  | { dialog: "new" | "import" }
  | { dialog: "details"; name: string; editing: boolean }
  | { dialog: "delete"; skill: Pick<Skill, "name" | "dir"> };

export function SkillsPage() {
  const handOver = useHandOver();
  return (
    <Skills workspace="" embedded={false} run={(name) => handOver(`/${name} `)}>
      {(buttons, content) => <Page actions={buttons}>{content}</Page>}
    </Skills>
  );
}

export function SkillsPanel(props: { workspace: string; onUseSkill(name: string): void; onClose(): void }) {
  return (
    <Skills workspace={props.workspace} embedded run={props.onUseSkill}>
      {(buttons, content) => (
        <Panel label="Skills" actions={buttons} onClose={props.onClose}>
          <div className="flex flex-col gap-3 p-4">{content}</div>
        </Panel>
      )}
    </Skills>
  );
}

interface SkillsProps extends Pick<SkillActions, "embedded" | "run"> {
  workspace: string;
  /** Puts the two into a page or a panel. */
  children(buttons: ReactNode, content: ReactNode): ReactNode;
}

function Skills({ workspace, embedded, run, children: frame }: SkillsProps) {
  const list = useQuery(skillsQuery(workspace));
  const sources = useQuery(importPreviewQuery).data ?? [];
  const { error, attempt } = useAttempts();
  const [opened, setOpened] = useState<Opened>();
  const onClose = () => setOpened(undefined);
  const importable = sources.reduce((sum, source) => sum + source.importable, 0);
  const problem = error ?? (list.data && list.error && errorText(list.error));

  const actions: SkillActions = {
    embedded,
    run,
    open: (name, editing = false) => setOpened({ dialog: "details", name, editing }),
    toggle: (name, enabled) => attempt(() => toggleSkill(name, enabled)),
    askToDelete: (skill) => setOpened({ dialog: "delete", skill }),
  };

  const buttons = (
    <>
      <Button kind="quiet" size="small" icon={Download} onClick={() => setOpened({ dialog: "import" })}>
        Import{" "}
        {importable > 0 && <span className="font-normal text-faint @max-sm:sr-only">{importable} available</span>}
      </Button>
      <Button
        kind={embedded ? "plain" : "primary"}
        size="small"
        icon={Plus}
        onClick={() => setOpened({ dialog: "new" })}
      >
        New skill
      </Button>
    </>
  );

  const content = (
    <>
      <p className="text-soft tabular-nums empty:hidden">
        {list.data ? countsText(list.data.skills, list.data.usedThisWeek) : !list.error && "loading…"}
      </p>
      {problem && <Banner>{problem}</Banner>}
      <Diagnostics lines={list.data?.diagnostics} />
      <Loaded query={list} loading="Loading skills…">
        {({ skills, dir }) => <Installed {...{ skills, dir, actions }} />}
      </Loaded>
      {opened?.dialog === "details" && <SkillDetails {...opened} {...{ workspace, actions, onClose }} />}
      {opened?.dialog === "new" && <NewSkill onCreated={(name) => actions.open(name, true)} onClose={onClose} />}
      {opened?.dialog === "import" && <ImportSkills {...{ sources, onClose }} />}
      {opened?.dialog === "delete" && <DeleteQuestion {...opened.skill} onClose={onClose} />}
    </>
  );
  return frame(buttons, content);
}

const countsText = (skills: Skill[], used: number) =>
  `${skills.length} installed · ${skills.filter(({ enabled }) => enabled).length} on · ${used} used this week`;

function Installed({ skills, dir, actions }: { skills: Skill[]; dir: string; actions: SkillActions }) {
  const folder = <code className="text-xs">{dir}</code>;
  if (skills.length === 0) {
    return (
      <Card>
        <Empty icon={Shapes} title="No skills installed yet.">
          A skill is a folder with a SKILL.md under {folder} or a project's{" "}
          <code className="text-xs">.kovowenlo/skills</code>. Write one here, or import the ones you already have.
        </Empty>
      </Card>
    );
  }
  return (
    <>
      <SkillList {...{ skills, actions }} />
      <p className="text-xs text-faint wrap-anywhere">
        Your skills live in {folder}. A skill is instructions only — it never grants a tool or lifts an approval.
      </p>
    </>
  );
}

function DeleteQuestion({ name, dir, onClose }: Pick<Skill, "name" | "dir"> & { onClose(): void }) {
  const { error, busy, attempt } = useAttempts();
  const answer = (change: () => Promise<unknown>) => async () => (await attempt(change)) && onClose();
  const footer = (
    <>
      <Button data-autofocus kind="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button disabled={busy} onClick={answer(() => toggleSkill(name, false))}>
        Switch off instead
      </Button>
      <Button kind="danger" busy={busy} onClick={answer(() => removeSkill(name))}>
        Delete
      </Button>
    </>
  );
  return (
    <Dialog role="alertdialog" title={`Delete ${name}?`} footer={footer} onClose={onClose}>
      <p className="text-soft wrap-anywhere">
        This removes <code className="text-xs">{dir}</code> and everything in it. There is no undo. To stop it running
        without deleting it, switch it off instead.
      </p>
      {error && <Banner>{error}</Banner>}
    </Dialog>
  );
}
