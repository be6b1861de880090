// What the workspace looks up by itself: the card that a request for media starts from, media on their cards once they were made,
// the newest picture, and a drawing as it was stored. Nothing is ever made again for it.
import {
  CALL_OUTCOMES,
  type ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import {
  type CommittedDrawing,
  matchesCommittedDrawingReadback,
  selectCommittedDrawing,
} from '../../../config/contracts/agents/drawing-readback.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { committedTextDelivery, writtenTexts } from '../../../config/contracts/agents/text-delivery.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isWrittenDigest,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { mediaInspectionContentItems } from '../answers/inspection-memory.ts';
import { receiptResultText } from '../turns/receipt-text.ts';
import { preview, verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import { generatedImageCheck } from './evidence/generated-image.ts';
import {
  makesMedia,
  outputOf,
  readsThatShow,
  shows,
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

/** A call of the workspace's own, recorded like any other; nothing when the same was made too often. */
export type OwnCall = (
  call: { readonly callId: string; readonly method: string; readonly params: JsonObject },
  loopScope: string,
) => Promise<ToolReceipt | undefined>;

/** By which card the user's own words mean it; fails where they leave that open. */
export type FindSource = (method: string) => Promise<string | undefined>;

export interface MediaReadbackHost {
  readonly log: RunLog;
  readonly call: OwnCall;
  isMutation(method: string): boolean;
}

/** What was made, and the read that shows it on its card. */
export interface SettledMedia {
  readonly generation: ControllerToolResult;
  readonly canvas: ControllerToolResult;
}

const SOURCE = 'media.source.preparing';
const FIND_SOURCE =
  'Read the canvas, take the card that fits, and name it as sourceNodeId where something is made from it. Ask the user only where several fit.';
const MAX_SOURCE = 2000;
const READING = 'media.readback.preparing';
const DELIVERED = 'media.readback.delivered';
const CHECKED = 'media.verification.requested';
const TEXTS = 'text-readback';
/** As many cards as can be read whole at once. */
const MAX_READ = 20;
const DRAWN = 'drawing.verification.requested';
const QC = 'owned-image-qc-';
const QC_SCOPE = 'product-owned-image-qc';
const SIDE = 1024;
const MAX_CALL_ID = 120;
const CHANGES = /\.(?:edit|voice_change)$/;

export type Readbacks = ReturnType<typeof createReadbacks>;

export function createReadbacks({ log, call, isMutation }: MediaReadbackHost) {
  const has = (type: string, member: string, value: unknown) =>
    log.run().events.some((event) => event.type === type && event.detail?.[member] === value);

  function productOwnedCanvasRead(
    nodeIds: readonly unknown[],
    purpose: string,
    suffix: string,
  ): Promise<ToolReceipt | undefined> {
    const callId = `${log.run().requestId}:media-${purpose}:${suffix}`.slice(-MAX_CALL_ID);
    const params = { nodeIds: [...nodeIds] };
    return call({ callId, method: 'canvas.get', params }, `product-owned-media-${purpose}`);
  }

  /** Each on its card, whether the model has looked or not. What was read once isn't read again, but for another check. */
  async function lookAtMedia(again = false): Promise<boolean> {
    const { projectId } = log.run();
    const open = () => {
      const { toolResults = [] } = log.run();
      return undeliveredMedia(toolResults, projectId).map((at) => toolResults[at]!);
    };
    const first = open().filter((made) => again || !has(READING, 'identity', identityOf(made)));
    for (const made of first) {
      const { nodeId, assetId } = outputOf(made)!;
      await log.event(READING, { identity: identityOf(made), nodeId, assetId });
    }
    for (let left = first.length, before = left + 1; left > 0 && left < before; left = open().length) {
      before = left;
      const { toolResults = [], sequence } = log.run();
      const suffix = `${identityOf(first.at(-1)!)}${again || left < first.length ? `:${sequence}` : ''}`;
      await productOwnedCanvasRead(undeliveredMediaNodeIds(toolResults, projectId), 'readback', suffix);
    }
    return first.length > 0;
  }

  /** The newest of what the request is about, once it was seen on its card. Each is handed on once. */
  function settledMediaReadback(): SettledMedia | undefined {
    const { route, toolResults = [], projectId } = log.run();
    const isOwn = route?.routeOwner === 'direct' || route?.routeOwner === 'skill-owned';
    const at = isOwn ? toolResults.findLastIndex(({ method }) => method === route?.artifact) : -1;
    const generation = toolResults[at];
    const isHanded = [CHECKED, DELIVERED].some((type) => has(type, 'generatedCallId', generation?.callId));
    const isOutput = generation && outputOf(generation) && generation.target?.projectId === projectId;
    const read = isOutput && !isHanded ? readsThatShow(toolResults, at).at(-1) : undefined;
    return generation && read !== undefined ? { generation, canvas: toolResults[read]! } : undefined;
  }

  const handOn = (type: string, { generation, canvas }: SettledMedia) =>
    log.event(type, {
      generatedCallId: generation.callId,
      canvasCallId: canvas.callId,
      wholeRequestAccepted: false,
    });

  /** Whoever has changed a medium goes on with what is left: one change may be only a part of it. */
  async function settledMediaContinuation(): Promise<string> {
    const { stage, route, toolResults = [], plan } = log.run();
    const artifact = textOf(route?.artifact);
    const isChange = stage === 'executor' && !plan && makesMedia(artifact) && CHANGES.test(artifact);
    const newest = toolResults.findLast(({ method }) => method === artifact);
    if (!isChange || !newest || !outputOf(newest)) return '';
    await lookAtMedia();
    const settled = settledMediaReadback();
    if (!settled) return '';
    await handOn(DELIVERED, settled);
    return [
      `The ${settled.generation.method} is settled, and its exact canonical output was read back. Continue only the remaining requirements of the user before ready_for_verification: one settled operation does not complete a compound task.`,
      'Repeat no completed recipe, and create no other node for its assets. Arrange several outputs by moving the nodes that they have with the tools that edit the canvas; clone and import nothing again.',
      'Measured dimensions and the effective transform parameters decide geometry. Looking at a picture invents no requirement for its framing.',
      `Evidence summary: ${JSON.stringify(verifierEvidenceSummary(log.run().toolResults ?? []))}`,
    ].join('\n');
  }

  /** Whole, as only a card that is named is read: without it, nobody can be given leave to check the text again. */
  async function lookAtTexts(): Promise<void> {
    const run = log.run();
    if (run.route?.artifact !== 'text.planning') return;
    const { nodeIds, callId } = writtenTexts(run);
    const suffix = `${TEXTS}:${callId}`;
    const isRead = run.toolResults?.some((result) => result.callId.endsWith(suffix));
    const isReadable = nodeIds.length > 0 && nodeIds.length <= MAX_READ;
    if (!isReadable || isRead || committedTextDelivery(run, undefined, isMutation)) return;
    await productOwnedCanvasRead(nodeIds, TEXTS, callId);
  }

  /** Whoever checks sees the newest picture, and doesn't go by its name. */
  async function lookAtPicture(): Promise<ProviderToolResult[]> {
    const { toolResults = [], requestId, projectId, events } = log.run();
    const made = toolResults.findLast((receipt) => receipt.method.startsWith('image.') && outputOf(receipt));
    const assetId = made && outputOf(made)?.assetId;
    const added = events.findLast(({ type }) => type === 'user.steering.applied')?.sequence ?? 0;
    // What was seen before the user's last word was judged by another one.
    const from = events.filter(
      ({ type, sequence }) => CALL_OUTCOMES.includes(type) && sequence < added,
    ).length;
    const isSeen =
      made?.method === 'image.generate'
        ? generatedImageCheck(toolResults, projectId, from, isMutation) !== undefined
        : toolResults.some(
            ({ method, data }) =>
              method === 'media.inspect' && objectOf(objectOf(data).asset).assetId === assetId,
          );
    if (!assetId || isSeen) return [];
    const earlier = toolResults.filter(({ callId }) => callId.includes(`${QC}media-inspect`)).length;
    const callId = `${requestId}:${QC}media-inspect${earlier > 0 ? `-${earlier}` : ''}`.slice(-MAX_CALL_ID);
    const look = { callId, method: 'media.inspect', params: { assetId, maxDim: SIDE } };
    const receipt = await call(look, QC_SCOPE);
    const { contentItems } = receipt ? mediaInspectionContentItems(receipt) : {};
    if (!contentItems) return [];
    const shown = contentItems.map((item) => ({ ...item }));
    const content = receiptResultText(receipt!);
    return [{ callId, content, contentItems: shown, compatibilityContext: true }];
  }

  /** Fails when the canvas doesn't hold what was committed. */
  async function committedDrawingReadback(
    purpose: string,
    unread: string,
  ): Promise<(CommittedDrawing & { readonly canvas: ToolReceipt }) | undefined> {
    const commit = selectCommittedDrawing(log.run());
    if (!commit) return undefined;
    const canvas = await productOwnedCanvasRead([commit.operation.nodeId], purpose, commit.edit.callId);
    if (canvas?.status !== 'succeeded') throw failure(unread);
    if (!matchesCommittedDrawingReadback(log.run(), canvas)) throw failure('DRAWING_CANONICAL_READ_CHANGED');
    return { ...commit, canvas };
  }

  async function drawingVerificationPrompt(): Promise<string> {
    const run = log.run();
    const commit = selectCommittedDrawing(run);
    if (!commit || has(DRAWN, 'editedCallId', commit.edit.callId)) return '';
    const isRecovery = run.events.some(({ type }) => type === 'drawing.readback.recovery.requested');
    const purpose = isRecovery ? 'drawing-recovery-readback' : 'drawing-readback';
    const { edit, canvas, expected } = (await committedDrawingReadback(
      purpose,
      'DRAWING_CANONICAL_READ_FAILED',
    ))!;
    const detail = { editedCallId: edit.callId, canvasCallId: canvas.callId, wholeRequestAccepted: false };
    await log.event(DRAWN, detail);
    const failed = (log.run().toolResults ?? []).flatMap(({ status }, at) =>
      status === 'failed' ? [at] : [],
    );
    return [
      'Judge the entire drawing request with the normal final verdict. The host has compared the committed revision, its ledger entry and the exact native scene with a fresh canonical read: that is neither a judgement of how it looks nor an accepted completion. Return verified false when requested content is missing, and do not repeat the settled edit.',
      `Earlier failed validations stay in the ledger, and these indexes belong in acknowledgedFailureIndexes: ${JSON.stringify(failed)}`,
      `Actual editable scene read back from the same node: ${JSON.stringify(expected)}`,
    ].join('\n');
  }

  /** Before only the check is made again: what was read then may have changed. */
  async function drawingRetryReadback(): Promise<string> {
    const found = await committedDrawingReadback(
      'drawing-verifier-retry-readback',
      'DRAWING_CANONICAL_READ_CHANGED',
    );
    if (!found) return '';
    return [
      'The current canonical drawing still matches the committed native scene. Preserve the earlier failed validation receipts, and acknowledge them.',
      `Actual editable scene: ${JSON.stringify(found.expected)}`,
    ].join('\n');
  }

  /** With the settings that its card has, so that nobody has to look for them. */
  async function mediaSourceBlock(find?: FindSource): Promise<string> {
    const { stage, route, toolResults = [], events } = log.run();
    const artifact = String(route?.artifact);
    const isWanted =
      stage === 'executor' &&
      (route?.routeOwner === 'direct' || route?.routeOwner === 'skill-owned') &&
      makesMedia(artifact) &&
      toolResults.length === 0 &&
      !events.some(({ type }) => type === SOURCE);
    if (!find || !isWanted) return '';
    // Which card is meant, the model can find out: each call then names its own.
    let unclear = '';
    const nodeId = await find(artifact).catch(async (error) => {
      const { code } = failureOf(error);
      const isAmbiguous = code === 'MEDIA_SOURCE_NODE_AMBIGUOUS';
      const reason = isAmbiguous ? 'multiple-authorized-sources' : code;
      await log.event('media.source.deferred', { reason, perCallSourceRequired: true });
      if (!isAmbiguous)
        unclear = `The card that the request speaks of is not known yet (${code}). ${FIND_SOURCE}`;
      return undefined;
    });
    if (!nodeId) return unclear;
    await log.event(SOURCE, { nodeId });
    const read = await productOwnedCanvasRead([nodeId], 'source', nodeId);
    if (!read) return '';
    if (read.status !== 'succeeded') throw failure(read.error?.code ?? 'MEDIA_SOURCE_READ_FAILED');
    return [
      '[Bounded current canonical source; structured saved recipe, not project files]',
      JSON.stringify(preview(read.data, MAX_SOURCE)),
      'Use the exact action that is saved there, and omit settings to reuse the full canonical recipe. Search no workspace files and no text fields for the settings of a node. Preserve the identity of the source and the optional controls of its model.',
    ].join('\n');
  }

  /** The result of the very same edit, while it is there. */
  async function settledImageEditReuse(asked: RepeatedCall): Promise<ControllerToolResult | undefined> {
    const settled = settledImageEditCandidate(log.run(), asked);
    const { projectId, events } = log.run();
    if (!settled || settled.target?.projectId !== projectId) return undefined;
    const nodeIds = [objectOf(asked.params).sourceNodeId, outputOf(settled)!.nodeId];
    const suffix = `${settled.callId}:${events.length}`;
    const read = await productOwnedCanvasRead(nodeIds, 'reuse-readback', suffix);
    return isStillThere(settled, asked.params, read, projectId) ? settled : undefined;
  }

  return Object.freeze({
    /** The first that the model is told. Fails when its card can't be read. */
    async withSource(first: string | undefined, find?: FindSource): Promise<string | undefined> {
      return first === undefined ? first : [first, await mediaSourceBlock(find)].filter(Boolean).join('\n');
    },
    /** What the model is told after its calls. */
    async withSettled(next: string | undefined): Promise<string | undefined> {
      const isAtWork = next !== undefined && log.run().status === 'running';
      return isAtWork ? [next, await settledMediaContinuation()].filter(Boolean).join('\n') : next;
    },
    settledImageEditReuse,
    /** On its card, and then its pixels; nothing when one of the two couldn't be seen. */
    async ownedImageQualityCheck(made: ToolReceipt): Promise<readonly ProviderToolResult[]> {
      const output = outputOf(made);
      if (!output || !isWrittenDigest(objectOf(made.data).sha256)) return [];
      const callId = `${log.run().requestId}:${QC}canvas-get`.slice(-MAX_CALL_ID);
      const params = { nodeIds: [output.nodeId] };
      const read = await call({ callId, method: 'canvas.get', params }, QC_SCOPE);
      const { toolResults = [], status, steering, projectId } = log.run();
      const isCurrent = status === 'running' && !steering?.pending.length;
      return isCurrent && read && shows(toolResults.at(-1)!, output, projectId) ? lookAtPicture() : [];
    },
    async beforeRetry(): Promise<{ hasLooked: boolean; text: string }> {
      const hasLooked = await lookAtMedia(true);
      const text = await drawingRetryReadback();
      return { hasLooked: hasLooked || text !== '', text };
    },
    /** Fails when the canvas doesn't hold the drawing that was committed. */
    async beforeCheck(): Promise<SeenBeforeCheck> {
      await lookAtMedia();
      await lookAtTexts();
      const settled = settledMediaReadback();
      if (settled) await handOn(CHECKED, settled);
      const text = await drawingVerificationPrompt();
      return { text, pictures: await lookAtPicture() };
    },
  });
}

const identityOf = ({ callId, actionId }: ControllerToolResult): string =>
  isNonEmptyText(callId) ? callId : textOf(actionId);
