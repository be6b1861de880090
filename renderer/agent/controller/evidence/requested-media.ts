// Whether the medium that a request asks for was made. A model's word is none: the receipts that its verdict cites have to show
// the very output on its card.
import { isChange } from '../../../../config/contracts/agents/agent-tools.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { committedMotionOutput } from '../../../../config/contracts/agents/drawing-readback.ts';
import {
  agentSteeringAuthoredText,
  appliedSteeringInputs,
  effectiveControllerUserText,
} from '../../../../config/contracts/agents/steering.ts';
import { listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../../config/contracts/media/media-actions.ts';
import { begunCalls } from '../../actions/begun-calls.ts';
import { requestsMediaInspectionOnly } from '../../intent/media-operation.ts';
import { requestedMediaMethod } from '../../intent/route-decision.ts';
import { isPending, makesMedia, outputOf, shows } from './media-delivery.ts';
import {
  isForeign,
  mediaInspectionEvidenceProven,
  provesInspection,
  receiptIndexFacts,
} from './receipt-facts.ts';
import { type RequestRecord, validationOnlyProven, validationOnlyRequest } from './validation-only.ts';

type Receipts = readonly ControllerToolResult[];

/** The effect that a route asks for. */
export interface MediaTarget {
  readonly method: string;
  /** Only this tool of it will do. */
  readonly actionId?: string;
}

const INSPECTION = 'media.inspection';
const KIND = /^(?:image|video|audio|3d)$/;

/** Nothing for what makes no medium. */
export function mediaTargetOf(artifact: string): MediaTarget | undefined {
  if (makesMedia(artifact)) return { method: artifact };
  if (KIND.test(artifact)) return { method: `${artifact}.generate` };
  const action = mediaActionSpec(artifact);
  return action && { method: `${action.kind}.edit`, actionId: action.id };
}

const matchesTarget = ({ method, data }: ControllerToolResult, target: MediaTarget): boolean =>
  method === target.method && (target.actionId === undefined || objectOf(data).actionId === target.actionId);

export function mediaDeliveryProven(
  { evidenceIndexes }: { readonly evidenceIndexes?: unknown },
  receipts: Receipts,
  artifact: string,
  projectId?: string,
  request: RequestRecord = {},
): boolean {
  const cited = new Set(Array.isArray(evidenceIndexes) ? evidenceIndexes : []);
  if (artifact === INSPECTION) return mediaInspectionEvidenceProven({ evidenceIndexes }, receipts, projectId);
  const target = mediaTargetOf(artifact);
  if (!target) return true;
  if (validationOnlyRequest(target.method, request)) {
    return validationOnlyProven({ evidenceIndexes }, receipts, target, projectId, request);
  }
  return receipts.some((made, at) => {
    const output = cited.has(at) && matchesTarget(made, target) ? outputOf(made) : undefined;
    if (!output || (projectId !== undefined && isForeign(made, projectId))) return false;
    return receipts.some((read, index) => index > at && cited.has(index) && shows(read, output, projectId));
  });
}

/**
 * What was made last is there and was looked at, and isn't good enough: only then a request may end without a failure, and not done.
 * What it has replaced by something newer says nothing of it any more.
 */
export function mediaQualityRejectionValid(
  { evidenceIndexes }: { readonly evidenceIndexes: readonly number[] },
  receipts: Receipts,
  { artifact = '', projectId }: { readonly artifact?: string; readonly projectId: string },
): boolean {
  const target = mediaTargetOf(artifact);
  if (!target || receipts.some(isPending)) return false;
  const asked = receipts.findLastIndex((receipt) => matchesTarget(receipt, target));
  // The words of a request don't always tell the way to what it wants.
  const latest = asked >= 0 ? asked : receipts.findLastIndex(({ method }) => makesMedia(method));
  const made = receipts[latest];
  const output = made && evidenceIndexes.includes(latest) && outputOf(made);
  if (!output || isForeign(made, projectId)) return false;
  const later = receipts.filter((_, at) => at > latest && evidenceIndexes.includes(at));
  const wasSeen = later.some(
    (receipt) =>
      receipt.method === 'media.inspect' &&
      objectOf(objectOf(receipt.data).asset).assetId === output.assetId &&
      provesInspection(receipt, projectId),
  );
  return wasSeen && later.some((read) => shows(read, output, projectId));
}

export interface EvidenceQuestion extends RequestRecord {
  /** Nothing is to be made, only looked at. */
  readonly isInspectionOnly?: boolean;
  readonly routeOwner?: string | undefined;
}

/** By which rule a verdict is judged; nothing where no medium was asked for. */
export function verificationEvidenceMethod(
  artifact: string,
  { userText = '', events = [], isInspectionOnly = false, routeOwner }: EvidenceQuestion = {},
): string | undefined {
  const request = effectiveControllerUserText({ userText, events });
  const looked = () => (requestsMediaInspectionOnly(request) ? INSPECTION : undefined);
  if (isInspectionOnly) return looked();
  // What was added to a request may ask for something else, and the last word on it counts.
  const added = appliedSteeringInputs(events).map(agentSteeringAuthoredText).toReversed();
  const newest = added.map(requestedMediaMethod).find(Boolean);
  const changed = newest ?? (added.length > 0 ? requestedMediaMethod(request) : undefined);
  if (changed) return changed;
  const isSkill = routeOwner === 'skill-owned';
  const wasFilmed =
    isSkill &&
    artifact === 'video.draw-animation' &&
    events.some(
      ({ type, detail }) =>
        type === 'tool.result' &&
        committedMotionOutput(objectOf(detail) as unknown as ControllerToolResult)?.method === 'video.edit',
    );
  if (wasFilmed) return 'video.edit';
  if (artifact === INSPECTION || mediaTargetOf(artifact)) return artifact;
  return isSkill ? (requestedMediaMethod(request) ?? looked()) : undefined;
}

/** What a model is told that takes a medium for made. */
export function mediaEvidenceInstruction(
  receipts: Receipts,
  artifact: string,
  request: RequestRecord = {},
): string {
  const target = mediaTargetOf(artifact);
  const { method } = target ?? { method: artifact };
  const own = target ? receipts.filter((receipt) => matchesTarget(receipt, target)) : [];
  if (validationOnlyRequest(method, request)) {
    return 'The user wants a check only. Cite the current succeeded validation_only receipt with the same source and action, and its actual validateOnly:true call. Do not generate anything, invent a promoted output, judge how it looks or sounds, or repeat a settled or unknown call. Report a failed or unknown preflight as such: it is no success of a medium that was made. Where it could not be checked, say that with verified false.';
  }
  if (own.some(isPending)) {
    return `The outcome of ${method} is unknown or pending. Preserve it: reconcile only that exact identity and read its canonical result. Never repeat it.`;
  }
  if (own.some(({ status }) => status === 'succeeded')) {
    return `${method} has succeeded: do not call it again. Recover only its existing promoted asset and node with a later matching read of the canonical canvas, and cite both receipts. A status read, a saved plan or an output of an earlier request does not replace that read.`;
  }
  return [
    `${method} is not proved yet by a promoted asset and a later matching read of the canonical canvas.`,
    'Reading a status or looking up a skill neither performs the work nor saves a plan, and does not prove that the operation is unavailable.',
    'Correct references of instructions to the skill that they belong to and its relative path, inspect the current source, and perform only the missing authorised work.',
    'Borrow no writes from history and invent no rejection. Preserve every settled or unknown operation and never replay it.',
    `Current receipt facts: ${JSON.stringify(receiptIndexFacts(receipts))}`,
  ].join(' ');
}

/** Nothing where no medium was asked for. */
export const requestedMethodOf = ({ route, userText, events }: AgentControllerRun): string | undefined =>
  verificationEvidenceMethod(textOf(route?.artifact), { userText, events, routeOwner: route?.routeOwner });

/** Something else was done, and nobody has tried to make a medium: the user's words may only have spoken of one. */
export const isOtherWork = (
  { events, toolResults = [] }: AgentControllerRun,
  { evidenceIndexes }: { readonly evidenceIndexes?: unknown },
): boolean =>
  !begunCalls(events).some(({ method }) => makesMedia(method)) &&
  listOf(evidenceIndexes).some((at) => {
    const receipt = toolResults[Number(at)];
    return receipt?.status === 'succeeded' && isChange(receipt.method);
  });

/** Why a verdict that calls the request done isn't believed. */
export function requestedMediaFault(
  run: AgentControllerRun,
  verdict: { readonly evidenceIndexes?: unknown },
): string | undefined {
  const { userText, events, toolResults = [], projectId } = run;
  const asked = { userText, events };
  const method = requestedMethodOf(run);
  if (!method) return undefined;
  // The words of a request don't always tell the kind of medium, or the way to it: whoever demanded another one than was made would
  // have it paid for twice.
  const made = validationOnlyRequest(method, asked) ? [] : toolResults.filter(outputOf);
  const ways = [method, ...made.map((each) => each.method)];
  const isProven = ways.some((way) => mediaDeliveryProven(verdict, toolResults, way, projectId, asked));
  if (isProven) return undefined;
  const cannot =
    receiptIndexFacts(toolResults).unresolvedFailureIndexes.length > 0
      ? ' Where it cannot be done, answer outcome "blocked" with verified true, and acknowledge every unresolved failure.'
      : ' Where work is left, return verified false and say what is missing.';
  return mediaEvidenceInstruction(toolResults, method, asked) + cannot;
}
