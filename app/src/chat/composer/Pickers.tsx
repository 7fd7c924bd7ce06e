// The choices at the foot of the composer: mode, model and effort.
import { type KeyboardEvent, useEffect, useState } from "react";
import { useIsLocalUser } from "@/account";
import { MenuAt, MenuItem, MenuNote, MenuSeparator, SelectButton, useOpener } from "@/kit";
import { baseName } from "@/lib/format";
import { prefs } from "@/lib/prefs";
import { useStore } from "@/lib/store";
import { ModelChooser, type ModelRow, modelId, useModelStatus } from "@/models";
import { useRunning, useTask, useTaskState } from "../run/useTask";
import { type Choice, effortChoices, modeChoice, modeChoices, setEffort, thinkOf, validEffort } from "./choices";

function offeredRow(rows: ModelRow[], chosen: string, byDefault: string): ModelRow | undefined {
  return (
    rows.find(({ id }) => id === modelId(chosen)) ??
    rows.find(({ model }) => model === byDefault || model.startsWith(`${byDefault}:`)) ??
    rows[0]
  );
}

/** The task's model, and what follows from it. The task's next run uses it. */
export function useModel() {
  const task = useTask();
  const { rows, defaultModel } = useModelStatus();
  const stored = useStore(prefs.agentModel);
  const [chosen, setChosen] = useState(stored);
  // A task that has not begun goes with what is chosen elsewhere, as a new one would.
  const begun = useTaskState((state) => state.entries.length > 0 || state.chatId !== undefined);
  if (!begun && chosen !== stored) setChosen(stored);
  const row = offeredRow(rows, chosen, defaultModel);
  const name = row?.model;
  const can = (capability: string) => row?.capabilities.includes(capability) ?? false;
  const senses = { vision: can("vision"), audio: can("audio") };
  const reasoning = { mode: row?.reasoningMode ?? "", efforts: row?.efforts ?? [] };
  const effort = validEffort(useStore(prefs.agentReasoning)[name ?? ""] ?? "", reasoning);
  const think = thinkOf(effort, reasoning);

  // The last one stays while none is offered: Retry then gets the server's word on why, rather than nothing.
  useEffect(() => {
    if (name) task.model = { name, think, vision: senses.vision };
  }, [task, name, think, senses.vision]);

  function choose(model: string) {
    setChosen(model);
    prefs.agentModel.set(model);
  }

  return { row, senses, reasoning, effort, choose };
}

type Model = ReturnType<typeof useModel>;

export function ModelPicker({ model: { row, choose } }: { model: Model }) {
  const { isLoading, available } = useModelStatus();
  const unreachable = useIsLocalUser() ? "Cloud unreachable" : "Orvanta unreachable";
  const none = available ? "No models available" : unreachable;
  return (
    <ModelChooser
      above
      kind="quiet"
      size="small"
      value={row?.model ?? ""}
      label={row && baseName(row.id)}
      onChange={choose}
      emptyLabel={isLoading ? "Loading models…" : none}
      disabled={useRunning()}
      className="shrink"
    />
  );
}

export function ModePicker() {
  const task = useTask();
  const mode = useTaskState((state) => state.mode);
  const offered = useTaskState((state) => state.modes);
  const current = modeChoice(mode);

  function choose(value: string) {
    task.changeMode(value);
    prefs.agentMode.set(value);
  }

  const choices = modeChoices(mode, useRunning(), offered);
  return (
    <ChoiceMenu
      name="Permission mode"
      heading="Mode"
      title={current.hint}
      {...{ current, choices }}
      onChoose={choose}
    />
  );
}

export function EffortPicker({ model: { row, reasoning, effort } }: { model: Model }) {
  const running = useRunning();
  const choices = effortChoices(reasoning);
  const current = choices.find(({ value }) => value === effort);
  if (!row || !current) return null;
  return (
    <ChoiceMenu
      name="Effort"
      heading="Effort"
      title={`Effort — ${current.label}`}
      note="Higher effort thinks longer before it answers. More thorough, but slower, and it uses more."
      disabled={running}
      {...{ current, choices }}
      onChoose={(value) => prefs.agentReasoning.update((efforts) => setEffort(efforts, row.model, value))}
    />
  );
}

interface ChoiceMenuProps {
  name: string;
  heading: string;
  title?: string;
  note?: string;
  disabled?: boolean;
  current: Choice;
  choices: Choice[];
  onChoose(value: string): void;
}

function ChoiceMenu({ name, heading, title, note, disabled, current, choices, onChoose }: ChoiceMenuProps) {
  const { anchor, opener, close } = useOpener("menu");

  function pickByDigit(event: KeyboardEvent) {
    const choice = /^[1-9]$/.test(event.key) && choices[Number(event.key) - 1];
    if (!choice) return;
    event.preventDefault();
    close();
    onChoose(choice.value);
  }

  return (
    <>
      <SelectButton
        {...opener}
        kind="quiet"
        size="small"
        aria-label={`${name}: ${current.label}`}
        {...{ title, disabled }}
      >
        {current.label}
      </SelectButton>
      {anchor && (
        <MenuAt label={heading} above width={300} anchor={anchor} onClose={close}>
          <MenuNote>{heading}</MenuNote>
          <div role="none" onKeyDown={pickByDigit}>
            {choices.map(({ value, label, hint }, index) => (
              <MenuItem
                key={value}
                hint={hint}
                checked={value === current.value}
                aside={
                  <span aria-hidden className="order-last text-xs text-faint tabular-nums">
                    {index + 1}
                  </span>
                }
                onClick={() => onChoose(value)}
              >
                {label}
              </MenuItem>
            ))}
          </div>
          {note && <MenuSeparator />}
          {note && <MenuNote>{note}</MenuNote>}
        </MenuAt>
      )}
    </>
  );
}
