// How the end of a request reads, where its own words don't tell it.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import { stoppedText } from './request-end.ts';

type Shown = Partial<AgentChatMessage>;

/** What was said stays; how it would have gone on, nobody knows. */
export const openEnd = (code: string): Shown => ({
  kind: 'unknown-outcome',
  status: 'outcome-unknown',
  error: true,
  data: { failure: { code } },
});

/** `words` are those that its model has said last. */
export function shownEnd(
  { status, finalText = '', events, toolResults = [] }: AgentControllerRun,
  actions: Pick<RequestActions, 'stopped'>,
  words = '',
): Shown | undefined {
  const stopped = actions.stopped();
  if (status === 'outcome-unknown') return openEnd('AGENT_MEDIA_ORDER_OPEN');
  if (!stopped || status === 'completed') return undefined;
  const { code, error } = objectOf(events.at(-1)?.detail);
  const reason = textOf(
    objectOf(error).code ?? toolResults.findLast((each) => each.error)?.error?.code ?? code,
  );
  const said = finalText || (stopped === 'repetition' && words) || stoppedText(stopped, reason);
  return { kind: 'message', error: false, text: said, status: 'completed', data: undefined };
}
