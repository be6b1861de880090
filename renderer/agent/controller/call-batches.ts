// The calls of one reply: carried out one after the other, and told to their model with its next turn, or within this one where it
// waits for them.
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest } from '../../../config/contracts/agents/turn-events.ts';
import { REPEATED } from '../actions/gates.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { batchEnd } from '../turns/written-replies.ts';
import type { Asking } from './asking.ts';
import type { LiveTurns } from './live-turns.ts';
import { answerSettlement } from './native-question-slots.ts';
import type { Call, ReplyCalls } from './next-step.ts';
import {
  batchToolResultEntries,
  providerToolResults,
  repetitionLimitResults,
  settlementOf,
  toolResultEntry,
} from './provider-results.ts';
import type { ControllerHost } from './provider-turns.ts';
import { parseProviderQuestion, type QuestionReading, questionFault } from './questions.ts';
import { type Next, NO_TEXT, type RequestEnd } from './request-end.ts';
import type { ControllerSteering } from './steering.ts';
import { appended, type ToolCalls } from './tool-calls.ts';
import { deferSerialBatchRemainder, resultOf, STEERED } from './tool-results.ts';

export interface CallBatchesHost extends Pick<ControllerHost, 'log' | 'actions'> {
  readonly toolCalls: ToolCalls;
  readonly steering: ControllerSteering;
  readonly asking: Asking;
  readonly slots: LiveTurns['slots'];
  readonly ends: RequestEnd;
  /** Ends a provider that goes in circles by itself. */
  readonly ending: AbortController;
  isWanted(): boolean;
  /** Its model asks in its answer, and reads its results by themselves. */
  readonly isAtOnce: boolean;
}

const CARRIED_OUT =
  'The calls of your last reply were carried out as far as stated here, and their results stand in their own places. Go on with the request. Results:';
const TOLD =
  'These are the results of the tool calls that you have written. Go on, or answer the user in plain words. Results:';
const LOST_CALL =
  'Your last call was cut off with the turn that it belonged to, and has been carried out since. Do not call it again; go on with its result:';
const BATCH_FAILED =
  'A host tool in the native batch failed. Preserve successful earlier results and correct only the failed work. Results:';

export function createCallBatches(host: CallBatchesHost) {
  const { log, actions, toolCalls, steering, asking, slots, ends, ending, isWanted, isAtOnce } = host;
  /** For the calls of the last reply. */
  let results: readonly ProviderToolResult[] = [];

  /** One after the other; what comes after one that went wrong may rest on it. */
  async function carryOut({ calls, settled, written }: ReplyCalls): Promise<Next> {
    const asked = isAtOnce ? undefined : parseProviderQuestion({ toolCalls: calls });
    if (asked) return askUser(asked, calls);
    const receipts: ToolReceipt[] = [];
    const isTold = written !== undefined;
    for (const call of calls) {
      const known = settled.find(({ callId }) => callId === call.callId);
      if (!known && steering.hasPending()) break;
      const receipt = known ?? (await toolCalls.invokeTool(call));
      if (!isWanted()) return undefined;
      if (receipt.error?.code === REPEATED.code && actions.stopped() === undefined) {
        const [own, told] = repetitionLimitResults(calls, receipts, call, receipt.error, isTold);
        results = own;
        return told;
      }
      receipts.push(receipt);
      if (receipt.status !== 'succeeded' && !isAtOnce) break;
    }
    if (toolCalls.unsettled() || actions.stopped())
      return ends.stopped(receipts.findLast(({ status }) => status !== 'succeeded'));
    await deferSerialBatchRemainder(calls, receipts, async (receipt) => {
      if (settled.some(({ callId }) => callId === receipt.callId)) return;
      await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
    });
    // A batch is all that a model without tools has to say: nobody could ask it for a verdict.
    const [last] = receipts;
    if (written === 'batch' && last && !steering.hasPending()) {
      const batch = batchEnd(last);
      return batch?.hasFailed
        ? ends.fail('CANVAS_OPERATIONS_INVALID', batch.text)
        : ends.end('completed', 'run.completed', undefined, batch?.text ?? NO_TEXT);
    }
    // What was asked for before the user's last word may be wrong by now.
    const all = calls.map((call, at) => receipts[at] ?? refusalOf(call, STEERED));
    results = batchToolResultEntries(calls, all, isTold);
    if (isAtOnce && !isTold) return '';
    // The user had allowed it, and it went wrong all the same.
    const hasFailed = receipts.some(
      ({ status, callId }) => status === 'failed' && toolCalls.wasAsked(callId),
    );
    const head = hasFailed ? BATCH_FAILED : isTold ? TOLD : CARRIED_OUT;
    return `${head} ${JSON.stringify(providerToolResults(calls, all, !isTold))}`;
  }

  /** What a finished reply asks. */
  async function askUser(asked: QuestionReading, calls: readonly Call[]): Promise<Next> {
    const isSteered = steering.hasPending();
    if (isSteered || 'error' in asked) {
      const fault = 'error' in asked ? questionFault(asked.error) : STEERED;
      results = calls.map((call) => toolResultEntry(refusalOf(call, fault), call));
      return calls.length > 0 || isSteered ? '' : `${fault.code}: ${fault.message}`;
    }
    const { question, native } = asked;
    const questionTransport = native ? 'native-returned-call' : 'compatibility';
    await asking.ask(question, { questionTransport });
    return undefined;
  }

  /** Its turn was cut off: the result is told in words. */
  async function makeUpFor(call: Call): Promise<Next> {
    const next = await carryOut({ calls: [call], settled: [] });
    const told = takeResults();
    if (next === undefined || told.length === 0) return next;
    return `${LOST_CALL}\n${told.map(({ content }) => content).join('\n')}`;
  }

  function answeredCall(callId: string, answer: string): Next {
    results = [{ callId, content: answerSettlement(answer).content }];
    return '';
  }

  function takeResults(): readonly ProviderToolResult[] {
    const taken = results;
    results = [];
    return taken;
  }

  /** A provider that waits for the result gets it within its turn. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    const given = call as unknown as Call;
    if (steering.hasPending()) return settlementOf(refusalOf(given, STEERED), given);
    const asked = isAtOnce ? undefined : parseProviderQuestion({ toolCalls: [given] });
    if (!asked) {
      return slots.otherCall(async () => {
        const receipt = await toolCalls.invokeTool(given, { stillWaits });
        if (toolCalls.unsettled() || actions.stopped() === 'repetition' || !isWanted()) ending.abort();
        return settlementOf(receipt, given);
      });
    }
    if ('error' in asked) return settlementOf(refusalOf(given, questionFault(asked.error)), given);
    const { question } = asked;
    return slots.request(question, () => asking.record(question, { questionTransport: 'native-live-slot' }));
  }

  return Object.freeze({
    carryOut,
    makeUpFor,
    askUser,
    answeredCall,
    answerCall,
    takeResults,
    /** What nobody called for, and the model sees with its next turn. */
    add(more: readonly ProviderToolResult[]) {
      results = [...results, ...more];
    },
  });
}
