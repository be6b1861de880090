// A request that only wants to know whether an edit of a film would do. Nothing may be made for it, whatever the model calls, and
// its answer rests on a check of the very card and tool.
import type {
  AgentControllerEvent,
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { effectiveControllerUserText } from '../../../../config/contracts/agents/steering.ts';
import { isNonEmptyText, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { begunCalls } from '../../actions/begun-calls.ts';
import { asksOnlyToValidate } from '../../intent/validation-requests.ts';
import type { NormalizedToolCall } from '../../turns/tool-calls.ts';
import { isPending, makesMedia } from './media-delivery.ts';

type Receipts = readonly ControllerToolResult[];

/** What was asked, and which calls were made for it. */
export interface RequestRecord {
  readonly userText?: string;
  readonly events?: readonly AgentControllerEvent[];
  /** Where no events tell of them. */
  readonly calls?: readonly JsonObject[];
}

const EDIT = 'video.edit';
const PREVIEW = 'validation_only';
const REFUSED = {
  code: 'AGENT_VALIDATION_ONLY',
  message:
    'The user wants this checked and nothing made. Call it with validateOnly:true, name the sourceNodeId, the expectedSourceAssetId that its card shows and the actionId, and tell him what the check has found.',
};

export const validationOnlyRequest = (
  artifact: string,
  { userText = '', events = [] }: RequestRecord,
): boolean => artifact === EDIT && asksOnlyToValidate(effectiveControllerUserText({ userText, events }));

export const isValidationOnly = (run: AgentControllerRun): boolean =>
  validationOnlyRequest(String(run.route?.artifact), run);

export const refusedMaking = (
  run: AgentControllerRun,
  { method, params }: Pick<NormalizedToolCall, 'method' | 'params'>,
): typeof REFUSED | undefined =>
  makesMedia(method) && !isWholeCheck(objectOf(params)) && isValidationOnly(run) ? REFUSED : undefined;

/** A check that doesn't say what it is about proves nothing. */
const isWholeCheck = ({ validateOnly, expectedSourceAssetId, sourceNodeId, actionId }: JsonObject): boolean =>
  validateOnly === true && [expectedSourceAssetId, sourceNodeId, actionId].every(isNonEmptyText);

const isPreview = ({ data }: ControllerToolResult): boolean => objectOf(data).status === PREVIEW;

/** A check of the very card and tool that its call names. */
export function validationOnlyReceiptBound(
  receipt: ControllerToolResult,
  method: string,
  projectId: string | undefined,
  { events = [], calls = [] }: RequestRecord,
): boolean {
  const { callId, status, target, data } = receipt;
  const { sourceNodeId, actionId } = objectOf(data);
  // Some models count their calls anew in each reply.
  const begun = begunCalls(events).filter((call) => call.callId === callId);
  const isAsked = (begun.length > 0 ? begun : calls.filter((call) => call.callId === callId)).some((call) => {
    const asked = objectOf(call.params);
    return (
      call.method === method &&
      isWholeCheck(asked) &&
      sourceNodeId === asked.sourceNodeId &&
      actionId === asked.actionId
    );
  });
  return (
    receipt.method === method &&
    status === 'succeeded' &&
    isPreview(receipt) &&
    isNonEmptyText(callId) &&
    (projectId === undefined || target?.projectId === projectId) &&
    isAsked
  );
}

/** Cited, and beside nothing that was made or may have been. */
export function validationOnlyProven(
  { evidenceIndexes }: { readonly evidenceIndexes?: unknown },
  receipts: Receipts,
  { method, actionId }: { readonly method: string; readonly actionId?: string },
  projectId: string | undefined,
  request: RequestRecord,
): boolean {
  const wasMade = receipts.some(
    (receipt) =>
      makesMedia(receipt.method) &&
      (isPending(receipt) || (receipt.status === 'succeeded' && !isPreview(receipt))),
  );
  const cited = Array.isArray(evidenceIndexes) ? evidenceIndexes : [];
  return (
    !wasMade &&
    receipts.some(
      (receipt, at) =>
        cited.includes(at) &&
        (actionId === undefined || objectOf(receipt.data).actionId === actionId) &&
        validationOnlyReceiptBound(receipt, method, projectId, request),
    )
  );
}
