// The node that is dubbed, as the project has it now. Whoever writes for a dialogue looks first whether it still is the one that
// the workspace was opened on.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { findActiveMediaOperation } from '../../media-generation/operations/media-operations.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import type { DialogueTarget } from '../draft/dialogue-take.ts';

export interface OpenedDialogue {
  readonly snapshot: ProjectSnapshot;
  readonly node: CanvasNode;
}

const ATTEMPTS = 20;
const UNSETTLED: readonly unknown[] = ['submitted', 'outcome-unknown', 'recoverable-output'];

export async function openDialogueTarget(target: DialogueTarget): Promise<OpenedDialogue> {
  const { projectId, canvasId } = target;
  const open = getLocalBackend(target)?.projectOpen;
  if (!open) throw failure('dialogue_project_required');
  return requireTarget(target, await open({ projectId, canvasId }));
}

function requireTarget(target: DialogueTarget, snapshot: ProjectSnapshot): OpenedDialogue {
  const { projectId, canvasId, nodeId } = target;
  const { nodes, canonicalCanvasId } = snapshot.document;
  const node = nodes.find(({ id }) => id === nodeId);
  const isOnCanvas =
    snapshot.projectId === projectId && (!canonicalCanvasId || canonicalCanvasId === canvasId);
  if (!node || !isOnCanvas || !isTarget(node, target)) {
    throw failure('dialogue_node_changed');
  }
  const { status, generationFailure } = dataOf(node);
  const isAwaited =
    status === 'generating' ||
    findActiveMediaOperation(nodeId, { projectId, canvasId }) !== undefined ||
    UNSETTLED.includes(generationFailure?.status);
  if (isAwaited) throw failure('dialogue_node_awaits_result');
  return { snapshot, node };
}

const isTarget = (node: CanvasNode, { isGroup, expectedAssetId }: DialogueTarget): boolean =>
  isGroup
    ? node.type === 'group'
    : node.type === 'audio' && currentProjectMediaAssetId(node) === (expectedAssetId ?? '');

/**
 * Writes on the newest state, again and again while others edit the canvas. A refusal brings that state along, so that the next
 * try comes at once: asking for it first would take as long as somebody needs for another edit.
 */
export async function writeForDialogue<Answer extends object>(
  target: DialogueTarget,
  write: (backend: LocalBackend, opened: OpenedDialogue) => Promise<Answer>,
): Promise<Answer> {
  await flushPersistenceScope({ projectId: target.projectId, resource: 'canvas' });
  let opened = await openDialogueTarget(target);
  for (let attempt = 1; ; attempt += 1) {
    const answer = await write(getLocalBackend(target)!, opened);
    const { ok, error, current } = answer as Partial<RevisionConflict>;
    if (ok !== false || error !== 'revision_conflict' || attempt === ATTEMPTS) return answer;
    const isWhole = isObject(current) && isObject(current.document);
    opened = isWhole ? requireTarget(target, current as ProjectSnapshot) : await openDialogueTarget(target);
  }
}
