// A request whose window closed while it was at work goes on at the very same place: with the question that waits, or with the
// next call of the reply that it was carrying out. What was done or answered then is told, and not done or asked again.
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  CALL_OUTCOMES,
} from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import type { NormalizedToolCall } from '../turns/tool-loop.ts';
import type { Asking } from './asking.ts';
import { GENERATION_QUESTION } from './confirmed-films.ts';
import {
  answerInWords,
  type ControllerQuestionRequest,
  type HostQuestionKind,
  normalizeQuestionRequest,
} from './questions.ts';
import type { RunLog } from './run-log.ts';
import { appended } from './tool-calls.ts';
import { resultOf } from './tool-results.ts';
import { isPausedGoal } from './ways-on.ts';

type Call = NormalizedToolCall & Partial<ProviderToolCall>;

export interface PendingNativeBatch {
  readonly envelopes: readonly Call[];
  /** Of the calls that were settled. */
  readonly results: readonly ToolReceipt[];
  /** What the user said to the question that it was. */
  readonly answer?: string;
}

const TOLD = ['stage.prompt.selected', 'controller.continued'];
/** Earlier versions wrote down by itself what had never run. */
const OUTCOMES = [...CALL_OUTCOMES, 'tool.deferred'];
const UNHEARD = {
  code: 'HOST_TOOL_OUTCOME_UNCONFIRMED',
  message:
    'The window closed during this call. Look at the current state before anything like it is done again.',
};

/** The calls as a run keeps them, so that they outlive their window. */
export const keptCalls = (calls: readonly ProviderToolCall[]): JsonObject =>
  calls.length === 0
    ? {}
    : {
        toolCalls: calls.map(({ callId, method, params, validation }) => ({
          callId,
          method,
          params,
          validation,
        })),
      };

/**
 * The calls of the last reply, while their model hasn't heard of them. `mayRunAgain` says which of them changed nothing, though
 * they were begun.
 */
export function pendingNativeBatch(
  { events, toolResults = [] }: AgentControllerRun,
  mayRunAgain: (call: Call) => boolean,
): PendingNativeBatch | undefined {
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  const since = events.slice(at + 1);
  const envelopes = listOf(events[at]?.detail?.toolCalls).map(
    (call) => ({ argsDelta: '', ...objectOf(call) }) as Call,
  );
  const isWhole = envelopes.length > 0 && envelopes.every(({ callId }) => isText(callId) && callId !== '');
  if (!isWhole || since.some(({ type }) => TOLD.includes(type))) return undefined;
  // What the workspace itself had asked answers no call.
  const answered = since.findLast(
    ({ type, detail }) => type === 'question.answered' && objectOf(detail?.question).kind === undefined,
  )?.detail?.answer;
  const results = envelopes.flatMap((call) => {
    const { callId } = call;
    const own = since.filter(({ detail }) => detail?.callId === callId);
    const isSettled = own.some(({ type }) => OUTCOMES.includes(type));
    const result = isSettled && toolResults.findLast((each) => each.callId === callId);
    if (result) return { actionId: '', ...result } as ToolReceipt;
    const wasBegun = own.some(({ type }) => type === 'tool.started');
    return wasBegun && !mayRunAgain(call)
      ? { ...refusalOf(call, UNHEARD), status: 'outcome-unknown' as const }
      : [];
  });
  return { envelopes, results, ...(isText(answered) && { answer: answered }) };
}

const LOST = 'question.answer.context-unavailable';

/** Its call went with the turn that asked it: the answer is told in words, and stays. */
export function lostQuestionSlotNote(events: readonly AgentControllerEvent[]): string {
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  // Its window may have closed between the answer and its way to the model.
  const unheard = events.slice(at + 1).findLast(({ type }) => type === 'question.answered');
  const lost = events.findLast(({ type }) => type === LOST) ?? unheard;
  return lost
    ? `A prior dynamic question slot was lost and has no live host RPC. The human answered the same saved question: ${JSON.stringify(lost.detail)} Keep this answer and the existing receipts, and ask it no more. Do not claim that a native tool result reached the lost slot, and do not repeat settled host operations.`
    : '';
}

export interface LeftAtWorkHost {
  readonly log: RunLog;
  readonly asking: Asking;
  /** How calls ended that were under way. */
  readonly receipts: readonly ToolReceipt[];
  isRead(method: string): boolean;
  carryOut(calls: readonly Call[], settled?: readonly ToolReceipt[]): Promise<string | undefined>;
  /** What the workspace itself had asked. */
  answered(kind: HostQuestionKind, answer: string): Promise<string | undefined>;
  answeredCall(callId: string, answer: string | undefined): string | undefined;
  /** The results that no call waits for any more. */
  takeResults(): readonly ProviderToolResult[];
}

/** Nothing for a request that had stopped; else what its model is told next. */
export async function goOnInPlace(host: LeftAtWorkHost): Promise<{ next: string | undefined } | undefined> {
  const { log, asking, receipts, isRead, carryOut } = host;
  const { status } = log.run();
  let { pending } = log.run();
  const isAsked = status === 'waiting-question' && !isPausedGoal(log.run());
  if (isAsked) {
    const question = normalizeQuestionRequest(pending);
    if (!question) throw failure('AGENT_CONTROLLER_STATE_INVALID');
    const { callId, kind } = question;
    const transport = pending?.questionTransport;
    const isLost = transport === 'native-live-slot';
    // With all that was kept of it: what it was about is looked up by that.
    const answer = await asking.hear(
      { ...(pending as unknown as ControllerQuestionRequest), ...question },
      isLost,
    );
    if (answer === undefined) return { next: undefined };
    if (kind && kind !== GENERATION_QUESTION) return { next: await host.answered(kind, answer) };
    if (isLost) return { next: lostQuestionSlotNote(log.run().events) };
    if (!kind) {
      const inWords = transport === 'compatibility';
      return { next: inWords ? answerInWords(callId, answer) : host.answeredCall(callId, answer) };
    }
    // The call that it was about is made now, and hears the answer.
    pending = objectOf(objectOf(pending).generationEnvelope);
  }
  if (!isAsked && status !== 'running' && status !== 'waiting-approval') return undefined;
  const outcome = receipts.find(({ callId }) => callId === pending?.callId);
  const hasRun = outcome !== undefined && outcome.status !== 'invalidated';
  const neverRan = receipts.filter((receipt) => receipt.status === 'invalidated').map(({ callId }) => callId);
  const mayRunAgain = ({ callId, method }: Call) =>
    isRead(method) || neverRan.includes(callId) || (callId === pending?.callId && !hasRun);
  const batch = pendingNativeBatch(log.run(), mayRunAgain);
  if (status === 'waiting-approval') {
    // Allowed before the window closed, it is not to be done twice. What never ran asks anew.
    const type = hasRun ? 'tool.approval.resolved' : 'tool.approval.reissued';
    await log.event(type, pending, { status: 'running', pending: undefined });
  }
  if (batch?.answer !== undefined)
    return { next: host.answeredCall(batch.envelopes[0]!.callId, batch.answer) };
  if (batch) {
    // Whoever makes the same call later has to know of it.
    for (const receipt of batch.results.filter(({ error }) => error?.code === UNHEARD.code))
      await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
    return { next: await carryOut(batch.envelopes, batch.results) };
  }
  if (status === 'running' || hasRun) return undefined;
  const { callId, method, params } = pending as unknown as Call;
  const next = await carryOut([{ callId, method, params, argsDelta: '', validation: { ok: true } }]);
  const results = host.takeResults();
  if (next === undefined || results.length === 0) return { next };
  return { next: `${LOST_CALL}\n${results.map(({ content }) => content).join('\n')}` };
}

const LOST_CALL =
  'Your last call was cut off with the turn that it belonged to, and has been carried out since. Do not call it again; go on with its result:';
