/*
 * Draws what surrounds a conversation, such as attachments, a question, a queue or a workflow,
 * from one object of simulated states. A part appears only while its state is set. The queue and
 * the mention list change nothing themselves: they report through onChange, and the owner hands
 * new states back in.
 */
import { useMemo } from 'react';
import type { ControllerQuestionRequest } from '../agent/controller/questions.ts';
import { createUserQuestions } from '../agent/controller/user-questions.ts';
import { MentionSuggestionList } from '../agent-chat/composer/composer-menu.tsx';
import { AttachmentPreview } from '../agent-chat/parts/file-views.tsx';
import { QuestionCard } from '../agent-chat/questions/question-card.tsx';
import { QueueList } from '../agent-chat/queue-list.tsx';
import type { SimulatedStates } from './chat-simulation.ts';
import { useSampleText } from './sample-text.ts';
import { Row } from './section.tsx';
import { WorkflowSample } from './workflow-sample.tsx';

export interface SimulatedViewsProps {
  states: SimulatedStates;
  /**
   * Gets only the state that changed, such as { mentions: undefined }. A receiver that put it in
   * place of its whole set would lose the other parts.
   */
  onChange(states: SimulatedStates): void;
}

/** What stands around a conversation while something waits in it. */
export function SimulatedViews({ states, onChange }: SimulatedViewsProps) {
  const t = useSampleText();
  // Presence decides what is drawn, not length: an empty array is truthy, so a queue handed back
  // without entries still renders QueueList.
  const { files, question, queue, mentions, threads, workflow } = states;
  return (
    <>
      {files && (
        <Row>
          {files.files.map(({ filename }) => (
            <AttachmentPreview key={filename} filename={filename} loading={files.loading} />
          ))}
        </Row>
      )}
      {question && <SampleQuestion request={question} />}
      {queue && (
        <QueueList
          queue={queue}
          onChange={(change) => onChange({ queue: change(queue) })}
          onSendNow={(sent) => onChange({ queue: queue.filter(({ id }) => id !== sent) })}
          onRetry={(sent) => onChange({ queue: queue.filter(({ id }) => id !== sent) })}
          onTakeBack={(taken) => onChange({ queue: queue.filter(({ id }) => id !== taken) })}
        />
      )}
      {mentions && (
        <div className="gallery-mentions">
          <MentionSuggestionList
            projectId="film"
            items={mentions}
            activeIndex={0}
            onPick={() => onChange({ mentions: undefined })}
          />
        </div>
      )}
      {threads && (
        <ol data-simulated-threads="">
          {threads.map((title) => (
            <li key={title}>{t(title)}</li>
          ))}
        </ol>
      )}
      {workflow && <WorkflowSample sample={workflow} />}
    </>
  );
}

/** Gone once it is answered. */
function SampleQuestion({ request }: { request: ControllerQuestionRequest }) {
  // The questions and the pending ask are made together for one request and kept across renders;
  // made on each render, they would put an unanswered question back on the card. The promise is
  // dropped because nothing here waits for the answer, and no one holds the controller, so the ask
  // is not aborted from here.
  const questions = useMemo(() => {
    const asked = createUserQuestions();
    void asked.ask(request, new AbortController().signal);
    return asked;
  }, [request]);
  return <QuestionCard questions={questions} projectId="" />;
}
