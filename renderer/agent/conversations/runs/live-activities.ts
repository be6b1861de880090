// What a request is doing right now, told as it happens: for whoever watches, and for nobody later.
import { objectOf } from '../../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../../actions/tool-receipt.ts';
import { type ActivityEvent, type AgentActivity, reduceAgentActivity } from '../../answers/activities.ts';
import type { AgentTransportEvent } from '../../turns/agent-transport.ts';
import type { ShownTurn } from '../../turns/shown-turn.ts';
import { createTransportEventProjector } from './event-projector.ts';

export type SetActivities = (
  change: (activities: readonly AgentActivity[]) => readonly AgentActivity[],
) => void;

export interface LiveActivities {
  tell(type: string, more?: Partial<ActivityEvent>): void;
  /** Of a provider, which has requests of its own for each turn. */
  onEvent(event: AgentTransportEvent): void;
  ended(method: string, receipt: ToolReceipt): void;
}

/** A turn that ends isn't the end of its request, and how full a conversation is, is told elsewhere. */
const UNTOLD = ['run.completed', 'context.usage', 'notice'];

export function createLiveActivities(setActivities: SetActivities, requestId: string): LiveActivities {
  const tell: LiveActivities['tell'] = (type, more = {}) =>
    setActivities((known) => reduceAgentActivity(known, { at: Date.now(), ...more, type, requestId }));
  return Object.freeze<LiveActivities>({
    tell,
    onEvent: (event) => void (UNTOLD.includes(event.type) || tell(event.type, event)),
    ended(method, { status, error, data }) {
      if (status !== 'succeeded') return tell('tool.failed', { method, detail: error?.message ?? status });
      tell('tool.completed', { method });
      const { canonicalRevision, revision } = objectOf(data);
      const committed = [canonicalRevision, revision].find(Number.isInteger);
      if (method === 'canvas.edit' && committed !== undefined)
        tell('canvas.committed', { revision: Number(committed) });
    },
  });
}

/** For an answer that is no request of its own kind. */
export function watched(shown: ShownTurn, setActivities: SetActivities): ShownTurn {
  const { answerId, mutateMessages } = shown;
  const live = createLiveActivities(setActivities, answerId);
  const projectEvent = createTransportEventProjector({ writeMessages: mutateMessages });
  return Object.freeze<ShownTurn>({
    ...shown,
    onEvent(event) {
      live.onEvent(event);
      // Its thoughts, and what a program says between its actions, are no part of its answer.
      const isBeside = event.type === 'assistant.reasoning.delta' || 'itemId' in event;
      if (isBeside) projectEvent(event, answerId);
      else shown.onEvent(event);
    },
    call(call, requestId) {
      const { method } = call;
      const card = shown.call(call, requestId);
      live.tell('tool.started', { method });
      return {
        status(status) {
          if (status === 'waiting-approval') live.tell('tool.awaiting-approval', { method });
          card.status(status);
        },
        receipt(receipt) {
          live.ended(method, receipt);
          card.receipt(receipt);
        },
      };
    },
  });
}
