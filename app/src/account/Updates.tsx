import { useMutation, useQuery } from "@tanstack/react-query";
import { CircleAlert, CircleArrowUp, CircleCheck, Info } from "lucide-react";
import { checkForUpdate, installUpdate, postponeUpdate, type UpdateStatus, updateQuery } from "@/api/update";
import { Button, cx, Progress, Spinner } from "@/kit";
import { addresses } from "@/lib/addresses";
import { MINUTE_MS, SECOND_MS } from "@/lib/format";
import { openOutside } from "@/lib/native";
import { useNow } from "@/lib/useNow";
import { noticeText, type UpdateAction, type UpdateText } from "./updateTexts";

const actions: Record<UpdateAction, (status: UpdateStatus) => unknown> = {
  check: checkForUpdate,
  download: () => installUpdate({ force: false }),
  install: () => installUpdate({ force: false }),
  force: () => installUpdate({ force: true }),
  later: postponeUpdate,
  "open-download": ({ releaseUrl }) => openOutside(releaseUrl || addresses.download),
};

const icons = {
  neutral: <Info className="text-soft" />,
  busy: <Spinner className="text-accent" />,
  good: <CircleCheck className="text-accent" />,
  attention: <CircleArrowUp className="text-attention" />,
  problem: <CircleAlert className="text-danger" />,
};

interface UpdateBoxProps {
  label: string;
  status: UpdateStatus;
  /** One of updateTexts. */
  wording(status: UpdateStatus, now: number): UpdateText | undefined;
  size?: "small";
  className?: string;
}

export function UpdateBox({ label, status, wording, size, className }: UpdateBoxProps) {
  const text = wording(status, useNow(status.restartAt ? SECOND_MS : MINUTE_MS));
  // A failure shows in the status that the next poll brings.
  const act = useMutation({ mutationFn: async (action: UpdateAction) => actions[action](status) });
  if (!text) return null;
  return (
    // A countdown is not read out second by second.
    <div
      role="status"
      aria-label={label}
      aria-live={status.restartAt ? "off" : "polite"}
      className={cx("card text-left", size ? "p-2.5" : "p-4", className)}
    >
      <div className="flex gap-2.5">
        <span className="pt-0.5">{icons[text.tone]}</span>
        <div className="min-w-0 flex-1 wrap-anywhere">
          <p className="font-medium tabular-nums">{text.title}</p>
          {text.detail && <p className="mt-0.5 text-soft">{text.detail}</p>}
          {text.percent !== undefined && (
            <Progress label="Download progress" percent={text.percent} className="mt-2.5" />
          )}
          {text.actions && (
            <div className="mt-2.5 flex flex-wrap gap-1.5">
              {text.actions.map(({ action, label }, index) => (
                <Button
                  key={action}
                  size={size}
                  kind={index === 0 ? "primary" : "quiet"}
                  busy={act.isPending && act.variables === action}
                  onClick={() => act.mutate(action)}
                >
                  {label}
                </Button>
              ))}
            </div>
          )}
        </div>
      </div>
    </div>
  );
}

export function UpdateNotice() {
  const status = useQuery(updateQuery()).data;
  return (
    status && (
      <UpdateBox label="Kovo Wenlo update" status={status} wording={noticeText} size="small" className="mx-2 mt-2" />
    )
  );
}
