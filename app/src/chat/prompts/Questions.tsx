import { MessageCircleQuestion } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { Answer, Question } from "@/api/task/agent";
import { Button, Checkbox, RadioGroup, StatusDot, TextInput, YourTurn } from "@/kit";
import { isComposing } from "@/lib/keys";
import { useTask, useTaskState } from "../run/useTask";

/** What is filled in for one question. `chosen` are places among its options. */
interface Filling {
  chosen: number[];
  other: boolean;
  text: string;
}

const BLANK: Filling = { chosen: [], other: false, text: "" };
const OTHER = "Other — type your own…";

function answerOf({ options = [] }: Question, { chosen, text }: Filling = BLANK): Answer {
  const selected = [...options.filter((_, index) => chosen.includes(index)), text.trim()].filter(Boolean);
  return { selected, skipped: selected.length === 0 };
}

export function Questions() {
  const request = useTaskState((state) => state.question);
  return request && <Panel key={request.requestId} {...request} />;
}

function Panel({ requestId, questions }: { requestId: string; questions: Question[] }) {
  const task = useTask();
  const [fillings, setFillings] = useState(() => questions.map(() => BLANK));
  const [at, setAt] = useState(0);
  const [allAtOnce, setAllAtOnce] = useState(false);
  const form = useRef<HTMLDivElement>(null);
  const answersOf = (fillings: Filling[]) => questions.map((question, index) => answerOf(question, fillings[index]));
  const isLast = allAtOnce || at === questions.length - 1;
  const answered = answersOf(fillings).some(({ skipped }, index) => !skipped && (allAtOnce || index === at));

  function goTo(index: number) {
    setAt(index);
    // What had the focus goes, or is disabled, with the question.
    form.current?.focus();
  }

  function goOn(filled: Filling[]) {
    setFillings(filled);
    if (isLast) task.answer(requestId, answersOf(filled));
    else goTo(at + 1);
  }

  const progress = questions.length > 1 && (
    <span className="flex h-5 items-center gap-1 text-xs text-faint tabular-nums">
      {!allAtOnce &&
        questions.map((_, index) => <StatusDot key={index} tone={index <= at ? "attention" : "neutral"} />)}
      <span className="ml-1">{allAtOnce ? `${questions.length} questions` : `${at + 1} / ${questions.length}`}</span>
    </span>
  );
  return (
    <YourTurn icon={MessageCircleQuestion} title="Palvo needs your input" aside={progress} className="mb-3 min-h-0">
      <div ref={form} tabIndex={-1} className="-m-1 flex max-h-[38vh] flex-col gap-4 overflow-y-auto p-1 outline-none">
        {questions.map(
          (question, index) =>
            (allAtOnce || index === at) && (
              <QuestionForm
                key={index}
                question={question}
                filling={fillings[index] ?? BLANK}
                onChange={(filling) => setFillings(fillings.with(index, filling))}
                onEnter={() => !allAtOnce && answered && goOn(fillings)}
              />
            ),
        )}
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <Button kind="primary" disabled={!answered} onClick={() => goOn(fillings)}>
          {isLast ? "Submit answers" : "Next"}
        </Button>
        {!allAtOnce && (
          <Button kind="quiet" onClick={() => goOn(fillings.with(at, BLANK))}>
            Skip — you decide
          </Button>
        )}
        {!allAtOnce && at > 0 && (
          <Button kind="quiet" onClick={() => goTo(at - 1)}>
            Back
          </Button>
        )}
        {questions.length > 1 && (
          <Button kind="quiet" size="small" onClick={() => setAllAtOnce(!allAtOnce)} className="ml-auto">
            {allAtOnce ? "One at a time" : "Answer all at once ›"}
          </Button>
        )}
      </div>
    </YourTurn>
  );
}

interface FormProps {
  question: Question;
  filling: Filling;
  onChange(filling: Filling): void;
}

function QuestionForm({ onEnter, ...props }: FormProps & { onEnter(): void }) {
  const { question, filling, onChange } = props;
  const hasOptions = Boolean(question.options?.length);
  const field = useRef<HTMLInputElement>(null);

  useEffect(() => {
    if (filling.other) field.current?.focus();
  }, [filling.other]);

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (event.key === "Enter") onEnter();
    else if (event.key === "Escape") onChange({ ...filling, other: false, text: "" });
    else return;
    event.preventDefault();
  }

  return (
    <div role="group" aria-label={question.question} className="flex flex-col gap-1.5">
      <div className="wrap-anywhere">
        {question.header && <p className="text-xs font-medium text-faint">{question.header}</p>}
        <p className="text-base whitespace-pre-wrap">{question.question}</p>
        {hasOptions && question.multiSelect && <p className="text-xs text-faint">Pick any that apply.</p>}
      </div>
      {hasOptions && (question.multiSelect ? <AnyOf {...props} /> : <OneOf {...props} />)}
      {(filling.other || !hasOptions) && (
        <TextInput
          ref={field}
          aria-label="Your answer"
          placeholder={hasOptions ? "Your answer…" : "Type your answer"}
          value={filling.text}
          onChange={(event) => onChange({ ...filling, text: event.target.value })}
          onKeyDown={onKeyDown}
        />
      )}
    </div>
  );
}

function OneOf({ question: { question, options = [] }, filling, onChange }: FormProps) {
  const choices = options.map((label, index) => ({ value: String(index), label }));
  return (
    <RadioGroup
      label={question}
      options={[...choices, { value: "other", label: OTHER }]}
      value={filling.other ? "other" : filling.chosen.join()}
      onChange={(value) =>
        onChange(value === "other" ? { ...BLANK, other: true } : { ...BLANK, chosen: [Number(value)] })
      }
    />
  );
}

function AnyOf({ question: { options = [] }, filling, onChange }: FormProps) {
  const tick = (index: number, ticked: boolean) =>
    onChange({ ...filling, chosen: ticked ? [...filling.chosen, index] : filling.chosen.filter((i) => i !== index) });
  return (
    <>
      {options.map((label, index) => (
        <Checkbox
          key={index}
          label={label}
          checked={filling.chosen.includes(index)}
          onChange={(ticked) => tick(index, ticked)}
        />
      ))}
      <Checkbox label={OTHER} checked={filling.other} onChange={(other) => onChange({ ...filling, other, text: "" })} />
    </>
  );
}
