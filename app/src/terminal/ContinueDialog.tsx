import { useState } from "react";
import type { TerminalContext } from "@/api/terminal";
import { Badge, Button, Dialog, Disclosure, Field, TextArea, Well } from "@/kit";
import { useHandOver } from "@/lib/useHandOver";
import { fromHome, handOverPrompt } from "./wording";

export function ContinueDialog({ context, onClose }: { context: TerminalContext; onClose(): void }) {
  const [request, setRequest] = useState("");
  const handOver = useHandOver();
  return (
    <Dialog
      size="wide"
      title="Continue in Palvo"
      subtitle="Palvo picks up here — the same directory, and this session's recent output as context."
      note="It arrives typed in the composer — you press Enter."
      footer={
        <Button type="submit" kind="primary">
          Start task
        </Button>
      }
      onSubmit={() => handOver(handOverPrompt(request, context))}
      onClose={onClose}
      unsaved={!!request.trim()}
    >
      <div className="flex flex-wrap gap-1.5">
        <Badge kind="fact" title={context.dir} className="max-w-full">
          cwd <span className="truncate font-mono">{fromHome(context.dir) || "~"}</span>
        </Badge>
        <Badge kind="fact">context last {context.lines} lines</Badge>
      </div>
      <Disclosure summary="Review exactly what will be sent">
        <Well className="mt-1 max-h-56">{context.output || "(nothing captured yet)"}</Well>
      </Disclosure>
      <Field label="What should Palvo do?">
        <TextArea
          data-autofocus
          placeholder="Fix the failing build I just hit and rerun the tests"
          value={request}
          onChange={(event) => setRequest(event.target.value)}
        />
      </Field>
    </Dialog>
  );
}
