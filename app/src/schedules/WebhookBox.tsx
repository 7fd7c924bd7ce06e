import { type ReactNode, useState } from "react";
import type { HooksStatus, WebhookView } from "@/api/schedules";
import { Badge, Banner, Button, Well } from "@/kit";
import { copyToClipboard } from "@/lib/clipboard";
import { useMoment } from "@/lib/useDelay";
import { hooksProblem } from "./automation";

const REPORT_MS = 2000;
const small = { kind: "quiet", size: "small" } as const;

export function HooksProblem({ hooks }: { hooks?: HooksStatus }) {
  const problem = hooksProblem(hooks);
  return problem && <Banner tone="attention">{problem}</Banner>;
}

/** The address that starts an automation. Its children are further buttons. */
export function WebhookBox(props: { webhook: WebhookView; compact?: boolean; children?: ReactNode }) {
  const { webhook, compact } = props;
  const [revealed, setRevealed] = useState(false);
  const [example, setExample] = useState(!compact);
  const [report, setReport] = useMoment<string>(REPORT_MS);
  const masked = (text: string) => (revealed ? text : text.replaceAll(webhook.secret, "••••••••"));

  const copy = (text: string, done: string) =>
    copyToClipboard(text).then(
      () => setReport(done),
      () => setReport("Could not copy. Select the text instead."),
    );

  return (
    <div className="grid grid-cols-1 gap-1">
      <Well>
        <Badge className="mr-2">POST</Badge>
        {masked(webhook.secretUrl)}
      </Well>
      {example && <Well>{masked(webhook.curl)}</Well>}
      <div className="-ml-2.5 flex flex-wrap items-center">
        <Button {...small} onClick={() => copy(webhook.secretUrl, "Copied the URL.")}>
          Copy URL
        </Button>
        {compact && (
          <Button {...small} aria-expanded={example} onClick={() => setExample(!example)}>
            curl example
          </Button>
        )}
        {example && (
          <Button {...small} onClick={() => copy(webhook.curl, "Copied the curl example.")}>
            Copy curl
          </Button>
        )}
        <Button {...small} aria-pressed={revealed} onClick={() => setRevealed(!revealed)}>
          Show secret
        </Button>
        {props.children}
        <span role="status" className="ml-2.5 text-xs text-faint">
          {report}
        </span>
      </div>
    </div>
  );
}
