import { ListChecks } from "lucide-react";
import { useState } from "react";
import { Button, TextInput, Well, YourTurn } from "@/kit";
import { onEnter } from "@/lib/keys";
import { Markdown } from "@/markdown";
import { useTask, useTaskState } from "../run/useTask";

export function PlanReview() {
  const review = useTaskState((state) => state.planReview);
  return review && <Card key={review.requestId} {...review} />;
}

function Card({ requestId, plan }: { requestId: string; plan: string }) {
  const task = useTask();
  const [feedback, setFeedback] = useState("");
  const revise = () => task.reviewPlan(requestId, "reject", feedback.trim());
  return (
    <YourTurn
      icon={ListChecks}
      title="Approve this plan and leave plan mode?"
      hint="Approving agrees the approach. Each change will still ask for confirmation."
    >
      <Well kind="text" className="max-h-[40vh]">
        <Markdown content={plan} size="sm" />
      </Well>
      <div className="flex flex-wrap gap-2">
        <Button kind="primary" onClick={() => task.reviewPlan(requestId, "once", feedback.trim())}>
          Approve plan
        </Button>
        <div className="flex flex-1 basis-56 gap-2">
          <TextInput
            aria-label="Plan feedback"
            placeholder="or say what to change"
            value={feedback}
            onChange={(event) => setFeedback(event.target.value)}
            onKeyDown={onEnter(() => feedback.trim() && revise())}
          />
          <Button onClick={revise}>Revise</Button>
        </div>
      </div>
    </YourTurn>
  );
}
