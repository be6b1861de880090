// All lines of a dialogue as one sound. The project takes it only with a receipt that tells where each line lies in it.
import { audioGenerationRecipe } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  type AudioDialogueLine,
  isHeardLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { sha256BytesHex } from '../../../config/contracts/values/sha256.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import { refusalError } from '../../media-generation/roads/generated-receipt.ts';
import type { DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import { DIALOGUE_TITLE } from '../draft/whole-sound.ts';
import { type DialogueMix, mixDialogue } from '../mix/mix-dialogue.ts';
import { layoutDialogueTimeline } from '../timeline/timeline-layout.ts';
import { writeForDialogue } from './open-target.ts';
import { type ProjectAssets, storeSound } from './stored-takes.ts';

interface HeardLine {
  readonly line: AudioDialogueLine;
  readonly take: DialogueTake;
}

export interface WholeDialogue {
  readonly draft: AudioDialogueDraft;
  readonly items: readonly HeardLine[];
  readonly mix: DialogueMix;
  readonly sha256: string;
}

/** Nothing while lines are still to be spoken, and for a line alone: its clip is the whole. */
export async function mixWholeDialogue(
  draft: AudioDialogueDraft,
  takes: ReadonlyMap<string, DialogueTake>,
): Promise<WholeDialogue | undefined> {
  const placements = layoutDialogueTimeline(draft, ({ id }) => takes.get(id)?.durationMs);
  const heard = placements.filter(({ line }) => isHeardLine(line));
  const items = heard.flatMap(({ line, startMs }): HeardLine[] => {
    const take = takes.get(line.id);
    return take ? [{ line: { ...line, startMs }, take }] : [];
  });
  if (items.length < 2 || items.length < heard.length) return undefined;
  const mix = await mixDialogue(items);
  return { draft, items, mix, sha256: await sha256BytesHex(new Uint8Array(await mix.blob.arrayBuffer())) };
}

/** Whether the node has exactly this sound already. */
export function hasWholeDialogue(
  node: CanvasNode,
  { mix, sha256 }: WholeDialogue,
  assets: ProjectAssets,
): boolean {
  const { takes, source } = dataOf(node).audioDialogueMix ?? {};
  const isSame = source !== undefined && equalJson(takes, mix.receipt.takes);
  return isSame && assets[currentProjectMediaAssetId(node)]?.sha256 === sha256;
}

/** Puts it into its node, which has the script already. */
export async function registerWholeDialogue(
  group: DialogueTarget,
  node: CanvasNode,
  whole: WholeDialogue,
): Promise<void> {
  const { draft, mix } = whole;
  const source = await storeSource(group, whole);
  const base64 = await toBase64(mix.blob);
  const expectedAssetId = currentProjectMediaAssetId(node) || undefined;
  const answer = await writeForDialogue(
    { ...group, nodeId: node.id, isGroup: false, expectedAssetId },
    async (backend, opened) => {
      const { projectId, canvasId } = group;
      return backend.projectMaterializeGeneratedBytes({
        projectId,
        canvasId,
        kind: 'audio',
        base64,
        expectedRevision: opened.snapshot.revision,
        operation: 'generate',
        outputBinding: 'replace-source',
        sourceNodeId: node.id,
        providerId: 'local-adapter',
        modelId: draft.modelId,
        generationRecipe: audioGenerationRecipe(opened.node),
        audioDialogueMix: { takes: mix.receipt.takes, source },
        position: opened.node.position,
      });
    },
  );
  if (!answer.ok) throw refusalError(answer);
}

/**
 * The lines one after another, as they were spoken: out of the mix nobody could cut those that lie over each other, or get
 * back what was trimmed. Recordings of the project are read from their own files, so that what is heard of them will do.
 */
async function storeSource(group: DialogueTarget, { items }: WholeDialogue) {
  const apart = items.map(({ line: { id, trim, audioAssetId }, take }) => ({
    line: { id, pauseMs: 0, ...(audioAssetId !== undefined && trim && { trim }) },
    take,
  }));
  const { blob, receipt } = await mixDialogue(apart);
  const { sourceAssetId } = await storeSound(group, 'dialogue-source_', blob, {
    label: DIALOGUE_TITLE,
    metadata: { hidden: true },
  });
  return { assetId: sourceAssetId, takes: receipt.takes };
}
