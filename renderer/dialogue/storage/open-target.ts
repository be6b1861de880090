// The node that is dubbed, as the project has it now. Whoever writes for a dialogue looks first whether it still is the one that
// the workspace was opened on.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { withRevisionRetries } from '../../media-generation/executor/revision-retries.ts';
import { findActiveMediaOperation } from '../../media-generation/operations/media-operations.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import type { DialogueTarget } from '../draft/dialogue-take.ts';

export interface OpenedDialogue {
  readonly snapshot: ProjectSnapshot;
  readonly node: CanvasNode;
}

const UNSETTLED: readonly unknown[] = ['submitted', 'outcome-unknown', 'recoverable-output'];

export async function openDialogueTarget(target: DialogueTarget): Promise<OpenedDialogue> {
  const { projectId, canvasId, nodeId } = target;
  const open = getLocalBackend(target)?.projectOpen;
  if (!open) throw new Error('请先打开可编辑的项目。');
  const snapshot = await open({ projectId, canvasId });
  const { nodes, canonicalCanvasId } = snapshot.document;
  const node = nodes.find(({ id }) => id === nodeId);
  const isOnCanvas =
    snapshot.projectId === projectId && (!canonicalCanvasId || canonicalCanvasId === canvasId);
  if (!node || !isOnCanvas || !isTarget(node, target)) {
    throw new Error('音频节点或当前画布已变化，请重新打开多人配音。');
  }
  const isAwaited =
    node.data.status === 'generating' ||
    findActiveMediaOperation(nodeId, { projectId, canvasId }) !== undefined ||
    UNSETTLED.includes(objectOf(node.data.generationFailure).status);
  if (isAwaited) throw new Error('原节点还有生成结果待确认，请先处理原任务。');
  return { snapshot, node };
}

const isTarget = (node: CanvasNode, { isGroup, expectedAssetId }: DialogueTarget): boolean =>
  isGroup
    ? node.type === 'group'
    : node.type === 'audio' && currentProjectMediaAssetId(node) === (expectedAssetId ?? '');

/** Writes on the newest state, again and again while others edit the project. What the page itself has not saved goes first. */
export async function writeForDialogue<Answer>(
  target: DialogueTarget,
  write: (backend: LocalBackend, opened: OpenedDialogue) => Promise<Answer>,
): Promise<Answer> {
  await flushPersistenceScope({ projectId: target.projectId, resource: 'canvas' });
  return withRevisionRetries(async () => {
    const opened = await openDialogueTarget(target);
    return write(getLocalBackend(target)!, opened);
  });
}
