import { withNode } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { clone, equalJson } from '../../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  validAudioDialogueDraft,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { DialogueTarget } from '../draft/dialogue-take.ts';
import { editForDialogue } from './open-target.ts';

/** What was never stored can hold members without a value. */
export const isSameDraft = (stored: unknown, draft: AudioDialogueDraft | undefined): boolean =>
  equalJson(stored, draft && clone(draft));

/** What this workspace sent without hearing whether it was written, as when the server ended at that moment. */
export interface Unconfirmed {
  readonly drafts: AudioDialogueDraft[];
  /** Of the dubbing group. */
  readonly bases: string[];
}
export const allConfirmed = (): Unconfirmed => ({ drafts: [], bases: [] });

/** Another window may have written another script meanwhile: it stays. What no window can open keeps nobody from writing. */
export function requireOwnDraft(
  { canvasLocked }: CanvasDocument,
  stored: unknown,
  base: AudioDialogueDraft | undefined,
  { drafts }: Unconfirmed,
): void {
  const isOpenable = stored === undefined || validAudioDialogueDraft(stored);
  if (canvasLocked || (isOpenable && ![base, ...drafts].some((own) => isSameDraft(stored, own)))) {
    throw failure('dialogue_draft_changed');
  }
}

/** Keeps the script in its audio node. `base` is what this workspace knows of the stored one: another stays as it is. */
export async function saveDialogueDraft(
  target: DialogueTarget,
  base: AudioDialogueDraft | undefined,
  draft: AudioDialogueDraft,
  signal?: AbortSignal,
  unconfirmed = allConfirmed(),
): Promise<void> {
  if (!getLocalBackend(target).offers('projectCanonicalPatch') || !validAudioDialogueDraft(draft))
    throw failure('dialogue_draft_storage_unavailable');
  const { nodeId } = target;
  await editForDialogue(
    target,
    (document, node) => {
      const stored = dataOf(node).audioDialogueDraft;
      if (isSameDraft(stored, draft)) return document;
      requireOwnDraft(document, stored, base, unconfirmed);
      unconfirmed.drafts.push(draft);
      return withNode(document, node, { ...node, data: { ...node.data, audioDialogueDraft: draft } });
    },
    { action: 'canvas.dialogue.draft', summary: '保存多人配音草稿', payload: { nodeId } },
    signal,
  );
}
