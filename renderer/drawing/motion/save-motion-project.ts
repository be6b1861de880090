// Keeps a motion project with its drawing: the package is an asset without a card, and the drawing names it.
import { nodesById, withNode } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawing/drawing-scene.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { MotionRenderAnswer } from '../../../config/contracts/motion/render-call.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { sendFiles } from '../../model/importing/imported-files.ts';
import { editStoredCanvas } from '../../model/saving/edit-stored-canvas.ts';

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
  /** Of the agent that writes it: however many it writes, they push out nothing that its user can undo. */
  actionId?: string;
}

export async function saveMotionProject(
  { projectId, canvasId, nodeId }: MotionPlace,
  file: File,
  { canSave, expectedBinding, actionId }: MotionSaving,
): Promise<MotionBinding> {
  const backend = getLocalBackend({ projectId, canvasId });
  if (!backend.offers('projectOpen', 'projectCanonicalPatch')) throw failure('motion_save_unavailable');

  const place = { projectId, canvasId };
  /** The drawing, while it is the one that was meant. */
  const meantIn = (document: CanvasDocument): CanvasNode | undefined => {
    const node = nodesById(document).get(nodeId);
    const isFree = canSave() && !(expectedBinding && document.canvasLocked);
    const isMeant =
      node &&
      isDrawingAnimationNode(node) &&
      (!expectedBinding || dataOf(node).motionProject?.assetId === expectedBinding.assetId);
    return isFree && isMeant ? node : undefined;
  };

  const snapshot = await backend.projectOpen(place);
  const node = meantIn(snapshot.document);
  if (!node) throw failure('motion_save_changed');
  const id = `motion_project_${randomUUID().replaceAll('-', '')}`;
  const basis = { ...place, expectedRevision: snapshot.revision, onAnyRevision: true as const };
  const imported = await sendFiles(backend, basis, [
    {
      file,
      kind: 'file',
      label: file.name,
      assetId: `asset:${id}`,
      nodeId: id,
      position: { ...node.position },
      attachOnly: true,
      // Its name is the agent's.
      ...(actionId !== undefined && { metadata: { provenance: { agentActionId: actionId } } }),
    },
  ]);
  if (!imported.ok) throw failure('motion_save_failed');
  const binding = { assetId: imported.placements[0]?.assetId ?? `asset:${id}`, name: file.name };

  await editStoredCanvas(
    place,
    (document) => {
      const meant = meantIn(document);
      if (!meant) throw failure('motion_bind_failed');
      return withNode(document, meant, { ...meant, data: { ...meant.data, motionProject: binding } });
    },
    {
      action: 'canvas.drawing.save-motion-project',
      summary: '保存可编辑动效脚本工程',
      payload: { nodeId, ...(actionId && { actionId }) },
    },
  ).catch((cause) => {
    throw failure('motion_bind_failed', {}, { cause });
  });
  return binding;
}

/** Makes the film of the project that a drawing names. */
export async function renderStoredMotion(
  { projectId, canvasId = projectId }: { projectId: string; canvasId?: string },
  node: CanvasNode,
): Promise<MotionRenderAnswer> {
  const assetId = isDrawingAnimationNode(node) ? dataOf(node).motionProject?.assetId : undefined;
  if (!assetId) throw failure('motion_nothing_to_render');
  const { offers, renderMotionScript } = getLocalBackend({ projectId, canvasId });
  if (!offers('renderMotionScript')) throw failure('motion_render_unavailable');
  const content = await readProjectAssetBlob({ projectId, assetKey: assetId });
  const archive = new Uint8Array(await content.arrayBuffer());
  return renderMotionScript({ archive, projectId, canvasId, sourceNodeId: node.id });
}
