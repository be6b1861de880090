// A request waits for its user: the question is in the project before he sees it, and so is his answer before anything rests on it.

import type { AgentControllerEvent } from '../../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { answeredChain } from '../answers/question-chain.ts';
import type { ControllerHost } from './controller-host.ts';
import {
  type ControllerQuestionRequest,
  type HostQuestionKind,
  isAnswerTo,
  type QuestionTransport,
} from './questions.ts';

export type AskedBy =
  { readonly questionTransport: QuestionTransport } | ({ readonly kind: HostQuestionKind } & JsonObject);

export interface AskedAs {
  /** How it is written down, where that isn't simply as a question. */
  readonly event?: { readonly type: string; readonly detail: JsonObject };
  /** Ends with whoever waits for the answer. */
  readonly waits?: AbortSignal;
}

export interface Asking {
  /** Nothing when the request was stopped instead. */
  ask(question: ControllerQuestionRequest, by: AskedBy, as?: AskedAs): Promise<string | undefined>;
  /** The request waits from then on, and nobody is asked yet. */
  record(question: ControllerQuestionRequest, by: AskedBy, as?: AskedAs): Promise<void>;
  /** What was asked already; `isLost` where the turn that it was asked in is gone. */
  hear(question: ControllerQuestionRequest, isLost?: boolean): Promise<string | undefined>;
}

const timesAsked = (events: readonly AgentControllerEvent[], { callId }: ControllerQuestionRequest): number =>
  events.filter(({ type, detail }) => type === 'question.requested' && detail?.callId === callId).length;

const RUNNING = { status: 'running', pending: undefined } as const;

export function createAsking({
  log,
  questions,
  shown,
  signal,
}: Pick<ControllerHost, 'log' | 'questions' | 'shown' | 'signal'>): Asking {
  async function hear(
    question: ControllerQuestionRequest,
    isLost = false,
    waits?: AbortSignal,
  ): Promise<string | undefined> {
    const { callId, questions: asked } = question;
    const text = asked.map((each) => each.question).join('\n');
    const times = timesAsked(log.run().events, question);
    const shownId = times > 1 ? `${callId}:${times}` : callId;
    shown.question(shownId, text, 'waiting-question', { phase: 'awaiting' });
    const until = waits ? AbortSignal.any([signal, waits]) : signal;
    let answer = await questions.ask(question, until);
    // The question stays open.
    while (answer !== undefined && !isAnswerTo(question, answer)) {
      await log.event('question.answer.unresolved', { question, answer });
      answer = await questions.ask(question, until);
    }
    if (answer === undefined) {
      if (!signal.aborted) await log.event('question.expired', { callId }, RUNNING);
      shown.question(shownId, text, 'cancelled', { phase: 'interrupted', detail: text });
      return undefined;
    }
    shown.question(shownId, `${text}\n\n**${answer}**`, 'completed', answeredChain(asked, answer));
    const type = isLost ? 'question.answer.context-unavailable' : 'question.answered';
    await log.event(type, { question, answer }, RUNNING);
    return answer;
  }

  async function record(
    question: ControllerQuestionRequest,
    by: AskedBy,
    { event }: AskedAs = {},
  ): Promise<void> {
    const { events } = log.run();
    // Some models count their calls anew in each reply.
    const isOfModel = 'questionTransport' in by;
    const reply = isOfModel ? events.findLastIndex(({ type }) => type === 'provider.turn.completed') + 1 : 0;
    if (timesAsked(events.slice(reply), question) > 0) throw failure('AGENT_QUESTION_CALL_ID_REUSED');
    const pending = { ...question, ...by };
    const { type, detail } = event ?? { type: 'question.requested', detail: pending };
    await log.event(type, detail, { status: 'waiting-question', pending });
  }

  return Object.freeze({
    async ask(question, by, as = {}) {
      await record(question, by, as);
      return hear({ ...question, ...by }, false, as.waits);
    },
    record,
    hear: (question, isLost) => hear(question, isLost),
  } satisfies Asking);
}
