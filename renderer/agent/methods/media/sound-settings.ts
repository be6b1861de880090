// A sound that was made gets its words, its voice and its model onto its own card, which may be another one than it was asked for
// at. A card that somebody has changed meanwhile stays as it is.

import {
  audioGenerationRecipe,
  audioGenerationRecipeData,
  audioOutputBinding,
  VOICE_FIELDS,
} from '../../../../config/canvas-model/kinds/audio-recipe.ts';
import { ownPromptText } from '../../../../config/canvas-model/kinds/own-prompt.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf, renamed } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isNonEmptyText,
  isWholeNumber,
  type JsonObject,
  pick,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { mediaGenerationSettlementError } from '../../../media-generation/failures/generation-errors.ts';
import type { MediaGenerationResult } from '../../../media-generation/generation-request.ts';
import type { Place } from '../agent-method.ts';
import type { AudioGenerationContext } from './local-audio-checks.ts';

/**
 * Tells two writes apart: the one that put the sound on the canvas, and the later patch with its
 * settings.
 */
export interface CommittedSoundSettings {
  /** Of the sound itself. */
  readonly canonicalRevision: number;
  readonly audioSettingsLedgerId: number | undefined;
  readonly audioSettingsRevision: number;
}

/**
 * The part of a result that is left once its optional members are known to be there.
 */
interface Made {
  readonly nodeId: string;
  readonly assetId: string;
  readonly revision: number;
}

type Writer = Pick<LocalBackend, 'projectOpen' | 'projectCanonicalPatch'>;
/** With the action that it is done for. */
export type SoundPlace = Pick<Place, 'projectId' | 'canvasId'> & { readonly actionId?: string };

/**
 * What is copied from the configured card; words, route and origin are added apart in
 * `describedData`.
 */
const SETTINGS = [...VOICE_FIELDS, 'audioControls', 'sourceAssetId'] as const;

/** The document is the canvas as it was before; nothing is answered where nothing had to be written. */
export async function commitAudioNodeSettings(
  document: CanvasDocument,
  context: AudioGenerationContext,
  result: MediaGenerationResult,
  place: SoundPlace,
  backend: Writer,
): Promise<CommittedSoundSettings | undefined> {
  const { status, nodeId, assetId, canonicalRevision: revision, outputPath } = result;
  const isMade = status === 'succeeded' && isNonEmptyText(nodeId) && isNonEmptyText(assetId);
  // Without a card, an asset and a whole revision there is nothing to compare the canvas with, so
  // this ends quietly instead of failing.
  if (!isMade || !isWholeNumber(revision)) return undefined;
  try {
    return await write(document, context, { nodeId, assetId, revision }, place, backend);
  } catch (error) {
    // The sound exists by now, so a failure has to name its file where there is one. The original
    // code is kept if it has one; without a path the error goes on unchanged.
    if (!outputPath) throw error;
    const { code } = failureOf(error);
    throw mediaGenerationSettlementError(code || 'MEDIA_AUDIO_SETTINGS_COMMIT_FAILED', outputPath);
  }
}

async function write(
  document: CanvasDocument,
  context: AudioGenerationContext,
  made: Made,
  { projectId, canvasId, actionId }: SoundPlace,
  { projectOpen, projectCanonicalPatch }: Writer,
): Promise<CommittedSoundSettings | undefined> {
  const { nodeId, revision: canonicalRevision } = made;
  const open = () => projectOpen({ projectId, canvasId });
  const written = await onNewest(open, async (opened) => {
    // Looked up anew in each canvas that is opened: after a conflict the card may stand at another
    // index, and the patch path is built from it.
    const index = opened.document.nodes.findIndex(({ id }) => id === nodeId);
    const node = opened.document.nodes[index];
    // Has to come first: it also proves that the node exists, on which the next steps rely.
    requireResult(node, made, opened.revision);
    if (!mayDescribe(document, context, node, made, opened.revision)) return 'left' as const;
    return projectCanonicalPatch({
      projectId,
      canvasId,
      expectedRevision: opened.revision,
      patch: [{ op: 'replace', path: `/nodes/${index}/data`, value: describedData(node, context) }],
      action: 'media.node.result',
      summary: '音频正文和参考设置已回填',
      payload: { nodeId, kind: 'audio', operation: 'generate', ...(actionId && { actionId }) },
    });
  });
  // The word stands for a card that was deliberately not written, which is neither a success nor a
  // refused patch.
  if (written === 'left') return undefined;
  if (!written.ok) {
    const { code } = renamed(written, { revision_conflict: 'MEDIA_NODE_RESULT_COMMIT_CONFLICT' });
    throw failure(code || 'MEDIA_NODE_RESULT_COMMIT_FAILED');
  }
  const { ledgerId: audioSettingsLedgerId, revision: audioSettingsRevision } = written;
  return { canonicalRevision, audioSettingsLedgerId, audioSettingsRevision };
}

function requireResult(
  node: CanvasNode | undefined,
  { assetId, revision }: Made,
  stored: number,
): asserts node is CanvasNode {
  // Later revisions are fine, as others may have written elsewhere: a sound of revision 7 passes
  // at 9, but not at 6. An asset id on the node itself may be absent, but must not contradict the
  // one in its data.
  const isResult =
    node?.type === 'audio' &&
    dataOf(node).assetId === assetId &&
    (!node.assetId || node.assetId === assetId) &&
    isWholeNumber(stored) &&
    stored >= revision;
  if (!isResult) throw failure('MEDIA_AUDIO_CANONICAL_RECEIPT_MISMATCH');
}

const shownBy = (node: CanvasNode | undefined): string | undefined =>
  node && (dataOf(node).assetId ?? node.assetId);

/** Fails where another sound has lost its place to this one. */
function mayDescribe(
  document: CanvasDocument,
  { node: configured, operation, sourceNodeId }: AudioGenerationContext,
  node: CanvasNode,
  { nodeId, assetId, revision }: Made,
  stored: number,
): boolean {
  const before = document.nodes.find(({ id }) => id === nodeId);
  const shown = shownBy(before);
  const declared = dataOf(configured).deriveAudioVoice === true ? 'derive' : undefined;
  // True only if the sound was meant to go onto the very card that it was asked for at, and did.
  const replaces =
    audioOutputBinding(operation, declared) === 'replace-source' &&
    sourceNodeId !== undefined &&
    configured.id === sourceNodeId &&
    nodeId === sourceNodeId;
  if (!replaces) {
    // A sound that wasn't to replace anything must not sit on its source, nor on a card that
    // showed another asset before. A card that was new, empty or already showed this asset passes.
    if (nodeId === sourceNodeId || (shown && shown !== assetId)) {
      throw failure('MEDIA_AUDIO_ORIGINAL_ASSET_REPLACEMENT_REJECTED');
    }
    // A separate card is described at any later revision, without comparing recipes.
    return true;
  }
  // An empty card whose asset id is merely its own id shows no sound yet, so it may be filled.
  const isPlaceholder = before?.isEmpty === true && shown === before.id;
  // Replacing is stricter: the card must have been there without a sound, and the canvas must be
  // exactly at the sound's revision, so a single write in between leaves the card alone.
  if (!before || (shown && !isPlaceholder) || stored !== revision) return false;
  const [now, then, wanted] = [node, before, configured].map((each) =>
    audioGenerationRecipeData(audioGenerationRecipe(each)),
  );
  // Each field must be as it was before or as it was configured. If both say "Good night." and the
  // card now says "Good day.", somebody has rewritten it. Going over the fields of all three also
  // catches one that was added or removed.
  return Object.keys({ ...now, ...then, ...wanted }).every((field) =>
    [then?.[field], wanted?.[field]].some((value) => equalJson(now?.[field], value)),
  );
}

function describedData(
  node: CanvasNode,
  { node: configured, sourceNodeId, route }: AudioGenerationContext,
): JsonObject {
  const data = dataOf(configured);
  const text = ownPromptText(data).trim();
  // The order matters: the card's present data come first, so its title and asset survive, and
  // absent settings are dropped lest they wipe out present ones. Blank words leave the card's text
  // as it is, and a card never names itself as its source here.
  return {
    ...node.data,
    ...withoutAbsent(pick(configured.data as JsonObject, SETTINGS)),
    ...(text && { text, prompt: text }),
    mediaRoute: route,
    operation: 'generate',
    ...(sourceNodeId && sourceNodeId !== node.id && { sourceNodeId }),
  };
}
