// The calls of a request, as its events tell of them: each with what came of it.
import type {
  AgentControllerRun,
  ControllerToolResult,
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

const RESULTS = ['tool.result', 'tool.approval.resolved', 'tool.approval.reconciled'];
const ENDED: readonly string[] = ['completed', 'failed', 'cancelled', 'outcome-unknown'];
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

export const hasRunEnded = ({ status }: AgentControllerRun): boolean => ENDED.includes(status);

const shownJson = (value: unknown): string => JSON.stringify(boundedPreviewValue(value)).slice(0, MAX_TEXT);

export function toolCallRecords(run: AgentControllerRun): ToolCallRecord[] {
  const results = new Map(
    run.events
      .filter(({ type, detail }) => RESULTS.includes(type) && isText(detail?.callId))
      .map((event) => [String(event.detail!.callId), event]),
  );
  return run.events.flatMap((started) => {
    if (started.type !== 'tool.started') return [];
    const { callId: id, method, params } = objectOf(started.detail);
    const callId = textOf(id);
    const found = results.get(callId);
    const ended = found && found.sequence > started.sequence ? found : undefined;
    const result =
      ended && (objectOf(ended.detail) as unknown as ControllerToolResult & { summary?: unknown });
    const texts = { ...objectOf(params), ...objectOf(result?.target) };
    const own = Object.entries(pick(texts, TARGET)).filter(([, value]) => isText(value));
    const args = objectOf(params);
    return [
      {
        callId,
        method: textOf(method),
        stageId: started.stage ?? run.stage,
        status: result?.status ?? (hasRunEnded(run) ? 'outcome-unknown' : 'running'),
        target: Object.fromEntries(own),
        args: Object.keys(args).length > 0 ? shownJson(args) : '',
        ...outcomeOf(result, hasRunEnded(run)),
        resultData: boundedPreviewValue(result?.data ?? {}),
        resultDataProjected: true as const,
        startedSequence: started.sequence,
        startedAt: started.at,
        ...(ended && { resultSequence: ended.sequence, completedAt: ended.at }),
        ...publicActionDescription(objectOf(started.detail)),
      },
    ];
  });
}

/** What went wrong with it, or what it has answered. */
function outcomeOf(
  result: (ControllerToolResult & { summary?: unknown }) | undefined,
  isOver: boolean,
): Pick<ToolCallRecord, 'result' | 'error'> {
  if (!result) return { result: isOver ? NO_RECEIPT : '' };
  const { data, summary } = result;
  if (isObject(result.error)) {
    const { code, reason } = publicAgentFailure(result.error, 'TOOL_EXECUTION_FAILED');
    const error = { code, message: reason };
    const told = isText(summary) && { summary: safeAgentFailureReason(summary) };
    return { error, result: shownJson({ error, ...(data !== undefined && { data }), ...told }) };
  }
  return { result: data === undefined ? textOf(summary).slice(0, MAX_TEXT) : shownJson(data) };
}
