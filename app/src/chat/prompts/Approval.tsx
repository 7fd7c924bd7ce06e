import { ChevronDown, TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { ApprovalCall } from "@/api/task/agent";
import { Badge, Button, Menu, MenuItem, TextInput, type Tone, Well, YourTurn } from "@/kit";
import { onEnter } from "@/lib/keys";
import { useTask, useTaskState } from "../run/useTask";
import { Lines } from "../transcript/steps/Diff";
import { describeApproval } from "../wording/approval";
import { FOLDER_CONSENT } from "../wording/names";

const RISK_TONES: Record<string, Tone> = { destructive: "danger", write: "attention" };

export function Approval() {
  const approval = useTaskState((state) => state.approval);
  return approval && <Card key={approval.requestId} {...approval} />;
}

function Card({ requestId, calls }: { requestId: string; calls: ApprovalCall[] }) {
  const task = useTask();
  const [feedback, setFeedback] = useState("");
  const { title, consequence, risk, lines, warnings, message } = describeApproval(calls);
  const decline = () => task.decide(requestId, "reject", { feedback: feedback.trim() || undefined });

  return (
    <YourTurn title={title} hint={consequence} aside={<Badge tone={RISK_TONES[risk]}>{risk}</Badge>}>
      {/* Never scrolled, and a command never folded: what is out of sight would be allowed unread. */}
      <Well className="flex flex-col gap-2">
        {lines.map(({ lead, text, folds }, index) => (
          <div key={index} className="not-first:border-t not-first:pt-2">
            {lead && <p className="font-sans text-soft">{lead}</p>}
            {folds ? (
              <div className="-mx-3">
                <Lines text={text} marked={folds === "change"} />
              </div>
            ) : (
              text
            )}
          </div>
        ))}
      </Well>
      {warnings.map((warning) => (
        <p key={warning} className="flex gap-2 text-xs text-attention wrap-anywhere">
          <TriangleAlert className="mt-0.5 size-3.5" />
          {warning}
        </p>
      ))}
      {message && <p className="text-xs whitespace-pre-wrap text-soft wrap-anywhere">{message}</p>}
      <div className="flex flex-wrap gap-2">
        <Button kind="primary" onClick={() => task.decide(requestId, "once")}>
          Allow once
        </Button>
        <Menu
          label="Allow"
          width={320}
          button={(opener) => (
            <Button {...opener}>
              Allow <ChevronDown className="-mr-1 size-3.5 text-faint" />
            </Button>
          )}
        >
          <MenuItem onClick={() => task.decide(requestId, "session")}>Allow for the rest of this session</MenuItem>
          {calls[0]?.suggestions?.map(({ label }, remember) => (
            <MenuItem
              key={remember}
              hint={
                <>
                  <span className="font-mono wrap-anywhere">{label}</span>
                  {calls[0]?.toolName !== FOLDER_CONSENT && !label.includes("(") && " — whatever it is used for"}
                </>
              }
              onClick={() => task.decide(requestId, "always", { remember })}
            >
              Always allow
            </MenuItem>
          ))}
        </Menu>
        <Button kind="quiet" onClick={decline}>
          Decline
        </Button>
      </div>
      <TextInput
        aria-label="Why not, and what to do instead"
        placeholder="Decline and tell Palvo what to do instead…"
        value={feedback}
        onChange={(event) => setFeedback(event.target.value)}
        onKeyDown={onEnter(decline)}
      />
    </YourTurn>
  );
}
