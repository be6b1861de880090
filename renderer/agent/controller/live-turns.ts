// A turn of a model with all that it asks the user on the way: it rests while he thinks, and goes on with his answer.

import type { AgentControllerEvent } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { isOutcomeUnknown, outcomeUnknown } from '../methods/agent-method.ts';
import type { Asking } from './asking.ts';
import type { ControllerHost } from './controller-host.ts';
import { createNativeQuestionSlots } from './native-question-slots.ts';
import type { ModelReply } from './next-step.ts';
import { normalizeQuestionRequest } from './questions.ts';

const LOST = 'AGENT_QUESTION_NATIVE_CONTEXT_LOST';

export type LiveTurns = ReturnType<typeof createLiveTurns>;

export function createLiveTurns({ log, signal }: Pick<ControllerHost, 'log' | 'signal'>, asking: Asking) {
  const slots = createNativeQuestionSlots<ModelReply | undefined>();

  /** The answer outlives the turn that it was for: whoever goes on with the request is told of it. */
  async function lost(error: unknown): Promise<never> {
    const { cause } = error as Error;
    if (failureOf(error).code !== LOST) throw error;
    if (signal.aborted) throw cause;
    const { callId, answer } = slots.lastAnswer()!;
    const asked = ({ type, detail }: AgentControllerEvent) =>
      type === 'question.requested' && detail?.callId === callId;
    const question = log.run().events.findLast(asked)?.detail;
    await log.event('question.answer.context-unavailable', { question, answer });
    throw isOutcomeUnknown(cause) ? outcomeUnknown(error) : error;
  }

  return Object.freeze({
    slots,
    /** Nothing when the request was stopped while it asked. */
    async take(turn: () => Promise<ModelReply | undefined>): Promise<ModelReply | undefined> {
      let reply = await slots.run(turn);
      while (slots.isWaiting()) {
        const question = normalizeQuestionRequest(log.run().pending);
        const answer = question && (await asking.hear(question));
        if (answer === undefined) {
          slots.cancel();
          return undefined;
        }
        slots.answer(answer);
        reply = await slots.takeContinuation()?.catch(lost);
      }
      return reply;
    },
  });
}
