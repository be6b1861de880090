// The calls of one reply: carried out one after the other, and told to their model with its next turn, or within this one where it
// waits for them.
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { NO_TEXT } from '../turns/plain-turn.ts';
import { entryOf } from '../turns/tool-loop.ts';
import { answerFor, contentFor, picturesOf, resultFor, STEERED } from '../turns/turn-calls.ts';
import { promptOfResults, type WrittenReplies } from '../turns/written-replies.ts';
import type { Asking } from './asking.ts';
import type { ControllerHost } from './provider-turns.ts';
import { type QuestionReading, questionIn } from './questions.ts';
import type { Next, RequestEnd } from './request-end.ts';
import type { ControllerSteering } from './steering.ts';
import type { Call, ToolCalls } from './tool-calls.ts';
import { DEFERRED, noteDeferred } from './tool-results.ts';

export interface CallBatchesHost extends Pick<ControllerHost, 'log' | 'actions'> {
  readonly toolCalls: ToolCalls;
  wasAsked: ControllerHost['wasAsked'];
  readonly steering: ControllerSteering;
  readonly asking: Asking;
  readonly written: WrittenReplies;
  readonly ends: RequestEnd;
  /** Ends a provider that goes in circles by itself. */
  readonly ending: AbortController;
  isWanted(): boolean;
}

const batchFailed = (receipts: readonly ToolReceipt[]): string =>
  `A host tool in the native batch failed. Preserve successful earlier results and correct only the failed work. Results: ${JSON.stringify(receipts.map(({ callId, method, status, error }) => ({ callId, method, status, ...(error && { error }) })))}`;

export function createCallBatches(host: CallBatchesHost) {
  const { log, actions, toolCalls, steering, asking, written, ends, ending, isWanted, wasAsked } = host;
  /** For the calls of the last reply. */
  let results: readonly ProviderToolResult[] = [];

  /** One after the other; what comes after one that went wrong may rest on it. */
  async function carryOut(calls: readonly Call[], resumed?: readonly ToolReceipt[]): Promise<Next> {
    const isResumed = resumed !== undefined;
    const asked = questionIn(calls);
    if (asked) return answerQuestion(asked, calls);
    const receipts: ToolReceipt[] = [];
    let stopped: ToolReceipt['error'];
    let priorCallId = '';
    for (const call of calls) {
      const known = resumed?.find(({ callId }) => callId === call.callId);
      if (!known && !stopped && steering.hasPending()) stopped = STEERED;
      const receipt =
        known ?? (stopped ? refusalOf(call, stopped) : await toolCalls.invokeTool(call, { isResumed }));
      receipts.push(receipt);
      if (!isWanted()) return undefined;
      if (stopped === DEFERRED && !known) await noteDeferred(log, call, priorCallId);
      if (receipt.status !== 'succeeded' && !stopped) {
        stopped = DEFERRED;
        priorCallId = call.callId;
      }
    }
    if (toolCalls.unsettled() || actions.stopped())
      return ends.stopped(receipts.findLast(({ status }) => status !== 'succeeded'));
    // A batch is all that a model without tools has to say: nobody could ask it for a verdict.
    if (written.hasBatch()) {
      const batch = written.batchEnd(receipts);
      return batch?.hasFailed
        ? ends.fail('CANVAS_OPERATIONS_INVALID', batch.text)
        : ends.end('completed', 'run.completed', undefined, batch?.text ?? NO_TEXT);
    }
    const entries = receipts.map(entryOf);
    const read = entries.filter(written.isWritten);
    const called = entries.filter((entry) => !written.isWritten(entry));
    results = [...called.map(resultFor), ...picturesOf(read)];
    const told = read.length > 0 ? promptOfResults(read) : '';
    // The user had allowed it, and it went wrong all the same.
    const hasFailed = receipts.some(({ status, callId }) => status === 'failed' && wasAsked(callId));
    return hasFailed ? [batchFailed(receipts), told].filter(Boolean).join('\n') : told;
  }

  async function answerQuestion(
    asked: QuestionReading,
    calls: readonly Call[],
    questionTransport = 'native-returned-call',
  ): Promise<Next> {
    if ('error' in asked) {
      const error = {
        code: asked.error,
        message: 'Ask one question by itself, in its plain form. Nothing was run.',
      };
      results = calls.map((call) => ({
        callId: call.callId,
        content: contentFor(entryOf(refusalOf(call, error))),
      }));
      return '';
    }
    const { question } = asked;
    return answeredCall(question.callId, await asking.ask(question, { questionTransport }));
  }

  function answeredCall(callId: string, answer: string | undefined): Next {
    if (answer === undefined) return undefined;
    results = [{ callId, content: JSON.stringify({ ok: true, answer }) }];
    return '';
  }

  function takeResults(): readonly ProviderToolResult[] {
    const taken = results;
    results = [];
    return taken;
  }

  /** A provider that waits for the result gets it within its turn. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    if (steering.hasPending()) return answerFor(refusalOf(call as unknown as Call, STEERED));
    const asked = questionIn([call as unknown as Partial<ProviderToolCall>]);
    if (!asked) {
      const receipt = await toolCalls.invokeTool(call as unknown as Call, { stillWaits });
      if (toolCalls.unsettled() || actions.stopped() === 'repetition' || !isWanted()) ending.abort();
      return answerFor(receipt);
    }
    await answerQuestion(asked, [call as unknown as Call], 'native-live-slot');
    const [result] = takeResults();
    const content = textOf(result?.content);
    return { success: content.startsWith('{"ok":true'), content };
  }

  return Object.freeze({
    carryOut,
    answeredCall,
    answerCall,
    takeResults,
    /** What nobody called for, and the model sees with its next turn. */
    add(more: readonly ProviderToolResult[]) {
      results = [...results, ...more];
    },
  });
}
