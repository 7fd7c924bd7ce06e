// Adding an entry of the catalogue or of the registry: what it is, and the values that it needs.
import { Check, Plus } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { CatalogEntry, CredentialField, RegistryEntry } from "@/api/connections";
import { Banner, Button, Dialog, ExternalLink, Field, TextInput, Well } from "@/kit";
import { useAttempts } from "@/lib/useAttempts";
import type { Connections } from "./useConnections";
import { whereItRuns } from "./wording";

interface AddProps<Entry> {
  entry: Entry;
  connections: Connections;
}

/** The button, and the form that it opens. */
function AddButton({ name, added, form }: { name: string; added: boolean; form(close: () => void): ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button
        size="small"
        kind={added ? "quiet" : "plain"}
        icon={added ? Check : Plus}
        disabled={added}
        aria-label={added ? undefined : `Add ${name}`}
        onClick={() => setOpen(true)}
      >
        {added ? "Added" : "Add"}
      </Button>
      {open && form(() => setOpen(false))}
    </>
  );
}

export function AddFromCatalogue({ entry, connections, inPanel }: AddProps<CatalogEntry> & { inPanel?: boolean }) {
  const signsIn = entry.auth === "oauth";
  const verb = inPanel ? "Connect" : "Add";
  const form = (onClose: () => void) => (
    <ValuesForm
      title={`${verb} ${entry.name}`}
      description={entry.description}
      fields={entry.fields ?? []}
      confirm={signsIn ? `${verb} and sign in` : verb}
      onSubmit={(values) => connections.add({ catalogId: entry.id, values }, signsIn)}
      onClose={onClose}
    >
      {entry.warning && <Banner tone="attention">{entry.warning}</Banner>}
      {entry.requiresNode && <Banner tone="neutral">Needs Node.js installed on this machine to run.</Banner>}
      <p className="text-soft empty:hidden">{nothingToFillIn(entry, inPanel)}</p>
      {/^https?:/.test(entry.docsUrl ?? "") && (
        <ExternalLink href={entry.docsUrl} className="self-start">
          Read {entry.name}'s documentation
        </ExternalLink>
      )}
    </ValuesForm>
  );
  return <AddButton name={entry.name} added={connections.isAdded(entry.id)} form={form} />;
}

function nothingToFillIn({ auth, fields }: CatalogEntry, inPanel?: boolean) {
  if (inPanel && auth === "oauth") {
    return "This service signs in through your browser — there is no key to paste. A window opens when you connect.";
  }
  if (fields?.length) return;
  return auth === "oauth"
    ? "Nothing to fill in — you will be sent to sign in with your browser."
    : "Nothing to fill in. This server needs no credentials.";
}

/** Anybody can publish an entry, so none is added before the person has seen what would run. */
export function AddFromRegistry({ entry, connections }: AddProps<RegistryEntry>) {
  const { name, transport, url, command, args, envVars = [] } = entry;
  const fields = envVars.map(({ name, description, required, secret }) => {
    return { key: name, label: name, help: description, optional: !required, secret };
  });
  const form = (onClose: () => void) => (
    <ValuesForm
      title={`Connect ${name}`}
      description={entry.description}
      fields={fields}
      confirm="Connect"
      onSubmit={(env) => connections.add({ name, transport, url, command, args, env })}
      onClose={onClose}
    >
      <Well>{whereItRuns(entry)}</Well>
    </ValuesForm>
  );
  return <AddButton name={name} added={connections.isAdded(name)} form={form} />;
}

interface ValuesFormProps {
  title: string;
  description: string;
  fields: CredentialField[];
  confirm: string;
  /** Without those that were left blank. */
  onSubmit(values: Record<string, string>): Promise<unknown>;
  onClose(): void;
  children: ReactNode;
}

function ValuesForm({ title, description, fields, confirm, onSubmit, onClose, children }: ValuesFormProps) {
  const [typed, setTyped] = useState<ReadonlyMap<string, string>>(new Map());
  const { error, busy, attempt } = useAttempts();
  const values = new Map([...typed].flatMap(([key, text]) => (text.trim() ? [[key, text.trim()]] : [])));
  const complete = fields.every(({ key, optional }) => optional || values.has(key));

  async function submit() {
    if (await attempt(() => onSubmit(Object.fromEntries(values)))) onClose();
  }

  const footer = (
    <>
      <Button onClick={onClose}>Cancel</Button>
      <Button type="submit" kind="primary" disabled={!complete} busy={busy}>
        {busy ? "Adding…" : confirm}
      </Button>
    </>
  );
  return (
    <Dialog title={title} subtitle={description} footer={footer} onSubmit={submit} onClose={onClose}>
      {children}
      {fields.map(({ key, label, optional, secret, placeholder, help }, index) => (
        <Field key={key} label={optional ? `${label} — optional` : label} hint={help} className="wrap-anywhere">
          <TextInput
            mono
            data-autofocus={index === 0 || undefined}
            type={secret ? "password" : "text"}
            placeholder={placeholder}
            value={typed.get(key) ?? ""}
            onChange={(event) => setTyped(new Map(typed).set(key, event.target.value))}
          />
        </Field>
      ))}
      {error && <Banner>{error}</Banner>}
    </Dialog>
  );
}
