import { useState } from "react";
import { createSkill } from "@/api/skills";
import { Banner, Button, Dialog, Field, TextArea, TextInput } from "@/kit";
import { useAttempts } from "@/lib/useAttempts";
import { useHandOver } from "@/lib/useHandOver";
import { isValidName, suggestedName } from "./wording";

const EXAMPLE =
  "Collects the week's merged PRs, groups them by area, and writes a digest in our release-notes voice. Use when the user asks for a weekly digest.";
const NAME_RULE = "A name uses lowercase letters, digits and single hyphens — like weekly-digest.";

export function NewSkill({ onCreated, onClose }: { onCreated(name: string): void; onClose(): void }) {
  const [description, setDescription] = useState("");
  const [typedName, setTypedName] = useState<string>();
  const { error, busy, attempt } = useAttempts();
  const handOver = useHandOver();
  const name = typedName ?? suggestedName(description);
  const complete = !!description.trim() && isValidName(name);

  async function create() {
    if (await attempt(() => createSkill(name, description.trim()))) onCreated(name);
  }

  function draft() {
    onClose();
    handOver(`/skill-creator Create a skill called "${name}". It should: ${description.trim()}`);
  }

  const footer = (
    <>
      <Button disabled={!complete} onClick={draft}>
        Draft with Palvo
      </Button>
      <Button type="submit" kind="primary" disabled={!complete} busy={busy}>
        {busy ? "Creating…" : "Create skill"}
      </Button>
    </>
  );
  return (
    <Dialog title="New skill" footer={footer} onSubmit={create} onClose={onClose} unsaved={!!description.trim()}>
      <p className="text-soft">
        Describe what it should do. That description is also what makes the skill fire, so say when to use it.
      </p>
      <TextArea
        data-autofocus
        aria-label="Description"
        rows={4}
        placeholder={EXAMPLE}
        value={description}
        onChange={(event) => setDescription(event.target.value)}
      />
      <Field label="Name" error={name && !isValidName(name) && NAME_RULE}>
        <TextInput
          mono
          placeholder="weekly-digest"
          value={name}
          onChange={(event) => setTypedName(event.target.value)}
        />
      </Field>
      {error && <Banner>{error}</Banner>}
      <p className="text-xs text-faint wrap-anywhere">
        Create writes <code>{name || "<name>"}/SKILL.md</code> with this description and a scaffold to fill in. Drafting
        with Palvo arrives typed in the composer, so you still press Enter.
      </p>
    </Dialog>
  );
}
