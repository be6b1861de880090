// Puts a finished dialogue on the canvas, in one step that can be undone.
import { childrenOf, nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  type AudioDialogueLine,
  validAudioDialogueDraft,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import { awaitsSound, wholeSoundOf } from '../draft/whole-sound.ts';
import { dialogueGroupBasis } from '../timeline/dialogue-group.ts';
import type { ClipSound } from './clip-node.ts';
import { withDialogueGroup } from './grouped-dialogue.ts';
import { isSpokenAlike } from './line-takes.ts';
import { editForDialogue } from './open-target.ts';
import { allConfirmed, isSameDraft, requireOwnDraft, type Unconfirmed } from './save-draft.ts';
import { type ProjectAssets, persistDialogueTake, readProjectAssets } from './stored-takes.ts';
import { hasWholeDialogue, mixWholeDialogue, registerWholeDialogue } from './whole-dialogue.ts';

export interface DialogueGroupWrite {
  readonly draft: AudioDialogueDraft;
  /** The stored script as this workspace knows it. */
  readonly base: AudioDialogueDraft | undefined;
  /** Of a dubbing group as this workspace knows it. */
  readonly groupBasis: string | undefined;
  readonly takes: ReadonlyMap<string, DialogueTake>;
  /** Lines whose take can't be read at present. */
  readonly unavailable: readonly string[];
  /** Then its whole sound follows the script, too. */
  readonly isFinished: boolean;
  readonly unconfirmed?: Unconfirmed;
  readonly signal?: AbortSignal;
  readonly operationId: string;
}

export interface WrittenDialogueGroup {
  readonly document: CanvasDocument;
  readonly groupId: string;
  readonly basis: string;
  /** Why its lines can't be one sound. */
  readonly problem?: unknown;
  /** Puts the whole sound into the group, which awaits it. */
  readonly addWhole?: () => Promise<void>;
}

export async function writeDialogueGroup(
  target: DialogueTarget,
  request: DialogueGroupWrite,
): Promise<WrittenDialogueGroup> {
  const { draft, base, groupBasis, isFinished, signal, operationId } = request;
  const { unconfirmed = allConfirmed() } = request;
  if (!validAudioDialogueDraft(draft)) throw failure('dialogue_storage_unavailable');
  const { nodeId } = target;
  const { sounds, takes, assets } = await finishedSounds(target, request);
  // Lines that can't be one sound come to the canvas all the same.
  const [mixed] = await Promise.allSettled([isFinished ? mixWholeDialogue(draft, takes) : undefined]);
  const whole = mixed.status === 'fulfilled' ? mixed.value : undefined;
  const hasWhole = whole && ((node: CanvasNode) => hasWholeDialogue(node, whole, assets));
  const document = await editForDialogue(
    target,
    (stored, node) => {
      if (stored.canvasLocked) throw failure('dialogue_canvas_locked');
      if (target.isGroup) {
        const basis = dialogueGroupBasis(node, stored.nodes);
        if (basis !== groupBasis && !unconfirmed.bases.includes(basis)) {
          throw failure('dialogue_group_changed');
        }
      } else if (!isSameDraft(dataOf(node).audioDialogueDraft, draft)) {
        requireOwnDraft(stored, dataOf(node).audioDialogueDraft, base, unconfirmed);
      }
      const grouped = withDialogueGroup(stored, nodeId, { draft, sounds, hasWhole });
      unconfirmed.bases.push(dialogueGroupBasis(nodesById(grouped).get(nodeId)!, grouped.nodes));
      return grouped;
    },
    {
      action: 'canvas.dialogue.group',
      summary: '保存多人配音分组',
      // By these the write is known as that of one operation on one node.
      payload: { sourceNodeId: nodeId, groupId: nodeId, actionId: operationId },
    },
    signal,
  );
  const group = nodesById(document).get(nodeId)!;
  const awaiting = whole && wholeSoundOf(childrenOf(document, nodeId), [draft]);
  return {
    document,
    groupId: nodeId,
    basis: dialogueGroupBasis(group, document.nodes),
    ...(mixed.status === 'rejected' && { problem: mixed.reason }),
    ...(awaiting &&
      awaitsSound(awaiting) && {
        addWhole: () => registerWholeDialogue(groupOf(target), awaiting, whole),
      }),
  };
}

/** What its node becomes by being written. */
export const groupOf = (target: DialogueTarget): DialogueTarget => ({
  ...target,
  isGroup: true,
  expectedAssetId: undefined,
});

/** A take that could not be stored when it was spoken, or was deleted since, is stored now. */
async function finishedSounds(
  target: DialogueTarget,
  { draft, base, takes, unavailable, signal }: DialogueGroupWrite,
) {
  const before = await readProjectAssets(target);
  const stored = new Map(takes);
  for (const line of draft.lines) {
    const take = takes.get(line.id);
    if (!take || before[take.sourceAssetId ?? '']) continue;
    signal?.throwIfAborted();
    stored.set(line.id, await persistDialogueTake(target, line, take));
  }
  signal?.throwIfAborted();
  const assets = await readProjectAssets(target);
  const sounds = draft.lines.flatMap((line): [string, ClipSound | 'kept'][] => {
    const sound = soundOf(line, stored.get(line.id), assets);
    if (sound) return [[line.id, sound]];
    const isSame = unavailable.includes(line.id) || (base && isSpokenAlike(base, draft, line));
    return isSame ? [[line.id, 'kept']] : [];
  });
  return { sounds: new Map(sounds), takes: stored, assets };
}

function soundOf(
  { audioAssetId }: AudioDialogueLine,
  take: DialogueTake | undefined,
  assets: ProjectAssets,
): ClipSound | undefined {
  const assetId = take?.sourceAssetId ?? audioAssetId;
  const asset = assetId === undefined ? undefined : assets[assetId];
  if (!assetId || !asset) return undefined;
  const { duration } = asset;
  const durationMs = take?.durationMs ?? (isFiniteNumber(duration) ? duration * 1000 : 0);
  return { key: take?.key ?? '', durationMs, asset: { ...asset, assetId } };
}
