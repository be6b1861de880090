// A request waits for its user: the question is in the project before he sees it, and so is his answer before anything rests on it.
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { answeredChain } from '../answers/question-chain.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { ControllerQuestionRequest } from './questions.ts';

export type HostQuestionKind =
  'stage-confirmation' | 'bare-video-route' | 'short-video-plan' | 'generation-config-confirmation';

export interface AskedAs {
  /** How it is written down, where that isn't simply as a question. */
  readonly event?: { readonly type: string; readonly detail: JsonObject };
  /** Ends with whoever waits for the answer. */
  readonly waits?: AbortSignal;
}

export interface Asking {
  /** Nothing when the request was stopped instead. */
  ask(
    question: ControllerQuestionRequest,
    members: { readonly questionTransport: string } | ({ readonly kind: HostQuestionKind } & JsonObject),
    as?: AskedAs,
  ): Promise<string | undefined>;
  /** What was asked already. */
  hear(question: ControllerQuestionRequest): Promise<string | undefined>;
}

const RUNNING = { status: 'running', pending: undefined } as const;

export function createAsking({
  log,
  questions,
  shown,
  signal,
}: Pick<ControllerHost, 'log' | 'questions' | 'shown' | 'signal'>): Asking {
  async function hear(question: ControllerQuestionRequest, waits?: AbortSignal): Promise<string | undefined> {
    const { callId, questions: asked } = question;
    const text = asked.map((each) => each.question).join('\n');
    shown.question(callId, text, 'waiting-question', { phase: 'awaiting' });
    const answer = await questions.ask(question, waits ? AbortSignal.any([signal, waits]) : signal);
    if (answer === undefined) {
      if (!signal.aborted) await log.event('question.expired', { callId }, RUNNING);
      shown.question(callId, text, 'cancelled', { phase: 'interrupted', detail: text });
      return undefined;
    }
    shown.question(callId, `${text}\n\n**${answer}**`, 'completed', answeredChain(asked, answer));
    await log.event('question.answered', { question, answer }, RUNNING);
    return answer;
  }

  return Object.freeze({
    async ask(question, members, { event, waits } = {}) {
      const { callId } = question;
      const earlier = log.run().events.filter(({ type }) => type === 'question.requested');
      if (earlier.some(({ detail }) => detail?.callId === callId))
        throw failure('AGENT_QUESTION_CALL_ID_REUSED');
      const pending = { ...question, ...members };
      const { type, detail } = event ?? { type: 'question.requested', detail: pending };
      await log.event(type, detail, { status: 'waiting-question', pending });
      return hear(pending, waits);
    },
    hear: (question) => hear(question),
  } satisfies Asking);
}
