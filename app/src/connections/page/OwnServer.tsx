// A server that no list has. It is kept only if it answers.
import { useMutation } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { addServer, importServers, type NewServer, type TestResult } from "@/api/connections";
import { Banner, Button, Dialog, Field, notify, Segmented, TextArea, TextInput } from "@/kit";
import { counted, errorText, failureText } from "@/lib/format";
import { check, checkAll } from "../store";
import { type Connections, forget, test } from "../useConnections";
import { argumentsIn, EXAMPLE_CONFIGURATION } from "../wording";

const MODES = [
  { value: "remote", label: "Remote (http)" },
  { value: "local", label: "Local (command)" },
  { value: "paste", label: "Paste config" },
];
const AUTHS = [
  { value: "oauth", label: "OAuth sign-in" },
  { value: "key", label: "API key" },
  { value: "none", label: "None" },
];

const blank = { mode: "remote", name: "", url: "", auth: "oauth", key: "", command: "", args: "", config: "" };
type Form = typeof blank;

function serverOf({ mode, auth, ...form }: Form): NewServer {
  const [name, url, key, command] = [form.name, form.url, form.key, form.command].map((text) => text.trim());
  if (mode === "local") return { name, transport: "stdio", command, args: argumentsIn(form.args) };
  return { name, transport: "http", url, headers: auth === "key" && key ? { Authorization: `Bearer ${key}` } : {} };
}

const hasText = ({ name, url, key, command, args, config }: Form) => !!(name + url + key + command + args + config);

function isComplete({ mode, name, url, command, config }: Form): boolean {
  const needed = mode === "paste" ? [config] : [name, mode === "local" ? command : url];
  return needed.every((text) => text.trim());
}

async function probe(workspace: string, server: NewServer): Promise<TestResult> {
  const { installed } = await addServer({ ...server, workspace }).catch((error) => {
    throw new Error("That server could not be saved. Check the address and name.", { cause: error });
  });
  const result = await test(workspace, installed);
  if (result.ok || result.unauthorized) {
    check(workspace, installed);
    return result;
  }
  const failure = `Could not reach it${result.error ? ` — ${failureText(result.error)}` : ""}.`;
  await forget(workspace, installed).catch((error) => {
    throw new Error(`${failure} It could not be removed again.`, { cause: error });
  });
  throw new Error(`${failure} Nothing was saved.`);
}

export function OwnServer({ connections, onClose }: { connections: Connections; onClose(): void }) {
  const { workspace } = connections;
  const [form, setForm] = useState(blank);
  const pasting = form.mode === "paste";

  const shown = useRef(true);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);

  const adding = useMutation({
    async mutationFn() {
      if (!pasting) return probe(workspace, serverOf(form));
      const pasted = { workspace, config: form.config, name: form.name.trim() };
      await importServers(pasted, "That configuration could not be read.");
      checkAll(workspace);
      onClose();
    },
    // A check can take longer than the person wants to wait.
    onError: (error) => shown.current || notify(error.message),
  });
  const kept = adding.data;

  function change(changes: Partial<Form>) {
    setForm({ ...form, ...changes });
    adding.reset();
  }

  function done() {
    if (kept?.unauthorized && form.mode === "remote" && form.auth === "oauth") connections.signIn(form.name.trim());
    onClose();
  }

  const [idle, working] = pasting ? ["Add", "Adding…"] : ["Connect", "Checking…"];
  const footer = (
    <>
      {!kept && <Button onClick={onClose}>Cancel</Button>}
      <Button type="submit" kind="primary" disabled={!isComplete(form)} busy={adding.isPending}>
        {kept ? "Done" : adding.isPending ? working : idle}
      </Button>
    </>
  );
  return (
    <Dialog
      high
      title="Add your own server"
      note="Saved to this device"
      footer={footer}
      onSubmit={kept ? done : () => adding.mutate()}
      onClose={onClose}
      unsaved={!kept && hasText(form)}
    >
      <fieldset inert={adding.isPending || !!kept} className="flex min-w-0 flex-col gap-3">
        <Segmented
          label="Kind"
          options={MODES}
          value={form.mode}
          onChange={(mode) => change({ mode })}
          className="self-start"
        />
        <Fields key={form.mode} {...{ form, change }} />
      </fieldset>
      {adding.error && (
        <Banner>
          <p>{adding.error.message}</p>
          {!!adding.error.cause && <p>{errorText(adding.error.cause)}</p>}
        </Banner>
      )}
      {kept && <Probed result={kept} />}
    </Dialog>
  );
}

function Fields({ form, change }: { form: Form; change(changes: Partial<Form>): void }) {
  const tie = (name: keyof Form) => ({
    mono: true,
    value: form[name],
    onChange: (event: { target: { value: string } }) => change({ [name]: event.target.value }),
  });
  const nameField = (label: string) => (
    <Field label={label}>
      <TextInput {...tie("name")} placeholder="company-internal" />
    </Field>
  );

  if (form.mode === "paste") {
    return (
      <>
        <Field label="Configuration block — paste what the vendor's docs give you">
          <TextArea {...tie("config")} rows={7} placeholder={EXAMPLE_CONFIGURATION} />
        </Field>
        {nameField("Name — only needed if the snippet has none")}
      </>
    );
  }
  if (form.mode === "local") {
    return (
      <>
        <Field label="Command">
          <TextInput {...tie("command")} placeholder="npx" />
        </Field>
        <Field label="Arguments">
          <TextInput {...tie("args")} placeholder="-y @acme/mcp-server" />
        </Field>
        {nameField("Name")}
      </>
    );
  }
  const note = "You will be sent to the server's sign-in page in your browser after connecting.";
  return (
    <>
      <Field label="Server URL">
        <TextInput {...tie("url")} data-autofocus placeholder="https://mcp.example.com/mcp" />
      </Field>
      {nameField("Name — how tasks refer to it")}
      <Field group label="Auth" hint={form.auth === "oauth" && note}>
        <Segmented label="Auth" options={AUTHS} value={form.auth} onChange={(auth) => change({ auth })} />
      </Field>
      {form.auth === "key" && (
        <Field label="Pasted key — sent as a bearer token">
          <TextInput {...tie("key")} type="password" />
        </Field>
      )}
    </>
  );
}

function Probed({ result: { ok, tools } }: { result: TestResult }) {
  const [listed, setListed] = useState(false);
  if (!ok) {
    return (
      <Banner tone="attention">Server reached, but it needs a sign-in. Connect, then sign in from its card.</Banner>
    );
  }
  const toggle = tools.length > 0 && (
    <Button kind="quiet" size="small" onClick={() => setListed(!listed)}>
      {listed ? "Hide" : "View"}
    </Button>
  );
  return (
    <>
      <Banner tone="accent" action={toggle}>
        Probe passed — server speaks MCP, {counted(tools.length, "tool")} found.
      </Banner>
      {listed && <p className="font-mono text-xs text-soft wrap-anywhere">{tools.join(", ")}</p>}
    </>
  );
}
