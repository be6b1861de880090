/*
 * Shows the questions an agent waits on as one form and sends the answers back as a single text.
 * QuestionCard takes the waiting call from the store, OpenQuestions gathers answers and edited
 * settings until they are submitted, and Question reports the full list of chosen texts at each
 * change. Ticked options and the user's own words share that list: an entry that equals no option
 * label is taken for free text.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import {
  answerWithSettings,
  type QuestionSetting,
  type SettingEdits,
} from '../../agent/controller/question-settings.ts';
import type { ControllerQuestion } from '../../agent/controller/questions.ts';
import type { UserQuestions } from '../../agent/controller/user-questions.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useRestoreFocus } from '../../ui/surfaces/focus.ts';
import { entersText } from '../../ui/surfaces/surface-stack.ts';
import { SentMedia } from '../parts/sent-media.tsx';
import './question-card.css';
import { QuestionIcon, QuestionSelectionCheck, QuestionWaitingFlow } from './question-pieces.tsx';
import { QuestionSettings } from './question-settings-fields.tsx';

/** What the agent can't go on without. */
export function QuestionCard({ questions, projectId }: { questions: UserQuestions; projectId: string }) {
  // The callId serves as key below, so the next call starts with an empty form and not with the
  // answers to the last one.
  const { waiting } = useStore(questions.state);
  return (
    waiting && (
      <OpenQuestions
        key={waiting.callId}
        questions={waiting.questions}
        settings={waiting.settings ?? []}
        sent={<SentMedia sent={waiting.sent ?? []} text={waiting.sentText} projectId={projectId} />}
        onAnswer={(text) => questions.answer(waiting.callId, text)}
      />
    )
  );
}

interface OpenQuestionsProps {
  questions: readonly ControllerQuestion[];
  settings: readonly QuestionSetting[];
  sent: ReactNode;
  onAnswer(text: string): void;
}

function OpenQuestions({ questions, settings, sent, onAnswer }: OpenQuestionsProps) {
  const t = useTranslate();
  const form = useRef<HTMLFormElement>(null);
  useRestoreFocus(true, form);
  const [edits, setEdits] = useState<SettingEdits>({});
  const [answers, setAnswers] = useState<Readonly<Record<string, readonly string[]>>>({});
  // Blank entries are left out here and not while typing, so the box can hold spaces that still
  // don't count as an answer.
  const given = ({ id }: ControllerQuestion) => (answers[id] ?? []).filter((text) => text.trim() !== '');
  const isComplete = questions.every((question) => !question.required || given(question).length > 0);
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    // The disabled button isn't enough, since requestSubmit from the free text gets here without
    // it.
    if (!isComplete) return;
    // A single question sends the bare answer, such as 'Yes'. Several send a line each, such as
    // 'Colours: red, blue', and an optional one left open keeps its line with nothing after the
    // colon.
    const lines = questions.map((question) => {
      const answer = given(question).join(', ');
      return questions.length === 1 ? answer : `${question.question}: ${answer}`;
    });
    const answer = lines.join('\n');
    // The settings go along only if the text is exactly an option label of the first question. Own
    // words such as 'Yes, but later' go out without the edits.
    const isOffered = questions[0]?.options.some(({ label }) => label === answer);
    onAnswer(isOffered ? answerWithSettings(answer, settings, edits) : answer);
  };
  return (
    <form ref={form} className="chat-question" onSubmit={onSubmit} data-action-ui-id="chat.question">
      <QuestionWaitingFlow />
      <div className="chat-question-parts">
        {questions.map((question) => (
          <Question
            key={question.id}
            question={question}
            chosen={answers[question.id] ?? []}
            onChange={(next) => setAnswers({ ...answers, [question.id]: next })}
          />
        ))}
        {sent}
        {settings.length > 0 && (
          <QuestionSettings
            settings={settings}
            edits={edits}
            onChange={(next) => {
              setEdits(next);
              // Whoever sets it up as he wants it means to have it so.
              const [
                {
                  id,
                  options: [yes],
                } = questions[0]!,
              ] = questions;
              // Picks the first option of the first question, but only while that question has no
              // entry at all: an emptied list is still an entry, so an option that was unticked
              // stays so.
              if (yes && !answers[id]) setAnswers({ ...answers, [id]: [yes.label] });
            }}
          />
        )}
      </div>
      <footer>
        <Button type="submit" size="s" look="primary" disabled={!isComplete} actionId="chat.question-answer">
          {t('回答')}
        </Button>
      </footer>
    </form>
  );
}

interface QuestionProps {
  question: ControllerQuestion;
  chosen: readonly string[];
  onChange(chosen: readonly string[]): void;
}

function Question({ question, chosen, onChange }: QuestionProps) {
  const t = useTranslate();
  // Groups the radio buttons of this question; with a shared name, a choice here would clear the
  // one in another question of the form.
  const name = useId();
  const { header, options, multiple, allowOther } = question;
  const labels = options.map(({ label }) => label);
  // There is one such text at most, because write drops the former one before it adds the next.
  const other = chosen.find((text) => !labels.includes(text)) ?? '';
  const choose = (label: string, isOn: boolean) => {
    // A radio button replaces the whole list, free text included, while a checkbox adds or removes
    // just its own label.
    if (!multiple) onChange([label]);
    else onChange(isOn ? [...chosen, label] : chosen.filter((text) => text !== label));
  };
  const write = (text: string) => {
    // With multiple answers the ticked labels stay and the new text follows them: 'a' ticked and
    // 'old' written become 'a' and 'new'. Otherwise own words take the place of the chosen option.
    const kept = multiple ? chosen.filter((each) => labels.includes(each)) : [];
    onChange(text === '' ? kept : [...kept, text]);
  };
  return (
    <fieldset>
      <legend role="alert">
        <QuestionIcon />
        <span>
          {header && <small>{withVisibleOrder(header)}</small>}
          {withVisibleOrder(question.question)}
        </span>
      </legend>
      {options.map(({ label, description, recommended }) => (
        <label key={label}>
          <input
            type={multiple ? 'checkbox' : 'radio'}
            name={name}
            checked={chosen.includes(label)}
            onChange={({ target }) => choose(label, target.checked)}
          />
          <span>
            {label}
            {recommended && <em> · {t('推荐')}</em>}
            <QuestionSelectionCheck selected={chosen.includes(label)} />
            {description && <small>{description}</small>}
          </span>
        </label>
      ))}
      {(allowOther || options.length === 0) && (
        <textarea
          className="ui-input ui-textarea"
          rows={1}
          aria-label={t('其他回答')}
          placeholder={t(options.length > 0 ? '其他回答' : '输入回复…')}
          value={other}
          onChange={({ target }) => write(target.value)}
          onKeyDown={(event) => {
            // With shift held, the key keeps its usual effect, such as a line break.
            if (event.shiftKey || !entersText(event)) return;
            event.preventDefault();
            // Unlike submit(), this fires the submit event, so onSubmit runs with its check that
            // all is answered.
            event.currentTarget.form?.requestSubmit();
          }}
        />
      )}
    </fieldset>
  );
}
