// The node that is dubbed, as the project has it now. Whoever writes for a dialogue looks first whether it still is the one that
// the workspace was opened on.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, renamed, thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { findActiveMediaOperation } from '../../media-generation/operations/media-operations.ts';
import type { CanvasEditIntent } from '../../model/canvas-editing.ts';
import { editStoredCanvas } from '../../model/saving/edit-stored-canvas.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import type { DialogueTarget } from '../draft/dialogue-take.ts';

/**
 * Node and snapshot come from one read, so the node is the one in that snapshot's document.
 */
export interface OpenedDialogue {
  readonly snapshot: ProjectSnapshot;
  readonly node: CanvasNode;
}

/**
 * Typed as unknown so that `includes` accepts whatever status is there. A node without a failure
 * gives undefined, which matches no entry.
 */
const UNSETTLED: readonly unknown[] = ['submitted', 'outcome-unknown', 'recoverable-output'];

export async function openDialogueTarget(target: DialogueTarget): Promise<OpenedDialogue> {
  const { projectId, canvasId } = target;
  const backend = getLocalBackend(target);
  if (!backend.offers('projectOpen')) throw failure('dialogue_project_required');
  const snapshot = await backend.projectOpen({ projectId, canvasId });
  return { snapshot, node: nodeIn(snapshot.document, target) };
}

/**
 * Both the read path and the edit path pass through here, so a write meets the same conditions as
 * an opening. A node that is gone, on another canvas or no longer the target fails as changed; one
 * that still waits for a result fails with a code of its own.
 */
function nodeIn(document: CanvasDocument, target: DialogueTarget): CanvasNode {
  const { projectId, canvasId, nodeId } = target;
  const { canonicalCanvasId } = document;
  const node = nodesById(document).get(nodeId);
  // A document that names no canonical canvas passes; only a different name is refused.
  const isOnCanvas = !canonicalCanvasId || canonicalCanvasId === canvasId;
  if (!node || !isOnCanvas || !isTarget(node, target)) {
    throw failure('dialogue_node_changed');
  }
  const { status, generationFailure } = dataOf(node);
  // One sign is enough: an operation may be active though the stored status doesn't say so, and a
  // failed node may still have an unsettled outcome.
  const isAwaited =
    status === 'generating' ||
    findActiveMediaOperation(nodeId, { projectId, canvasId }) !== undefined ||
    UNSETTLED.includes(generationFailure?.status);
  if (isAwaited) throw failure('dialogue_node_awaits_result');
  return node;
}

/**
 * For a group the type alone decides. An audio node must also still hold the expected asset, so
 * one whose sound was replaced after the workspace opened counts as changed.
 */
const isTarget = (node: CanvasNode, { isGroup, expectedAssetId }: DialogueTarget): boolean =>
  isGroup
    ? node.type === 'group'
    : node.type === 'audio' && currentProjectMediaAssetId(node) === (expectedAssetId ?? '');

/** What the project takes for a dialogue besides its canvas, on the newest state of the node. */
export async function writeForDialogue<Answer extends object>(
  target: DialogueTarget,
  write: (backend: LocalBackend, opened: OpenedDialogue) => Promise<Answer>,
): Promise<Answer> {
  // Must come before the read: canvas changes still waiting to be saved would otherwise be missing
  // from the snapshot that `write` works on.
  await flushCanvas(target);
  // The opening is handed over as a function, so each new read repeats the checks on the node.
  return onNewest(
    () => openDialogueTarget(target),
    (opened) => write(getLocalBackend(target), opened),
  );
}

/** Changes the canvas around the node, as both are stored now. */
export async function editForDialogue(
  target: DialogueTarget,
  change: (document: CanvasDocument, node: CanvasNode) => CanvasDocument,
  intent: CanvasEditIntent,
  signal?: AbortSignal,
): Promise<CanvasDocument> {
  await flushCanvas(target);
  const { projectId, canvasId } = target;
  // The node is looked up in the very document that is about to change, not in an earlier
  // snapshot. If it no longer fits, the lookup throws before `change` runs.
  const edited = await editStoredCanvas(
    { projectId, canvasId },
    (document) => change(document, nodeIn(document, target)),
    intent,
    signal,
  ).catch((error) => {
    // A revision conflict reaches the caller under a code of the dialogue.
    throw thrown(renamed(error, { revision_conflict: 'dialogue_canvas_changing' }));
  });
  return edited.document;
}

/**
 * The scope names the project without a canvas.
 */
const flushCanvas = ({ projectId }: DialogueTarget) =>
  flushPersistenceScope({ projectId, resource: 'canvas' });
