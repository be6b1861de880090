/*
 * Shows questions of the conversation in a foldable section, in two forms. QuestionHistoryCard
 * takes entries that may be answered, refused or still open, and sums up their state beside the
 * title. AnsweredQuestionHistory takes a list in which everything counts as answered, and adds the
 * files given with an answer. In both, the trigger flips a local flag that the disclosure below it
 * follows, so opening and closing is not reported to the parent.
 */
import { useState } from 'react';
import type { AnsweredQuestion } from '../../agent/answers/question-chain.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { AccordionTrigger } from '../parts/accordion-trigger.tsx';
import { FileChip } from '../parts/file-views.tsx';
import { QuestionAttachmentTile, QuestionIcon } from './question-pieces.tsx';

export interface QuestionHistoryEntry {
  readonly callId: string;
  /**
   * When this is absent or empty, the row falls back to the single question text; when it has
   * items, that text is not drawn even if it is set.
   */
  readonly questions?: readonly {
    readonly id: string;
    readonly header?: string;
    readonly question: string;
    /**
     * The label is also the React key of its list item, so two options of one question must not
     * share a label.
     */
    readonly options: readonly { readonly label: string; readonly description?: string }[];
  }[];
  /** Where it has no questions of its own. */
  readonly question?: string;
  readonly answer?: string;
  /**
   * Counted for the summary beside the title and used for nothing else: the row itself looks the
   * same with or without it.
   */
  readonly resolved?: boolean;
  /** Not taken: it stays open. */
  readonly rejected?: boolean;
}

export interface QuestionHistoryCardProps {
  entries: readonly QuestionHistoryEntry[];
  /**
   * Kind and label together form the React key, so the same pair should not come twice. These
   * chips stand outside the disclosure and stay in sight while it is closed.
   */
  references?: readonly { readonly kind: string; readonly label: string }[];
}

/** All that was asked in a turn. */
export function QuestionHistoryCard({ entries, references = [] }: QuestionHistoryCardProps) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  // Counts entries, not the questions inside them: one resolved entry holding three questions adds
  // 1.
  const count = entries.filter(({ resolved }) => resolved).length;
  // Shown only while nothing is resolved. With one resolved and one rejected entry the summary
  // gives the count 1, and the refusal is told in its own row. With none resolved, a single
  // rejected entry is enough to replace the waiting text.
  const open = entries.some(({ rejected }) => rejected) ? '回答未采用' : '等待回答';
  return (
    <section className="chat-question-history">
      <div data-action-ui-id="chat-question-history-toggle">
        <AccordionTrigger expanded={isOpen} onToggle={() => setIsOpen(!isOpen)} label="问题卡片">
          <QuestionIcon />
          <strong data-action-ui-id="production-plan.agent-protocol-message.layout-or-component-43">
            {t('问题卡片')}
          </strong>
          <small>{count > 0 ? t('已回答 {count}', { count }) : t(open)}</small>
        </AccordionTrigger>
      </div>
      {references.length > 0 && (
        <div data-action-ui-id="chat-question-history-attachment">
          {references.map(({ kind, label }) => (
            <FileChip key={`${kind} ${label}`} filename={label} fileType={kind} />
          ))}
        </div>
      )}
      <MotionDisclosure open={isOpen}>
        {entries.map(({ callId, questions = [], question, answer, rejected }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a question is there again with each answer to it, and none changes its place
          <div key={`${callId} ${index}`} className="chat-question-row">
            {questions.length === 0 && <p>{question}</p>}
            {questions.map((each) => (
              <div key={each.id}>
                {each.header && <strong>{each.header}</strong>}
                <p>{each.question}</p>
                <ul>
                  {each.options.map(({ label, description }) => (
                    <li key={label}>
                      {label} {description && <small>{description}</small>}
                    </li>
                  ))}
                </ul>
              </div>
            ))}
            {answer && <p>{t('你的回答：{answer}', { answer })}</p>}
            {rejected && (
              <p className="ui-error" role="alert" data-action-ui-id="agent-question-history-error">
                {t('回答未被采用，已保留原问题')}
              </p>
            )}
          </div>
        ))}
      </MotionDisclosure>
    </section>
  );
}

export interface AnsweredQuestionHistoryProps {
  questions: readonly AnsweredQuestion[];
  /**
   * Read once, as the initial state: changing it on a mounted section neither opens nor closes it.
   */
  defaultExpanded?: boolean;
}

/** What the user has said to each. */
export function AnsweredQuestionHistory({ questions, defaultExpanded = true }: AnsweredQuestionHistoryProps) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(defaultExpanded);
  return (
    <section className="chat-question-history">
      <div data-action-ui-id="chat-question-history-toggle">
        <AccordionTrigger expanded={isOpen} onToggle={() => setIsOpen(!isOpen)} label="问题卡片">
          <QuestionIcon actionId="chat-question-history-icon" />
          <strong>{t('问题卡片')}</strong>
          <small>{t('已回答 {count}', { count: questions.length })}</small>
        </AccordionTrigger>
      </div>
      <MotionDisclosure open={isOpen}>
        <div data-action-ui-id="chat-question-history-content">
          {questions.map(({ question, answer, attachments = [] }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two may ask in the same words, and none changes its place
            <div key={index} className="chat-question-row">
              <p>{question}</p>
              <strong>{answer}</strong>
              {attachments.length > 0 && (
                <div>
                  {attachments.map((file) => (
                    <QuestionAttachmentTile key={file.filename} {...file} />
                  ))}
                </div>
              )}
            </div>
          ))}
        </div>
      </MotionDisclosure>
    </section>
  );
}
