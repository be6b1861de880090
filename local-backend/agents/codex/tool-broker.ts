// Hands the calls of a Codex turn to the workspace, and waits for what came of them. Each call ends once: answered, too late, or
// with its turn.
import { hash } from 'node:crypto';
import { validateAgentMediaContentItems } from '../../../config/contracts/agents/media-content.ts';
import type { AgentRunStreamEvents, HostToolRequest } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { agentMediaToolTimeoutMs } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { CodexDynamicToolCall, HostToolOutcome } from './app-server-session.ts';
import type { MediaTransportDiagnostic } from './media-journal.ts';
import { MAX_RESULT_CHARS } from './turn-media.ts';
import type { HostToolDeclaration } from './turn-projections.ts';

export interface CodexDynamicToolBrokerOptions {
  mediaDiagnostic: Pick<MediaTransportDiagnostic, 'record'>;
  env?: NodeJS.ProcessEnv;
  /**
   * Asked again whenever the timer of a download runs out, not just when the call starts.
   */
  isModelSourceDownloadActive?(params: JsonObject | null): boolean;
}

export interface CodexDynamicToolBroker {
  request(
    requestId: string,
    send: (event: 'toolrequest', data: AgentRunStreamEvents['toolrequest']) => void,
    call: CodexDynamicToolCall,
    timeoutMs?: number,
  ): Promise<HostToolOutcome>;
  /** Whether the call was still waited for. */
  settle(payload: unknown): boolean;
  rejectRequest(requestId: string, error: Error): void;
}

/**
 * A call that is still open, with the handles that end its promise. The timer is optional because
 * watch sets it after the entry has been made, and replaces it when a download is waited for
 * again.
 */
interface Waiting extends PromiseWithResolvers<HostToolOutcome> {
  requestId: string;
  call: CodexDynamicToolCall;
  timer?: NodeJS.Timeout;
}

export const MAX_QUESTION_TOOL_TIMEOUT_MS = 3_600_000;
const SOURCE_DOWNLOAD_RESULT_GRACE_MS = 300_000;
/**
 * Milliseconds for calls without a period of their own; a wait that the caller asks for is held
 * between shortest and longest.
 */
const ORDINARY_MS = { usual: 120_000, shortest: 5000, longest: 600_000 };
const DOWNLOAD = 'model.source_download';
const LONG_METHOD =
  /^(?:(?:image|video|audio|3d|model)\.(?:generate|edit|voice_change|enhance|upscale)|media\.analyze_video|video\.render_motion|project\.export|workflow\.queue)$/;
/**
 * The word has to stand between separators or at an end: 'video.nimbra-upscale' matches,
 * 'retranscribed' does not.
 */
const LONG_WORD =
  /(?:^|[._:-])(?:asr|transcribe|transcription|upscale|superres|superresolution|super_resolution)(?:$|[._:-])/i;
/**
 * The order decides: the first of these params that holds a non-empty text is taken as the action.
 */
const ACTION_NAMES = ['actionId', 'action', 'toolName', 'tool', 'method'];

export function longMediaToolCall({
  method,
  params,
}: Pick<CodexDynamicToolCall, 'method' | 'params'>): boolean {
  // Comes before the patterns, since a command whose action is 'transcribe' would otherwise match
  // LONG_WORD.
  if (method === 'workspace.run_command') return false;
  const action = ACTION_NAMES.map((name) => params?.[name]).find(isNonEmptyText) ?? '';
  return LONG_METHOD.test(method) || LONG_WORD.test(`${method}:${action}`);
}

/** Two lists with the same one are the same to the model. */
export const toolFingerprint = (tools: readonly HostToolDeclaration[]): string =>
  hash(
    'sha256',
    JSON.stringify(
      tools.map(({ method, description, inputSchema, deferLoading }) => ({
        method,
        description,
        inputSchema,
        ...(typeof deferLoading === 'boolean' && { deferLoading }),
      })),
    ),
  );

export function createCodexDynamicToolBroker({
  mediaDiagnostic,
  env = process.env,
  isModelSourceDownloadActive = () => false,
}: CodexDynamicToolBrokerOptions): CodexDynamicToolBroker {
  // The open calls by invocation id, which is made anew for each request. An entry is here exactly
  // as long as its call may still be ended.
  const waiting = new Map<string, Waiting>();

  // The one way out of the map. Whoever takes the entry first ends the call; a late answer, a
  // timeout or a rejection after that gets undefined and does nothing. The timer is cleared with
  // it.
  function take(invocationId: string): Waiting | undefined {
    const found = waiting.get(invocationId);
    waiting.delete(invocationId);
    clearTimeout(found?.timer);
    return found;
  }

  // The wait asked for counts just for ordinary calls, as the three cases before return first.
  // There, undefined or 0 gives 120,000 ms, 1 gives 5,000, and 54,000,000 gives 600,000.
  function periodOf(call: CodexDynamicToolCall, timeoutMs: number | undefined): number {
    if (call.method === DOWNLOAD) return SOURCE_DOWNLOAD_RESULT_GRACE_MS;
    if (call.method === 'agent.question') return MAX_QUESTION_TOOL_TIMEOUT_MS;
    if (longMediaToolCall(call)) return agentMediaToolTimeoutMs(env);
    const { usual, shortest, longest } = ORDINARY_MS;
    return Math.min(longest, Math.max(shortest, Number(timeoutMs) || usual));
  }

  /** A download that runs is waited for, and once more after it has stopped. */
  function watch(invocationId: string, own: Waiting, period: number, wasActive: boolean): void {
    own.timer = setTimeout(() => {
      const isActive = own.call.method === DOWNLOAD && isModelSourceDownloadActive(own.call.params);
      // With wasActive the call gets one further period after the download was last seen running,
      // time for its result to arrive. If it runs at minute 10 and has stopped at minute 15, the
      // call ends at minute 20. Other methods are never active, so their first timer ends them.
      if (isActive || wasActive) watch(invocationId, own, period, isActive);
      else take(invocationId)?.reject(failure('CODEX_DYNAMIC_TOOL_RESULT_TIMEOUT'));
    }, period);
  }

  return Object.freeze({
    async request(requestId, send, call, timeoutMs) {
      const invocationId = randomUUID();
      const own: Waiting = { ...Promise.withResolvers<HostToolOutcome>(), requestId, call };
      // The entry and its timer exist before anything is sent, so an answer that comes back while
      // send is still running finds its call.
      waiting.set(invocationId, own);
      watch(invocationId, own, periodOf(call, timeoutMs), false);
      try {
        send('toolrequest', requestOf(invocationId, call));
      } catch (error) {
        // What could not be sent will get no answer, so the call ends now with that error instead
        // of at its timeout.
        take(invocationId)?.reject(error);
      }
      return own.promise;
    },
    settle(payload) {
      const { invocationId, success, content, contentItems } = objectOf(payload);
      // Taken before the payload is checked: a second answer for the same invocation finds nothing
      // and gets false.
      const own = take(textOf(invocationId));
      if (!own) return false;
      const { callId, method } = own.call;
      try {
        // Pictures that are refused reject the call through the catch below. settle still answers
        // true then, because the call was waited for.
        const images = validateAgentMediaContentItems(contentItems);
        const text = textOf(content).slice(0, MAX_RESULT_CHARS);
        const items: JsonObject[] = [{ type: 'inputText', text }, ...images.map((image) => ({ ...image }))];
        // An inspection is noted even when it brought no pictures, so that the journal shows their
        // absence.
        if (method === 'media.inspect' || images.length > 0) {
          mediaDiagnostic.record('settled', { callId, text, contentItems: items });
        }
        // Anything but true counts as no success. The items are added just when there are
        // pictures; otherwise the text alone carries the result.
        own.resolve({ success: success === true, text, ...(images.length > 0 && { contentItems: items }) });
      } catch (error) {
        own.reject(error);
      }
      return true;
    },
    rejectRequest(requestId, error) {
      // A Map allows entries to be deleted while it is walked, so take can be used here without a
      // copy.
      for (const [invocationId, own] of waiting) {
        if (own.requestId === requestId) take(invocationId)?.reject(error);
      }
    },
  } satisfies CodexDynamicToolBroker);
}

const requestOf = (invocationId: string, call: CodexDynamicToolCall): HostToolRequest => {
  const { callId, method, params, argsDelta, validation, actionDescription } = call;
  // A description is passed on just when the model's own tool call supplied it; otherwise both
  // members are left out.
  const isDescribed = call.actionDescriptionSource === 'model-tool-call' && actionDescription !== undefined;
  return {
    invocationId,
    callId,
    method,
    params,
    argsDelta,
    validation,
    ...(isDescribed && { actionDescription, actionDescriptionSource: 'model-tool-call' }),
  };
};
