// How a helper works: a request like any other, but with a conversation of its own, tools that only read, and no helpers.
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import { createPlainController, type PlainWork } from '../controller/plain-request.ts';
import { createTaskTools } from '../intent/request-tools.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import type { AgentTransport, TurnRequest } from '../turns/agent-transport.ts';
import { unseenTurn } from '../turns/shown-turn.ts';
import type { ChildExecutor, ChildHandle } from './child-agents.ts';

/**
 * What a helper borrows from the request it works for. `threadKey` is left out of `place` because
 * each helper puts its own id there.
 */
export interface ChildWork extends Pick<PlainWork, 'chosen' | 'texts' | 'ledger'> {
  readonly place: Omit<PlainWork['place'], 'threadKey'>;
  readonly transport: Pick<AgentTransport, 'stream' | 'cancel'>;
  /** What the request may cost that it works for, once that has begun. */
  budget?(): Required<NonNullable<TurnRequest['budget']>> | undefined;
  catalog(): readonly CatalogTool[];
  /** That refuses what it is told to refuse. */
  actions(refusalOf: (method: string) => { code: string; message: string } | undefined): RequestActions;
}

/**
 * Given to the model as the result of a refused call, so the message tells it what to do instead.
 */
const READS_ONLY = {
  code: 'CHILD_AGENT_READ_ONLY',
  message: 'A helper only reads. Tell what should be done.',
};
/** Of all helpers of a message together: each costs money, and a page that one has read may ask for ever more of them. */
const MOST_ASKED = 120;
const roleText = (role: string) =>
  `You are an isolated child agent acting as ${role}. Complete only this delegated goal, use available read tools when needed, and return a concise evidence-based result. Do not claim host mutations.`;
/**
 * Gives an empty string for no messages, which lets callers drop it when they join prompts.
 */
const followUp = (messages: readonly string[]) =>
  messages.length > 0 ? `[Follow-up from the parent agent]\n${messages.join('\n')}` : '';

/**
 * Methods under `agent.` are left out even when they only read, so a helper can't start or steer
 * helpers.
 */
const mayUse = ({ nature, method }: CatalogTool): boolean =>
  nature === 'read' && !method.startsWith('agent.');

/**
 * `asked` lives in this closure, so all children run by the returned executor share it. Making a
 * new executor for each child would give each a full allowance.
 */
export function childExecutor(work: ChildWork): ChildExecutor {
  let asked = 0;
  const stream: AgentTransport['stream'] = (request) => {
    // The check comes before the count: calls 1 to 120 go through and the 121st throws. A call
    // counts even if its stream then fails.
    if (asked === MOST_ASKED) throw failure('AGENT_ROLE_STEP_LIMIT');
    asked += 1;
    return work.transport.stream(request);
  };
  return async (child) => {
    const { id, goal, role, signal } = child;
    const { chosen, texts, ledger, place } = work;
    // The list is taken once per child and used twice: it limits the tools offered, and it decides
    // which calls are refused.
    const own = work
      .catalog()
      .filter(mayUse)
      .map(({ method }) => method);
    // Needed besides the tool list, since a model can still name a method that it was not offered.
    const actions = work.actions((method) => (own.includes(method) ? undefined : READS_ONLY));
    const tools = { ...createTaskTools(work.catalog, chosen.provider, own), isVisible: () => true };
    const budget = work.budget?.();
    // Each round is a new controller run under the same thread key. The first prompt is the goal;
    // later ones hold just the messages that came in as the run before was ending. `userText`
    // stays the goal throughout.
    for (let prompt = goal; ; ) {
      const { work: answer, run } = createPlainController({
        ...{ chosen, texts, ledger, actions, tools, signal, prompt, userText: goal },
        place: { ...place, threadKey: id },
        ...(budget && { policy: budget.policy, paidBy: budget }),
        systemPrompt: roleText(role),
        transport: transportOf({ ...work.transport, stream }, child, place.projectId),
        shown: { ...unseenTurn(id), call: ({ method }) => calledBy(child, method) },
        questions: { ask: async () => undefined },
        belongingTo: async () => ({ instructions: '', media: [] }),
        saved: async () => {},
        onRequestId() {},
      });
      await answer();
      // Checked before the status, so a cancelled child rejects with an `AbortError` and not with
      // the failure code of its last event.
      if (signal.aborted) throw new DOMException('Child request cancelled', 'AbortError');
      const { status, events, finalText = '' } = run();
      // A run that did not complete is told by the code in its last event, or by
      // `AGENT_SEND_FAILED` where that has none.
      if (status !== 'completed') throw failure(String(events.at(-1)?.detail?.code ?? 'AGENT_SEND_FAILED'));
      // Messages may have arrived after the last turn took its own. If there are some, the answer
      // just given is not returned and another round begins; the result is the text of the last
      // round.
      const more = child.takeMessages(true);
      if (more.length === 0) return finalText;
      prompt = followUp(more);
    }
  };
}

/**
 * Tells the parent which method was called. Status and receipt are dropped, as a helper's calls
 * have no lines of their own to update.
 */
function calledBy(child: ChildHandle, method: string) {
  child.emit({ type: 'tool', text: method });
  return { status() {}, receipt() {} };
}

/** Each turn hears what was added meanwhile. A line of its own ends with the helper, and whatever the provider still does for it. */
function transportOf(
  { stream, cancel }: ChildWork['transport'],
  child: ChildHandle,
  projectId: string,
): PlainWork['transport'] {
  const { id, signal } = child;
  return {
    // Messages are taken as each turn starts, so one that arrives during a turn waits for the
    // next, or for the look after the run. Empty parts are filtered out, so a turn with nothing to
    // add keeps its prompt unchanged.
    async stream(request: TurnRequest) {
      let requestId = '';
      try {
        const answer = await stream({
          ...request,
          prompt: [request.prompt, followUp(child.takeMessages())].filter(Boolean).join('\n\n'),
          conversationId: id,
          background: true,
          onRequestId(given) {
            // Kept here for the cancel below and passed on, so that the controller still hears it.
            requestId = given;
            request.onRequestId?.(given);
          },
        });
        if (answer.text.trim() !== '') child.emit({ type: 'text', text: answer.text });
        return answer;
      } catch (error) {
        // Without an id there is nothing that could be cancelled, and the error simply goes on.
        if (signal.aborted && requestId) {
          // If cancelling fails too, it is unknown whether the provider still works, and that
          // replaces the first error. If it succeeds, the first error is thrown below.
          await cancel(requestId, projectId).catch((failed: unknown) => {
            const text = `CANCEL_OUTCOME_UNKNOWN:${requestId}:${messageOf(failed)}`;
            throw failure('CANCEL_OUTCOME_UNKNOWN', { text });
          });
        }
        throw error;
      }
    },
  };
}
