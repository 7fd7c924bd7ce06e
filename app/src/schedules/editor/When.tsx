// The fields of a timed schedule, and what they come to.
import type { Automation } from "@/api/schedules";
import { Banner, Button, Field, Segmented, Select, TextInput, Toggles } from "@/kit";
import { triggerOf } from "../automation";
import { describeSchedule, nextRuns, readSchedule, WEEK, WEEKEND, WORKDAYS } from "../grammar";
import { clockOf, clockText, dateText, shortDay } from "../times";
import { dateField, readForm, type ScheduleForm, type Written, withTime } from "./form";

const kinds = [
  { value: "keep", label: "As it is" },
  { value: "once", label: "Once" },
  { value: "interval", label: "Interval" },
  { value: "daily", label: "Every day" },
  { value: "days", label: "On days" },
  { value: "monthly", label: "Every month" },
] as const;

const units = [
  { value: "minutes", label: "minutes" },
  { value: "hours", label: "hours" },
] as const;

const weekdays = WEEK.map((day) => ({ value: String(day), label: shortDay(day) }));
const daysOfMonth = Array.from({ length: 31 }, (_, index) => ({ value: `${index + 1}`, label: `${index + 1}` }));

interface WhenProps {
  form: ScheduleForm;
  onChange(form: ScheduleForm): void;
  written: Written;
  stored?: Automation;
  now: Date;
}

export function When(props: WhenProps) {
  const { form, onChange, stored, now } = props;
  const keepable =
    stored && triggerOf(stored) === "schedule" && readForm(stored.schedule, stored.nextRun, now).kind === "keep";
  return (
    <Field group kind="beside" label="When">
      <div className="flex flex-wrap items-center gap-2">
        <Segmented
          label="How often"
          options={keepable ? kinds : kinds.slice(1)}
          value={form.kind}
          onChange={(kind) => onChange({ ...form, kind })}
        />
        <div className="flex flex-wrap items-center gap-2 text-soft empty:hidden">
          <KindFields {...props} />
          {form.kind !== "keep" && form.kind !== "interval" && (
            <span className="flex items-center gap-2">
              at
              <TextInput
                type="time"
                aria-label="Time"
                value={form.time}
                onChange={(event) => onChange(withTime(form, event.target.value, new Date()))}
                className="w-auto! text-ink"
              />
            </span>
          )}
        </div>
      </div>
      <div role="status" className="mt-2">
        <Preview {...props} />
      </div>
    </Field>
  );
}

function KindFields({ form, onChange, now }: WhenProps) {
  const change = (fields: Partial<ScheduleForm>) => onChange({ ...form, ...fields });
  const toggle = (day: number) =>
    change({ days: WEEK.filter((other) => form.days.includes(other) !== (other === day)) });

  switch (form.kind) {
    case "once":
      return (
        <TextInput
          type="date"
          aria-label="Date"
          min={dateField(now)}
          value={form.date}
          onChange={(event) => change({ date: event.target.value, dateByHand: true })}
          className="w-auto! text-ink"
        />
      );
    case "interval":
      return (
        <>
          Every
          <TextInput
            type="number"
            aria-label="Every"
            min={1}
            value={form.every}
            onChange={(event) => change({ every: event.target.value })}
            className="max-w-20 text-ink"
          />
          <Select label="Unit" options={units} width={140} value={form.unit} onChange={(unit) => change({ unit })} />
        </>
      );
    case "days":
      return (
        <>
          <Toggles
            label="Days"
            options={weekdays}
            pressed={form.days.map(String)}
            onPress={(day) => toggle(Number(day))}
          />
          <Button kind="quiet" size="small" onClick={() => change({ days: WORKDAYS })}>
            Mon–Fri
          </Button>
          <Button kind="quiet" size="small" onClick={() => change({ days: WEEKEND })}>
            Sat–Sun
          </Button>
        </>
      );
    case "monthly":
      return (
        <>
          On day
          <Select
            label="On day"
            options={daysOfMonth}
            searchFrom={Infinity}
            width={100}
            value={String(form.dayOfMonth)}
            onChange={(day) => change({ dayOfMonth: Number(day) })}
          />
        </>
      );
  }
}

function remarkOn({ kind, dayOfMonth }: ScheduleForm) {
  if (kind === "interval") return "Each later run counts from when the one before it finishes.";
  if (kind === "once") return "It runs once, and is done then.";
  if (kind === "monthly" && dayOfMonth >= 29) return "In shorter months it runs on the last day.";
}

function Preview({ form, written, stored, now }: WhenProps) {
  if (written.text === undefined) return <Banner tone="attention">{written.problem}</Banner>;
  const schedule = readSchedule(written.text);
  const known = stored?.schedule === written.text && stored.nextRun ? new Date(stored.nextRun) : undefined;
  const hasRun = stored?.done && stored.schedule === written.text;
  const runs = schedule && !hasRun ? nextRuns(schedule, now, known) : [];
  return (
    <div className="rounded-md bg-accent-wash px-3 py-2 text-xs text-soft wrap-anywhere">
      <p className="font-semibold text-accent">{describeSchedule(written.text, now)}</p>
      <p>{runs.map((run) => `${dateText(run, now)}, ${clockText(clockOf(run))}`).join(" · ")}</p>
      <p>
        {hasRun && "It has run. Choose a later time to run it again."}
        {schedule?.kind === "idle" && "It runs when you have been away from Kovo Wenlo that long."}
        {!hasRun && schedule?.kind !== "idle" && remarkOn(form)}
      </p>
    </div>
  );
}
