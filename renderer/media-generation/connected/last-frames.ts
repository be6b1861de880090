// The last frame that a film hands on becomes a picture of its own before the next one is made: models take pictures there, and
// people see on the canvas where the next film begins.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { nodeMediaReference } from '../../media/connected-media-inputs.ts';

type FrameBackend = Pick<LocalBackend, 'offers' | 'mediaDeriveLastFrame' | 'projectOpen'>;

const FRAME_INPUTS: readonly unknown[] = [
  'in_first_frame',
  'in_prev_tail_frame',
  'in_last_frame',
  'in_ref_image',
];

/** The canvas with these pictures between the films and the node; the given one when there is nothing to do. */
export async function withLastFrames(
  document: CanvasDocument,
  targetNodeId: string,
  projectId: string,
  backend: FrameBackend,
): Promise<CanvasDocument> {
  const films = document.edges
    .filter((edge) => edge.targetNodeId === targetNodeId && edge.sourcePortId === 'out_last_frame')
    .filter(({ targetPortId }) => FRAME_INPUTS.includes(targetPortId))
    .map(({ sourceNodeId }) => document.nodes.find(({ id }) => id === sourceNodeId))
    .map((node) => node && nodeMediaReference(node))
    .filter((film) => film?.kind === 'video');
  if (films.length === 0 || !backend.offers('mediaDeriveLastFrame', 'projectOpen')) return document;
  for (const { nodeId: sourceNodeId, assetId } of films as { nodeId: string; assetId: string }[]) {
    await backend.mediaDeriveLastFrame({ projectId, assetId, sourceNodeId, targetNodeId });
  }
  return (await backend.projectOpen({ projectId })).document;
}
