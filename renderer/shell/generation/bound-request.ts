// What is connected to a node becomes part of its request; what the model has no place for is refused by name.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  type ConnectedMediaInputs,
  collectConnectedMediaInputs,
} from '../../media/connected-media-inputs.ts';
import { bindConnectedMediaInputs } from '../../media-actions/inputs/bind-connected-inputs.ts';
import type { MediaGenerationRequest } from '../../media-generation/generation-request.ts';
import { generationInputSlots } from '../../media-generation/routes/input-slots.ts';
import { isNativeEdit } from '../../media-generation/routes/native-action.ts';
import { withLastFrames } from './last-frames.ts';

export async function bindRequestInputs(
  document: CanvasDocument,
  request: MediaGenerationRequest,
): Promise<MediaGenerationRequest> {
  const { projectId, canvasId, node, kind, operation, route } = request;
  const backend = getLocalBackend({ projectId, canvasId });
  if (!route || !backend || isNativeEdit(request)) return request;
  // A clip that goes on from another has its last frame already.
  const connected = request.clip?.tail
    ? document
    : await withLastFrames(document, node.id, projectId, backend);
  const inputs = withTail(collectConnectedMediaInputs(connected, node.id), request);
  const { references } = inputs;
  const slots = references.length > 0 ? await generationInputSlots(backend, request, references) : [];
  const [ofAdapter, ofWorkflow] = route.providerId === 'local-adapter' ? [slots, []] : [[], slots];
  const bound = bindConnectedMediaInputs(node, kind, operation, route, inputs, ofAdapter, ofWorkflow);
  return { ...request, node: bound.node, ...(bound.sourceNodeId && { sourceNodeId: bound.sourceNodeId }) };
}

/** A clip that goes on from another begins with its last frame, whatever else is connected. */
function withTail(inputs: ConnectedMediaInputs, { clip }: MediaGenerationRequest): ConnectedMediaInputs {
  if (!clip?.tail) return inputs;
  const others = inputs.references.filter(({ role }) => role !== 'first-frame');
  return { ...inputs, references: [clip.tail, ...others] };
}
