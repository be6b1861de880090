// What a conversation shows of a request while it is taken to a verified answer: all of it follows from the record of the request, which
// is told anew with each of its steps. Only the words of a model come faster.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { settleAgentRequestProgress } from '../../../media-generation/progress/generation-progress.ts';
import type { ShownTurn } from '../../turns/shown-turn.ts';
import { createTransportEventProjector } from './event-projector.ts';
import { messageStatus } from './forsaken-messages.ts';
import { createLiveActivities, type SetActivities } from './live-activities.ts';
import { withCallOutcome } from './message-call.ts';
import { safeId } from './protocol-messages.ts';
import { projectControllerRun } from './run-messages.ts';

export interface ShownRun extends ShownTurn {
  /** How far it is. */
  project(run: AgentControllerRun): void;
}

const ENDS: Readonly<Record<string, string>> = {
  completed: 'run.completed',
  cancelled: 'run.cancelled',
  failed: 'run.failed',
};

export function showRun(shown: ShownTurn, requestId: string, setActivities: SetActivities): ShownRun {
  const { answerId, mutateMessages } = shown;
  const live = createLiveActivities(setActivities, requestId);
  const projectEvent = createTransportEventProjector({ requestId, writeMessages: mutateMessages });
  let status: AgentControllerRun['status'] | undefined;

  /** What it is busy with stands beside what its record says. */
  const change: ShownRun['change'] = (members) => {
    const dataOf = (known: typeof members.data) => members.data && { ...known, ...members.data };
    mutateMessages((messages) =>
      messages.map((message) => {
        if (message.id !== answerId) return message;
        return { ...message, ...members, ...('data' in members && { data: dataOf(message.data) }) };
      }),
    );
  };

  return Object.freeze<ShownRun>({
    ...shown,
    change,
    project(run) {
      settleAgentRequestProgress(run.projectId, requestId, run.status);
      mutateMessages((messages) => projectControllerRun(messages, run, answerId));
      const end = run.status === status ? undefined : ENDS[run.status];
      status = run.status;
      if (end) live.tell(end);
    },
    onEvent(event) {
      live.onEvent(event);
      if (event.type === 'notice') change({ data: { notice: event.text } });
      else projectEvent(event, answerId);
    },
    // All of these follow from its record.
    words: () => '',
    forgetWords() {},
    keepWords() {},
    settle() {},
    question(callId, text, state, chain) {
      if (state === 'waiting-question') live.tell('question.requested');
      else if (state === 'completed') live.tell('question.answered');
      // Nobody has answered it, so its record says nothing of it.
      else shown.question(callId, text, state, chain);
    },
    call({ callId, method }) {
      live.tell('tool.started', { method });
      const id = `${requestId}:protocol:tool:${safeId(callId)}`;
      return {
        status(state) {
          if (state === 'waiting-approval') live.tell('tool.awaiting-approval', { method });
        },
        receipt(receipt) {
          live.ended(method, receipt);
          if (receipt.status === 'outcome-unknown') return;
          // Its request may have ended before it did.
          mutateMessages((messages) => {
            const at = messages.findIndex((each) => each.id === id && each.status === 'outcome-unknown');
            const outcome = { status: receipt.status };
            return at < 0
              ? messages
              : messages.with(at, withCallOutcome(messages[at]!, messageStatus(receipt.status), outcome));
          });
        },
      };
    },
  });
}
