// What comes next for a request, as its record tells it. Whoever works on it asks after each turn of its model, and so does a window
// that takes up what another one has left: it goes on at the very same place.
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  CALL_OUTCOMES,
} from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { NormalizedToolCall } from '../turns/tool-calls.ts';
import type { WrittenForm } from '../turns/written-replies.ts';
import { type HostQuestionKind, normalizeQuestionRequest } from './questions.ts';
import { type WayOn, wayOn } from './ways-on.ts';

export type Call = NormalizedToolCall & Partial<ProviderToolCall>;

/** What a turn has brought. */
export interface ModelReply {
  readonly text: string;
  readonly calls: readonly Call[];
  readonly written?: WrittenForm;
}

export interface ReplyCalls {
  readonly calls: readonly Call[];
  /** What came of those that were carried out. */
  readonly settled: readonly ToolReceipt[];
  /** Into the text of the reply: no call of the provider waits for the results. */
  readonly written?: WrittenForm;
}

export type NextStep =
  /** Its skill and its way are looked for. */
  | { readonly do: 'begin' }
  /** It had stopped, and its user wants it to go on. */
  | { readonly do: 'take up'; readonly way: WayOn }
  /** Its user is asked something. */
  | { readonly do: 'hear' }
  /** He has answered the workspace, or the model. */
  | { readonly do: 'heed'; readonly kind: HostQuestionKind; readonly answer: string }
  | { readonly do: 'pass on'; readonly callId: string; readonly answer: string; readonly inWords: boolean }
  /** Its model has called tools. */
  | ({ readonly do: 'call' } & ReplyCalls)
  /** The turn is gone in which its model had called for this. */
  | { readonly do: 'make up for'; readonly call: Call }
  /** Its model has said something. */
  | { readonly do: 'read'; readonly text: string }
  /** The next stage of its plan begins. */
  | { readonly do: 'plan' }
  /** Its model is asked again for what was lost. */
  | { readonly do: 'resume' };

/** From then on whatever was replied before is told, or void. */
/** What is known before a request has its way. */
const BEGINNING = [
  'run.started',
  'creative-skill.resolved',
  'workflow.resolved',
  'media-agent.route.resolved',
  'user.steering.accepted',
];
const TOLD =
  /^(?:stage\.prompt\.selected|controller\.continued|user\.(?:steering\.applied|verification\.)|run\.(?!started))/;
const HEEDED = /^(?:executor\.completion|provider\.response|verifier|plan|route|goal|question)\./;
const PLANNED = [
  'plan.created',
  'plan.stage.completed',
  'plan.stage.confirmed',
  'plan.stage.revised',
  'plan.stage.retry.requested',
];
const ANSWERED = 'question.answered';
export const REISSUED = 'tool.approval.reissued';
export const GENERATION_QUESTION = 'generation-config-confirmation';
/** Earlier versions wrote down by itself what had never run. */
const OUTCOMES = [...CALL_OUTCOMES, 'tool.deferred'];

/** Nothing for a request that has come to its end. */
export function nextStep(run: AgentControllerRun): NextStep | undefined {
  const way = wayOn(run);
  if (way !== 'at-once') return way && { do: 'take up', way };
  if (run.status === 'waiting-question') return { do: 'hear' };
  if (isToBegin(run)) return { do: 'begin' };
  const reply = lastReply(run);
  const last = run.events.findLast(({ type }) => !type.startsWith('user.steering.'));
  return (
    afterAnswer(last, reply) ??
    afterLostTurn(last, reply) ??
    (PLANNED.includes(last?.type ?? '') ? { do: 'plan' } : undefined) ??
    afterReply(reply) ?? { do: 'resume' }
  );
}

interface Reply extends ReplyCalls {
  readonly text: string;
  readonly since: readonly AgentControllerEvent[];
}

/** While nobody has told its model what became of it. */
export function lastReply({ events, toolResults = [] }: AgentControllerRun): Reply | undefined {
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  const since = events.slice(at + 1);
  if (at < 0 || since.some(({ type }) => TOLD.test(type))) return undefined;
  const { text, toolCalls, written } = objectOf(events[at]!.detail);
  const calls = listOf(toolCalls).map((call) => ({ argsDelta: '', ...objectOf(call) }) as Call);
  const settled = calls.flatMap(({ callId }) => {
    const isSettled = since.some(({ type, detail }) => detail?.callId === callId && OUTCOMES.includes(type));
    const result = isSettled && toolResults.findLast((each) => each.callId === callId);
    return result ? [{ actionId: '', ...result } as ToolReceipt] : [];
  });
  const form = isNonEmptyText(written) && { written: written as WrittenForm };
  return { text: textOf(text), since, calls, settled, ...form };
}

function afterAnswer(last: AgentControllerEvent | undefined, reply: Reply | undefined): NextStep | undefined {
  if (last?.type !== ANSWERED) return undefined;
  const answer = textOf(last.detail?.answer);
  const asked = objectOf(last.detail?.question);
  const { kind, callId } = normalizeQuestionRequest(asked) ?? {};
  if (kind === GENERATION_QUESTION) return undefined;
  if (kind) return { do: 'heed', kind, answer };
  const inWords = asked.questionTransport === 'compatibility' || !reply?.calls.length;
  return { do: 'pass on', callId: callId ?? '', answer, inWords };
}

/** A program that waited for a call within its turn is gone; the user was asked for it, or has answered. */
function afterLostTurn(
  last: AgentControllerEvent | undefined,
  reply: Reply | undefined,
): NextStep | undefined {
  const asked = last?.type === ANSWERED && objectOf(objectOf(last.detail?.question).generationEnvelope);
  const { callId, method, params } = (asked ||
    (last?.type === REISSUED && last.detail) ||
    {}) as Partial<Call>;
  if (!callId || !method || reply?.calls.some((call) => call.callId === callId)) return undefined;
  return {
    do: 'make up for',
    call: { callId, method, params: params ?? null, argsDelta: '', validation: { ok: true } },
  };
}

function afterReply(reply: Reply | undefined): NextStep | undefined {
  if (!reply) return undefined;
  const { calls, settled, written, text, since } = reply;
  if (calls.length > 0) return { do: 'call', calls, settled, ...(written && { written }) };
  return since.some(({ type }) => HEEDED.test(type)) ? undefined : { do: 'read', text };
}

/** Also where its window closed before it had begun: nobody has heard of it yet. */
const isToBegin = ({ status, events }: AgentControllerRun): boolean =>
  status === 'running' && events.every(({ type }) => BEGINNING.includes(type));

const KEPT = [
  'callId',
  'method',
  'params',
  'validation',
  'actionDescription',
  'actionDescriptionSource',
] as const;

/** As its record keeps it, so that it outlives its window. */
export const keptReply = ({ text, calls, written }: ModelReply): JsonObject => ({
  text,
  ...(calls.length > 0 && {
    toolCalls: calls.map((call) => ({
      ...pick(call, KEPT),
      // What can't be read is told apart by how it was written.
      ...(call.params === null && { argsDelta: call.argsDelta }),
    })),
  }),
  ...(written && { written }),
});
