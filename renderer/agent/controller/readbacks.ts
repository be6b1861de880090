// What the workspace looks up by itself: the card that a request for media starts from, and before anybody judges the work made
// media on their cards, the newest picture, and a drawing as it was stored. Nothing is ever made again for it.
import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import {
  matchesCommittedDrawingReadback,
  selectCommittedDrawing,
} from '../../../config/contracts/agents/drawing-readback.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { mediaInspectionContentItems } from '../answers/inspection-memory.ts';
import { preview } from './evidence/evidence-summary.ts';
import {
  makesMedia,
  outputOf,
  undeliveredMedia,
  undeliveredMediaNodeIds,
} from './evidence/media-delivery.ts';
import type { RunLog } from './run-log.ts';
import { isStillThere, settledImageEditCandidate } from './settled-edit.ts';
import type { RepeatedCall } from './settled-results.ts';

export interface SeenBeforeCheck {
  /** For whoever checks, besides the receipts. */
  readonly text: string;
  readonly pictures: readonly ProviderToolResult[];
}

/** A call of the workspace's own, recorded like any other. */
export type OwnCall = (callId: string, method: string, params: JsonObject) => Promise<ToolReceipt>;

/** By which card the user's own words mean it; fails where they leave that open. */
export type FindSource = (method: string) => Promise<string | undefined>;

const SOURCE = 'media.source.preparing';
const MAX_SOURCE = 8000;
const DRAWN = 'drawing.verification.requested';
const SIDE = 1024;
const MAX_CALL_ID = 120;

export type Readbacks = ReturnType<typeof createReadbacks>;

export function createReadbacks(log: RunLog, call: OwnCall) {
  const idOf = (purpose: string) =>
    `${log.run().requestId}:media-${purpose}:${log.run().sequence}`.slice(-MAX_CALL_ID);

  /** Each on its card, whether the model has looked or not. */
  async function lookAtMedia(): Promise<boolean> {
    const { projectId } = log.run();
    const open = () => undeliveredMedia(log.run().toolResults ?? [], projectId).length;
    const first = open();
    for (let left = first, before = left + 1; left > 0 && left < before; left = open()) {
      before = left;
      const nodeIds = undeliveredMediaNodeIds(log.run().toolResults ?? [], projectId);
      await call(idOf('readback'), 'canvas.get', { nodeIds });
    }
    return first > 0;
  }

  /** Whoever checks sees the newest picture, and doesn't go by its name. */
  async function lookAtPicture(): Promise<ProviderToolResult[]> {
    const { toolResults = [] } = log.run();
    const made = toolResults.findLast((receipt) => receipt.method.startsWith('image.') && outputOf(receipt));
    const assetId = made && outputOf(made)?.assetId;
    const isSeen = toolResults.some(
      ({ method, data }) => method === 'media.inspect' && objectOf(objectOf(data).asset).assetId === assetId,
    );
    if (!assetId || isSeen) return [];
    const callId = idOf('inspection');
    const receipt = await call(callId, 'media.inspect', { assetId, maxDim: SIDE });
    const { contentItems } = mediaInspectionContentItems(receipt);
    if (!contentItems) return [];
    const shown = contentItems.map((item) => ({ ...item }));
    const content = JSON.stringify(receipt.data);
    return [{ callId, content, contentItems: shown, compatibilityContext: true }];
  }

  async function readDrawing(): Promise<string> {
    const run = log.run();
    const commit = selectCommittedDrawing(run);
    if (!commit) return '';
    const { edit, operation, expected } = commit;
    const isHanded = run.events.some(
      ({ type, detail }) => type === DRAWN && detail?.editedCallId === edit.callId,
    );
    if (isHanded) return '';
    const isRecovery = run.events.some(({ type }) => type === 'drawing.readback.recovery.requested');
    const callId = idOf(isRecovery ? 'drawing-recovery-readback' : 'drawing-readback');
    const read = await call(callId, 'canvas.get', { nodeIds: [operation.nodeId] });
    if (read.status !== 'succeeded') throw failure('DRAWING_CANONICAL_READ_FAILED');
    if (!matchesCommittedDrawingReadback(run, read)) throw failure('DRAWING_CANONICAL_READ_CHANGED');
    const detail = { editedCallId: edit.callId, canvasCallId: callId, wholeRequestAccepted: false };
    await log.event(DRAWN, detail);
    return [
      'The drawing was read back: the canvas holds exactly what was committed. That is no judgement of how it looks; judge the whole request, and repeat no edit.',
      `Actual editable scene read back from the same node: ${JSON.stringify(expected)}`,
    ].join('\n');
  }

  /** With the settings that its card has, so that nobody has to look for them. */
  async function readSource(find?: FindSource): Promise<string> {
    const { stage, route, toolResults = [], events } = log.run();
    const artifact = String(route?.artifact);
    const isWanted =
      stage === 'executor' &&
      (route?.routeOwner === 'direct' || route?.routeOwner === 'skill-owned') &&
      makesMedia(artifact) &&
      toolResults.length === 0 &&
      !events.some(({ type }) => type === SOURCE);
    if (!find || !isWanted) return '';
    const nodeId = await find(artifact).catch(async (error) => {
      // Each call then names its own, or is told what is wrong with it.
      const detail = { reason: failureOf(error).code, perCallSourceRequired: true };
      await log.event('media.source.deferred', detail);
      return undefined;
    });
    if (!nodeId) return '';
    await log.event(SOURCE, { nodeId });
    const { status, data, error } = await call(idOf('source'), 'canvas.get', { nodeIds: [nodeId] });
    if (status !== 'succeeded') throw failure(error?.code ?? 'MEDIA_SOURCE_READ_FAILED');
    return [
      '[Bounded current canonical source; structured saved recipe, not project files]',
      JSON.stringify(preview(data, MAX_SOURCE)),
      'Use the tool and the settings that are saved there: leave settings out to use them all as they are. Look for them in no file and no text, and keep to this card.',
    ].join('\n');
  }

  /** Before only the check is made again: what was read then may have changed. */
  async function beforeRetry(): Promise<{ hasLooked: boolean; text: string }> {
    const hasLooked = await lookAtMedia();
    const run = log.run();
    const commit = selectCommittedDrawing(run);
    if (!commit) return { hasLooked, text: '' };
    const nodeIds = [commit.operation.nodeId];
    const read = await call(idOf('drawing-verifier-retry-readback'), 'canvas.get', { nodeIds });
    if (!matchesCommittedDrawingReadback(run, read)) throw failure('DRAWING_CANONICAL_READ_CHANGED');
    const text = [
      'The canvas still holds the drawing that was committed. Earlier failed receipts stay, and are to be acknowledged.',
      `Actual editable scene: ${JSON.stringify(commit.expected)}`,
    ].join('\n');
    return { hasLooked: true, text };
  }

  /** The result of the very same edit, while it is there. */
  async function settledEdit(asked: RepeatedCall): Promise<ControllerToolResult | undefined> {
    const settled = settledImageEditCandidate(log.run(), asked);
    if (!settled) return undefined;
    const nodeIds = [objectOf(asked.params).sourceNodeId, outputOf(settled)!.nodeId];
    const read = await call(idOf('reuse-readback'), 'canvas.get', { nodeIds });
    return isStillThere(settled, asked.params, read) ? settled : undefined;
  }

  return Object.freeze({
    /** The first that the model is told. Fails when its card can't be read. */
    async withSource(first: string | undefined, find?: FindSource): Promise<string | undefined> {
      return first === undefined ? first : [first, await readSource(find)].filter(Boolean).join('\n');
    },
    settledEdit,
    beforeRetry,
    /** Fails when the canvas doesn't hold the drawing that was committed. */
    async beforeCheck(): Promise<SeenBeforeCheck> {
      await lookAtMedia();
      const text = await readDrawing();
      return { text, pictures: await lookAtPicture() };
    },
  });
}
