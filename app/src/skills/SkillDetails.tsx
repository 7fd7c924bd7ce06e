import { useQuery } from "@tanstack/react-query";
import { Pencil, Play } from "lucide-react";
import { useState } from "react";
import { type SkillDetail, saveSkill, skillQuery, toggleSkill } from "@/api/skills";
import { Badge, Banner, Button, Dialog, Loaded, Section, TextArea, Well } from "@/kit";
import { briefAgo, counted } from "@/lib/format";
import { useAttempts } from "@/lib/useAttempts";
import type { SkillActions } from "./SkillRows";
import { originLabel, summaryOf, tokenText } from "./wording";

interface SkillDetailsProps {
  workspace: string;
  name: string;
  /** Begins in the editor. */
  editing: boolean;
  actions: SkillActions;
  onClose(): void;
}

export function SkillDetails({ workspace, name, actions, onClose, ...props }: SkillDetailsProps) {
  const query = useQuery(skillQuery(workspace, name));
  const skill = query.data;
  const { error, busy, attempt } = useAttempts();
  const [step, setStep] = useState<"reading" | "editing" | "saved">(props.editing ? "editing" : "reading");
  const [typed, setTyped] = useState<string>();

  function leaveEditor(next: typeof step) {
    setTyped(undefined);
    setStep(next);
  }

  async function save(content: string) {
    if (await attempt(() => saveSkill(workspace, name, content))) leaveEditor("saved");
  }

  const title = (
    <span className="flex flex-wrap items-center gap-x-2">
      <span className="min-w-0">
        <span className="sr-only">Skill </span>
        {name}
      </span>
      {skill && <Badge kind="fact">{originLabel(skill).toUpperCase()}</Badge>}
      {skill && !skill.enabled && <Badge>OFF</Badge>}
    </span>
  );
  const subtitle = skill && (
    <span className="text-xs">
      {skill.dir ? <code>{skill.dir}/SKILL.md</code> : "ships in the app"} · {tokenText(skill.tokens)} tokens when
      loaded (estimated)
    </span>
  );
  const footer = skill && (
    <>
      <Button kind="quiet" className="-ml-3" onClick={() => attempt(() => toggleSkill(name, !skill.enabled))}>
        {skill.enabled ? "Switch off" : "Switch on"}
      </Button>
      {skill.deletable && (
        <Button kind="quiet" onClick={() => actions.askToDelete(skill)}>
          Delete skill…
        </Button>
      )}
      <span className="flex-1" />
      {step === "editing" ? (
        <>
          <Button onClick={() => leaveEditor("reading")}>Cancel</Button>
          <Button kind="primary" busy={busy} onClick={() => save(typed ?? skill.content)}>
            {busy ? "Saving…" : "Save"}
          </Button>
        </>
      ) : (
        <ReadingButtons skill={skill} onEdit={() => setStep("editing")} onRun={() => actions.run(name)} />
      )}
    </>
  );

  const unsaved = typed !== undefined && typed !== skill?.content;
  return (
    <Dialog size="wide" {...{ title, subtitle, footer }} {...{ unsaved, onClose }}>
      <Loaded query={query}>
        {(skill) => (
          <>
            {step === "saved" && <Banner tone="accent">Saved. The change applies from the next message.</Banner>}
            <Facts skill={skill} />
            {step === "editing" ? (
              <Section title="The document">
                {error && <Banner>{error}</Banner>}
                <TextArea
                  mono
                  autoFocus
                  aria-label="SKILL.md"
                  rows={14}
                  value={typed ?? skill.content}
                  onChange={(event) => setTyped(event.target.value)}
                />
              </Section>
            ) : (
              <Section title="SKILL.md">
                {error && <Banner>{error}</Banner>}
                <Well className="max-h-72">{skill.content}</Well>
              </Section>
            )}
            <Notes skill={skill} />
          </>
        )}
      </Loaded>
    </Dialog>
  );
}

function ReadingButtons({ skill, onEdit, onRun }: { skill: SkillDetail; onEdit(): void; onRun(): void }) {
  return (
    <>
      {skill.editable && (
        <Button icon={Pencil} onClick={onEdit}>
          Edit SKILL.md
        </Button>
      )}
      {skill.enabled && (
        <Button kind="primary" icon={Play} title="Opens Palvo with this skill loaded, ready to send" onClick={onRun}>
          Test run
        </Button>
      )}
    </>
  );
}

function Facts({ skill }: { skill: SkillDetail }) {
  const look = "-mt-2 text-soft wrap-anywhere";
  return (
    <>
      <Section title="What it does">
        <p className={look}>{summaryOf(skill)}</p>
      </Section>
      {skill.trigger && (
        <Section title="Triggers when">
          <p className={look}>{skill.trigger}</p>
        </Section>
      )}
      {!!skill.recentUse?.length && (
        <Section title="Recent use">
          <ul className={look}>
            {skill.recentUse.map(({ at, request }, index) => (
              <li key={index} className="flex items-baseline justify-between gap-3">
                <span title={request} className="truncate">
                  ✓ {request || "loaded during a run"}
                </span>
                <span className="shrink-0 text-xs text-faint tabular-nums">{briefAgo(at, Date.now())}</span>
              </li>
            ))}
          </ul>
          <p className="text-xs text-faint">{counted(skill.uses, "recorded load")} in total.</p>
        </Section>
      )}
      {skill.resources.length > 0 && (
        <Section title="Bundled files the skill can load">
          <ul className="-mt-1 flex flex-wrap gap-x-4 font-mono text-xs text-soft wrap-anywhere">
            {skill.resources.map((file) => (
              <li key={file}>{file}</li>
            ))}
          </ul>
        </Section>
      )}
    </>
  );
}

function Notes({ skill }: { skill: SkillDetail }) {
  return (
    <div className="grid gap-1 text-xs text-faint">
      {!skill.editable && (
        <p>
          {skill.source
            ? "This skill comes from the Orvanta cloud and is managed in the console."
            : "This skill ships with Kovo Wenlo and is restored at every load; copy it into a new skill to customise it."}
        </p>
      )}
      <p>
        Skills are instructions only. Loading one never grants a tool or lifts an approval — the agent still asks for
        anything that needs your permission.
      </p>
    </div>
  );
}
