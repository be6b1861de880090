// The calls of a request, as its events tell of them: each with what came of it.
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  CALL_OUTCOMES,
  type ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { safeAgentFailureReason } from '../../../../config/contracts/agents/public-failure-text.ts';
import {
  isObject,
  isText,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { publicActionDescription, type ShownDescription } from '../../answers/answer-text.ts';
import { publicAgentFailure } from '../../answers/public-failure.ts';
import { boundedPreviewValue } from '../stored-message.ts';

/**
 * A call as it is shown and stored, with what came of it. The two members for its end are absent
 * while no outcome is known; the result is then an empty text, or a notice once the run is over.
 */
export interface ToolCallRecord extends ShownDescription {
  readonly callId: string;
  readonly method: string;
  readonly stageId: string;
  readonly status: string;
  readonly target: JsonObject;
  readonly args: string;
  readonly result: string;
  readonly resultData: unknown;
  readonly resultDataProjected: true;
  readonly error?: { readonly code: string; readonly message: string };
  readonly startedSequence: number;
  readonly startedAt: number;
  readonly resultSequence?: number;
  readonly completedAt?: number;
}

type ToldResult = ControllerToolResult & { readonly summary?: unknown };

/** The last one where the user has said no to it. */
const RESULTS = [...CALL_OUTCOMES, 'run.cancelled'];
/**
 * The states after which no outcome is awaited any more. A run that waits for an approval or an
 * answer isn't among them, so its open calls still read as running.
 */
const ENDED: readonly string[] = ['completed', 'failed', 'cancelled', 'outcome-unknown'];
/**
 * The members that say what a call worked on. Others don't get into the target, and neither do
 * values that aren't text.
 */
const TARGET = [
  'projectId',
  'nodeId',
  'surfaceNodeId',
  'pluginId',
  'surfaceId',
  'editSessionId',
  'workflowId',
  'sourceNodeId',
  'runId',
  'assetId',
];
const MAX_TEXT = 2000;
const NO_RECEIPT = '当前请求已停止或中断；工具尚未返回最终回执，实际结果未确认。';

export const isToolResult = (type: string): boolean => RESULTS.includes(type);

export const hasRunEnded = ({ status }: AgentControllerRun): boolean => ENDED.includes(status);

/**
 * The cut falls on the finished JSON, so a long value may end in the middle and can't be parsed
 * back. It is for reading.
 */
const shownJson = (value: unknown): string => JSON.stringify(boundedPreviewValue(value)).slice(0, MAX_TEXT);

/** What was last told of a call, and from what: a long request would else be told anew with each of its steps. */
const told = new WeakMap<AgentControllerEvent, Told>();

/**
 * A record is kept for as long as the same outcome event and the same status belong to its start.
 * That is enough: whether the run is over matters to a record only where there is no outcome, and
 * there the status already tells it.
 */
interface Told {
  readonly ended: AgentControllerEvent | undefined;
  readonly status: string;
  readonly record: ToolCallRecord;
}

/** The same record for a call of which nothing new is known. */
export function toolCallRecords(run: AgentControllerRun): ToolCallRecord[] {
  // Of several outcomes for one call the last one stays, since a later entry of a Map replaces an
  // earlier one with the same key.
  const results = new Map(
    run.events
      .filter(({ type, detail }) => isToolResult(type) && isText(detail?.callId))
      .map((event) => [String(event.detail!.callId), event]),
  );
  const isOver = hasRunEnded(run);
  return run.events.flatMap((started) => {
    if (started.type !== 'tool.started') return [];
    const found = results.get(textOf(started.detail?.callId));
    // An outcome must come after the start it belongs to. Where a call's id is used again, with an
    // outcome at 3 and a new start at 5, the new start is still open.
    const ended = found && found.sequence > started.sequence ? found : undefined;
    // An empty status is treated like a missing one. Without an outcome, the call runs for as long
    // as its run does, and afterwards nobody can say how it went.
    const status = textOf(ended?.detail?.status) || (isOver ? 'outcome-unknown' : 'running');
    // The cache is keyed by the event object itself, so it helps only while the run keeps its
    // events as the same objects. What it knew of an event goes when the event does.
    const known = told.get(started);
    if (known && known.ended === ended && known.status === status) return [known.record];
    const record = recordOf(started, ended, status, isOver);
    told.set(started, { ended, status, record });
    return [record];
  });
}

function recordOf(
  started: AgentControllerEvent,
  ended: AgentControllerEvent | undefined,
  status: string,
  isOver: boolean,
): ToolCallRecord {
  const { callId, method, params } = objectOf(started.detail);
  const args = objectOf(params);
  const result = ended && (objectOf(ended.detail) as unknown as ToldResult);
  // The target that the result names goes over the params, for example where the call has made the
  // node that it then names.
  const texts = { ...args, ...objectOf(result?.target) };
  const own = Object.entries(pick(texts, TARGET)).filter(([, value]) => isText(value));
  return {
    callId: textOf(callId),
    method: textOf(method),
    stageId: textOf(started.stage),
    status,
    target: Object.fromEntries(own),
    args: Object.keys(args).length > 0 ? shownJson(args) : '',
    ...outcomeOf(result, isOver),
    resultData: boundedPreviewValue(result?.data ?? {}),
    resultDataProjected: true,
    startedSequence: started.sequence,
    startedAt: started.at,
    ...(ended && { resultSequence: ended.sequence, completedAt: ended.at }),
    ...publicActionDescription(objectOf(started.detail)),
  };
}

/** What went wrong with it, or what it has answered. */
function outcomeOf(
  result: ToldResult | undefined,
  isOver: boolean,
): Pick<ToolCallRecord, 'result' | 'error'> {
  // No outcome yet is nothing to tell while the run goes on. Once it has ended, the reader is told
  // that the effect of the call is unconfirmed.
  if (!result) return { result: isOver ? NO_RECEIPT : '' };
  const { data, summary } = result;
  // The raw error is turned into its public code and reason first, and the summary goes through
  // the same kind of filter, so neither gets into the record as it came.
  if (isObject(result.error)) {
    const { code, reason } = publicAgentFailure(result.error, 'TOOL_EXECUTION_FAILED');
    const error = { code, message: reason };
    const told = isText(summary) && { summary: safeAgentFailureReason(summary) };
    return { error, result: shownJson({ error, ...(data !== undefined && { data }), ...told }) };
  }
  // Data goes before the summary, also where it is null; the summary is shown only if there is no
  // data at all.
  return { result: data === undefined ? textOf(summary).slice(0, MAX_TEXT) : shownJson(data) };
}
