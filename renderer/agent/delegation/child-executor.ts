// How a helper works: with a conversation of its own, tools that only read, and no helpers of its own.
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import type { Place } from '../methods/agent-method.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import { type NormalizedToolCall, runToolLoop, type ToolResultEntry } from '../turns/tool-loop.ts';
import { answerFor, contentFor } from '../turns/turn-calls.ts';
import type { ChildExecutor, ChildHandle } from './child-agents.ts';

export interface ChildWork {
  readonly chosen: ChosenProvider;
  readonly place: Omit<Place, 'requestId' | 'provider'>;
  readonly transport: Pick<AgentTransport, 'stream' | 'cancel'>;
  catalog(): readonly CatalogTool[];
  /** That refuses what it is told to refuse. */
  actions(refusalOf: (method: string) => { code: string; message: string } | undefined): RequestActions;
}

const READS_ONLY = {
  code: 'CHILD_AGENT_READ_ONLY',
  message: 'A helper only reads. Tell what should be done.',
};
const roleText = (role: string) =>
  `You are an isolated child agent acting as ${role}. Complete only this delegated goal, use available read tools when needed, and return a concise evidence-based result. Do not claim host mutations.`;
const followUp = (messages: readonly string[]) =>
  messages.length > 0 ? `\n\n[Follow-up from the parent agent]\n${messages.join('\n')}` : '';

const mayUse = ({ nature, method }: CatalogTool): boolean =>
  nature === 'read' && !method.startsWith('agent.');

export const childExecutor =
  (work: ChildWork): ChildExecutor =>
  async (child) => {
    const { signal } = child;
    const actions = work.actions((method) =>
      work.catalog().some((tool) => tool.method === method && mayUse(tool)) ? undefined : READS_ONLY,
    );
    let carried: readonly string[] = [];
    for (let isFirst = true; ; isFirst = false) {
      const text = await runCycle(work, child, actions, carried, isFirst);
      if (signal.aborted) throw new DOMException('Child request cancelled', 'AbortError');
      carried = child.takeMessages(true);
      if (carried.length === 0) return text;
    }
  };

/** Until it answers in words. */
async function runCycle(
  { chosen, place, transport, catalog }: ChildWork,
  child: ChildHandle,
  actions: RequestActions,
  carried: readonly string[],
  isFirst: boolean,
): Promise<string> {
  const { id, goal, role, signal } = child;
  const { projectId } = place;
  let requestId = '';
  let delivered = 0;

  function execute(call: NormalizedToolCall) {
    child.emit({ type: 'tool', text: call.method });
    const own = requestId || `${id}-${call.callId}`.replaceAll(/[^A-Za-z0-9_-]/g, '_').slice(0, 160);
    return actions.invoke({ ...place, requestId: own, provider: chosen.provider }, call, { signal });
  }

  /** Its line ends with it, and whatever the provider still does for it. */
  async function stopped(error: unknown): Promise<never> {
    if (signal.aborted && requestId) {
      await transport.cancel(requestId, projectId).catch((failed: unknown) => {
        const text = `CANCEL_OUTCOME_UNKNOWN:${requestId}:${messageOf(failed)}`;
        throw failure('CANCEL_OUTCOME_UNKNOWN', { text });
      });
    }
    throw error;
  }

  async function providerTurn(results: readonly ToolResultEntry[], turn: number) {
    const told = followUp([...(turn === 0 ? carried : []), ...child.takeMessages()]);
    const toolResults = results.slice(delivered).map((entry) => {
      return { callId: entry.callId, content: contentFor(entry) };
    });
    delivered = results.length;
    const tools = catalog().filter(mayUse);
    const answer = await transport
      .stream({
        ...chosen,
        prompt: isFirst && turn === 0 ? goal + told : told.trim(),
        systemPrompt: roleText(role),
        projectId,
        threadKey: id,
        conversationId: id,
        background: true,
        tools: tools.map(({ method, description, inputSchema }) => ({ method, description, inputSchema })),
        toolResults,
        toolChoice: 'auto',
        signal,
        onRequestId(given) {
          requestId = given;
        },
        answerCall: async (call) => answerFor(await execute(call)),
      })
      .catch(stopped);
    if (answer.text.trim() !== '') child.emit({ type: 'text', text: answer.text });
    return answer;
  }

  const { text, cancelled } = await runToolLoop({
    providerTurn: ({ modelMessages, turn }) => providerTurn(modelMessages, turn),
    execute,
    isOver: () => actions.stopped() !== undefined,
    allowEmptyFinalRetry: true,
    signal,
  });
  if (cancelled) throw new DOMException('Child request cancelled', 'AbortError');
  return text;
}
