// Keeps a motion project with its drawing: the package is an asset without a card, and the drawing names it.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawing/drawing-scene.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { MotionRenderAnswer } from '../../../config/contracts/motion/render-call.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { sendFiles } from '../../model/importing/imported-files.ts';

export interface MotionPlace {
  projectId: string;
  canvasId: string;
  nodeId: string;
}

export interface MotionBinding {
  assetId: string;
  name: string;
}

export interface MotionSaving {
  /** Whether it is still wanted. */
  canSave(): boolean;
  /** What the drawing must still name; without one, whatever it names is replaced. */
  expectedBinding?: { assetId?: string };
}

/** Somebody may draw without a pause meanwhile. */
const ATTEMPTS = 20;

export async function saveMotionProject(
  { projectId, canvasId, nodeId }: MotionPlace,
  file: File,
  { canSave, expectedBinding }: MotionSaving,
): Promise<MotionBinding> {
  const backend = getLocalBackend({ projectId, canvasId });
  const { projectOpen, projectCanonicalPatch } = backend ?? {};
  if (!backend || !projectOpen || !projectCanonicalPatch) throw failure('motion_save_unavailable');

  const isMeant = (node: CanvasNode) =>
    node.id === nodeId &&
    isDrawingAnimationNode(node) &&
    (!expectedBinding || dataOf(node).motionProject?.assetId === expectedBinding.assetId);
  const placeIn = ({ projectId: opened, document }: ProjectSnapshot): number => {
    const isOpen = canSave() && opened === projectId && !(expectedBinding && document.canvasLocked);
    return isOpen ? document.nodes.findIndex(isMeant) : -1;
  };

  const snapshot = await projectOpen({ projectId, canvasId });
  const node = snapshot.document.nodes[placeIn(snapshot)];
  if (!node) throw failure('motion_save_changed');
  const id = `motion_project_${randomUUID().replaceAll('-', '')}`;
  const basis = { projectId, canvasId, expectedRevision: snapshot.revision, onAnyRevision: true as const };
  const imported = await sendFiles(backend, basis, [
    {
      file,
      kind: 'file',
      label: file.name,
      assetId: `asset:${id}`,
      nodeId: id,
      position: { ...node.position },
      attachOnly: true,
    },
  ]);
  if (!imported.ok) throw failure('motion_save_failed');
  const binding = { assetId: imported.placements[0]?.assetId ?? `asset:${id}`, name: file.name };

  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const newest = await projectOpen({ projectId, canvasId });
    const index = placeIn(newest);
    const meant = newest.document.nodes[index];
    if (!meant) break;
    const answer = await projectCanonicalPatch({
      projectId,
      canvasId,
      expectedRevision: newest.revision,
      patch: [
        { op: 'replace', path: `/nodes/${index}/data`, value: { ...meant.data, motionProject: binding } },
      ],
      action: 'canvas.drawing.save-motion-project',
      summary: '保存可编辑动效脚本工程',
      payload: { nodeId },
    });
    if (answer.ok) return binding;
    if (answer.error !== 'revision_conflict') break;
  }
  throw failure('motion_bind_failed');
}

/** Makes the film of the project that a drawing names. */
export async function renderStoredMotion(
  { projectId, canvasId = projectId }: { projectId: string; canvasId?: string },
  node: CanvasNode,
): Promise<MotionRenderAnswer> {
  const assetId = isDrawingAnimationNode(node) ? dataOf(node).motionProject?.assetId : undefined;
  if (!assetId) throw failure('motion_nothing_to_render');
  const { renderMotionScript } = getLocalBackend({ projectId, canvasId }) ?? {};
  if (!renderMotionScript) throw failure('motion_render_unavailable');
  const content = await readProjectAssetBlob({ projectId, assetKey: assetId });
  const archive = new Uint8Array(await content.arrayBuffer());
  return renderMotionScript({ archive, projectId, canvasId, sourceNodeId: node.id });
}
