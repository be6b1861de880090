// Has the request at work hear what its user adds. It stands in the conversation at once, and says there whether it was heard.
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type { AgentControllerRun } from '../../config/contracts/agents/controller-runs.ts';
import { agentMessageAuthoredText } from '../../config/contracts/agents/steering.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { contextIn } from './controller/new-request.ts';
import type { SteeringTarget } from './controller/steering.ts';
import { isEnded } from './controller/ways-on.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { type PreparedMessage, saidWith, type WrittenMessage } from './conversations/message-preparation.ts';
import { queuedRequestSnapshot } from './conversations/queued-request.ts';
import { isReferenceFault } from './conversations/references/reference-checks.ts';
import { hasRunEnded } from './conversations/runs/run-calls.ts';
import { steeringMessageId } from './conversations/runs/steering-messages.ts';

export interface SteerSenderHost {
  readonly conversation: AgentConversationStore;
  /** What works here now, unless it is being stopped; else the goal that pauses. */
  target(): Promise<SteeringTarget | undefined>;
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
  /** That the message names by its own words, or that was chosen for it. */
  skillNamedIn(text: string, skillId?: string): Promise<string | undefined>;
  /** What is added now. */
  hear?(text: string): void;
}

/** Its request has just ended: the message is sent like any other. */
const TOO_LATE: readonly string[] = ['AGENT_STEER_NO_ACTIVE_TURN', 'AGENT_STEER_REQUEST_CHANGED'];

const isLive = (target: SteeringTarget | undefined): target is SteeringTarget =>
  target !== undefined && !isEnded(target.run());

/** What its request didn't hear before it ended can be sent again. */
const statusAfter = (run: AgentControllerRun, inputId: string) => {
  if (run.status === 'cancelled') return run.status;
  if (run.steering?.appliedIds.includes(inputId)) return 'applied';
  return hasRunEnded(run) ? 'failed' : 'accepted';
};

/** False where nothing at work can hear it any more; the message is then still to be sent. */
export function createSteerSender({ conversation, target, prepared, skillNamedIn, hear }: SteerSenderHost) {
  return async (message: WrittenMessage, queueItemId?: string): Promise<boolean> => {
    const first = await target();
    if (!isLive(first)) return false;
    const { requestId } = first.run();
    if (conversation.state.getState().status !== 'ready') throw failure('AGENT_STEER_CONTEXT_NOT_READY');
    const text = draftOf(message.tokens).trim();
    const [{ providerPrompt, references }, skillId] = await Promise.all([
      prepared(message, queueItemId !== undefined).catch((error) => {
        if (!isReferenceFault(error)) throw error;
        throw failure('AGENT_STEER_REFERENCE_INVALID', {}, { cause: error });
      }),
      skillNamedIn(text, message.skillId),
    ]);
    const own = await target();
    if (!isLive(own) || own.run().requestId !== requestId) return false;

    const said = saidWith(text, message, references);
    const id = `steer_${Date.now()}_${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`;
    const messageId = steeringMessageId(requestId, id);
    const executionContext = contextIn(providerPrompt, text);
    const origin = queueItemId !== undefined && { queueItemId };
    // A picture may be all that is added.
    const authored = agentMessageAuthoredText(said) || references.map(({ label }) => label).join(' ');
    const input = {
      ...{ id, text: authored, message: said },
      selection: queuedRequestSnapshot(message.settings ?? {}, message),
      ...origin,
      ...(skillId && { skillId }),
      ...(executionContext && { executionContext }),
    };
    hear?.(text);
    const shown = { role: 'user', requestId, parentId: own.answerId, createdAt: Date.now() } as const;
    const data = { steering: true, inputId: id };
    conversation.appendMessage({ ...said, ...shown, id: messageId, status: 'accepting', data });
    try {
      await own.steer(requestId, input);
    } catch (error) {
      if (TOO_LATE.includes(failureOf(error).code)) {
        conversation.mutateMessages((messages) => messages.filter((each) => each.id !== messageId));
        return false;
      }
      conversation.change(messageId, (each) => ({ ...each, status: 'failed', error: true }));
      await conversation.flush().catch(() => {});
      throw error;
    }
    const status = statusAfter(own.run(), id);
    conversation.change(messageId, (each) => ({ ...each, status, data: { ...data, ...origin } }));
    // Its request has it, whatever becomes of the conversation's own copy.
    await conversation.flush().catch(() => {});
    return true;
  };
}
