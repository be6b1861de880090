// A request waits for its user: the question is in the project before he sees it, and so is his answer before anything rests on it.
import { failure } from '../../../config/contracts/failure.ts';
import { answeredChain } from '../answers/question-chain.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { ControllerQuestionRequest } from './questions.ts';

export type HostQuestionKind = 'stage-confirmation' | 'bare-video-route' | 'short-video-plan';

export interface Asking {
  /** Nothing when the request was stopped instead. */
  ask(
    question: ControllerQuestionRequest,
    members: { readonly questionTransport: string } | { readonly kind: HostQuestionKind },
  ): Promise<string | undefined>;
  /** What was asked already. */
  hear(question: ControllerQuestionRequest): Promise<string | undefined>;
}

export function createAsking({
  log,
  questions,
  shown,
  signal,
}: Pick<ControllerHost, 'log' | 'questions' | 'shown' | 'signal'>): Asking {
  async function hear(question: ControllerQuestionRequest): Promise<string | undefined> {
    const { callId, questions: asked } = question;
    const text = asked.map((each) => each.question).join('\n');
    shown.question(callId, text, 'waiting-question', { phase: 'awaiting' });
    const answer = await questions.ask(question, signal);
    if (answer === undefined) {
      shown.question(callId, text, 'cancelled', { phase: 'interrupted', detail: text });
      return undefined;
    }
    shown.question(callId, `${text}\n\n**${answer}**`, 'completed', answeredChain(asked, answer));
    await log.event('question.answered', { question, answer }, { status: 'running', pending: undefined });
    return answer;
  }

  return Object.freeze({
    async ask(question, members) {
      const { callId } = question;
      const earlier = log.run().events.filter(({ type }) => type === 'question.requested');
      if (earlier.some(({ detail }) => detail?.callId === callId))
        throw failure('AGENT_QUESTION_CALL_ID_REUSED');
      const pending = { ...question, ...members };
      await log.event('question.requested', pending, { status: 'waiting-question', pending });
      return hear(question);
    },
    hear,
  } satisfies Asking);
}
