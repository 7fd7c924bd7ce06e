import { Check, Plus } from "lucide-react";
import { useState } from "react";
import { createWorkspace, selectWorkspace, type Workspace, type Workspaces } from "@/api/account";
import { Avatar, Badge, Banner, Button, RowButton, Section, TextInput } from "@/kit";
import { counted } from "@/lib/format";
import { useAttempts } from "@/lib/useAttempts";

const LONGEST_NAME = 120;

export const currentWorkspace = ({ workspaces, selected_workspace_id: id }: Workspaces) =>
  workspaces.find((workspace) => (id ? workspace.id === id : workspace.is_default));

function factsOf({ is_personal: personal, member_count: members, role }: Workspace): string {
  const kind = personal === undefined ? "" : personal ? "personal" : "team";
  return [kind, members && counted(members, "member"), role].filter(Boolean).join(" · ");
}

export function WorkspaceSwitcher({ workspaces, onDone }: { workspaces: Workspaces; onDone(): void }) {
  const { error, busy, attempt } = useAttempts();
  const [newName, setNewName] = useState<string>();
  const current = currentWorkspace(workspaces);
  const change = async (how: () => Promise<unknown>) => (await attempt(how)) && onDone();

  return (
    <Section title="Switch workspace" className="px-5 py-3">
      <div className="-mx-2.5">
        {workspaces.workspaces.map((workspace) => (
          <button
            key={workspace.id}
            type="button"
            disabled={busy || workspace === current}
            aria-current={workspace === current}
            onClick={() => change(() => selectWorkspace(workspace))}
            className="row h-12 disabled:bg-transparent"
          >
            <Avatar name={workspace.name} />
            <span className="min-w-0">
              <span title={workspace.name} className="block truncate font-medium text-ink">
                {workspace.name}
              </span>
              <span className="block text-xs text-faint">{factsOf(workspace)}</span>
            </span>
            {workspace.is_default && <Badge kind="fact">default</Badge>}
            {workspace === current && <Check className="ml-auto text-accent" />}
          </button>
        ))}
        {newName === undefined && (
          <RowButton icon={Plus} className="gap-4.5 pl-4.5" onClick={() => setNewName("")}>
            New workspace…
          </RowButton>
        )}
      </div>
      {newName !== undefined && (
        <form
          className="flex gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            change(() => createWorkspace(newName.trim()));
          }}
        >
          <TextInput
            autoFocus
            aria-label="Workspace name"
            placeholder="Workspace name"
            maxLength={LONGEST_NAME}
            value={newName}
            onChange={(event) => setNewName(event.target.value)}
          />
          <Button onClick={() => setNewName(undefined)}>Cancel</Button>
          <Button type="submit" kind="primary" disabled={!newName.trim()} busy={busy}>
            {busy ? "Creating…" : "Create"}
          </Button>
        </form>
      )}
      {error && <Banner>{error}</Banner>}
    </Section>
  );
}
