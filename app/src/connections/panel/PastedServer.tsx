import { useState } from "react";
import { useIsLocalUser } from "@/account";
import { importServers } from "@/api/connections";
import { Banner, Button, Card, Field, RadioGroup, Section, TextArea, TextInput } from "@/kit";
import { useAttempts } from "@/lib/useAttempts";
import { checkAll } from "../store";
import { EXAMPLE_CONFIGURATION } from "../wording";

const WHERE = "Where should this connection live?";
const SCOPES = [
  {
    value: "account",
    label: "Workspace",
    hint: "Shared with your workspace — everyone in it gets this connection, on all their devices.",
  },
  {
    value: "user",
    label: "This device only",
    hint: "Kept only on this computer. It will not appear on your other devices.",
  },
];

export function PastedServer({ workspace }: { workspace: string }) {
  const [open, setOpen] = useState(false);
  const toggle = (
    <Button size="small" aria-expanded={open} onClick={() => setOpen(!open)}>
      {open ? "Cancel" : "Add your own"}
    </Button>
  );
  return (
    <Section title="Your own server" actions={toggle}>
      {open && <Form workspace={workspace} onAdded={() => setOpen(false)} />}
    </Section>
  );
}

function Form({ workspace, onAdded }: { workspace: string; onAdded(): void }) {
  const [config, setConfig] = useState("");
  const [name, setName] = useState("");
  // What is pasted often holds a key: sharing it has to be chosen.
  const [scope, setScope] = useState("user");
  const { error, busy, attempt } = useAttempts();
  const hasAccount = !useIsLocalUser();

  async function add() {
    await importServers({ workspace, config, name: name.trim(), scope }, "That configuration could not be imported.");
    checkAll(workspace);
    onAdded();
  }

  return (
    <Card kind="padded" className="flex flex-col gap-3">
      <p className="text-soft">
        Paste the configuration from the server’s documentation. The Claude, Cursor and VS Code shapes all work — you do
        not need to know which one you have.
      </p>
      <Field
        label="Configuration"
        hint={'Remote servers work too: give "type": "http" and a "url". Those that use OAuth sign in afterwards.'}
      >
        <TextArea
          mono
          autoFocus
          rows={7}
          placeholder={EXAMPLE_CONFIGURATION}
          value={config}
          onChange={(event) => setConfig(event.target.value)}
        />
      </Field>
      <Field label="Name">
        <TextInput
          placeholder="only needed if your snippet has no name in it"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
      {hasAccount && (
        <Field group label={WHERE}>
          <RadioGroup label={WHERE} options={SCOPES} value={scope} onChange={setScope} />
        </Field>
      )}
      {error && <Banner>{error}</Banner>}
      <Button kind="primary" className="self-end" disabled={!config.trim()} busy={busy} onClick={() => attempt(add)}>
        Add server
      </Button>
    </Card>
  );
}
