// What is connected to a node becomes part of its run: 3D models are photographed, films hand on their last frame, and what the
// model has no place for is refused by name.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  type ConnectedMediaInputs,
  type ConnectedMediaReference,
  collectConnectedMediaInputs,
} from '../../media/connected-media-inputs.ts';
import { resolveRegisteredActionProduct } from '../../media-actions/edits/action-product.ts';
import { bindConnectedMediaInputs } from '../../media-actions/inputs/bind-connected-inputs.ts';
import { withConnectedSpeech } from '../../media-actions/inputs/transcripts.ts';
import { resolveRepairedNodeTarget } from '../../media-actions/products/route-repair.ts';
import { recordGenerationFailure } from '../failures/generation-failures.ts';
import type { GenerationRouteState, MediaGenerationRequest } from '../generation-request.ts';
import { generationInputs } from '../roads/input-slots.ts';
import { isNativeEdit } from '../roads/native-action.ts';
import { prepareConnectedModelViews } from './connected-model-views.ts';
import { withLastFrames } from './last-frames.ts';
import { composeImageReferencePrompt } from './reference-prompt.ts';

type Compiled = Pick<MediaGenerationRequest, 'projectId' | 'node' | 'kind' | 'operation' | 'route'>;

export interface ConnectedMediaExecution {
  node: CanvasNode;
  route?: MediaRoute;
  /** What the run starts from, when it starts from one medium. */
  sourceNodeId?: string;
  sourceAssetId?: string;
}

/** With `inspectOnly` nothing is made, and no failure recorded. A clip that goes on from another begins with its last frame. */
export async function compileConnectedMediaExecution(
  given: CanvasDocument,
  node: CanvasNode,
  kind: Compiled['kind'],
  operation: Compiled['operation'],
  route: MediaRoute | undefined,
  projectId: string,
  inspectOnly = false,
  tail?: ConnectedMediaReference,
): Promise<ConnectedMediaExecution> {
  const request: Compiled = { projectId, node, kind, operation, route };
  const backend = getLocalBackend({ projectId, canvasId: given.canonicalCanvasId });
  // A tool of this machine takes its own settings, and nothing that is connected.
  if (isNativeEdit(request)) return { node, ...(route && { route }) };
  const state: Pick<GenerationRouteState, 'phase'> = { phase: 'preparation' };
  try {
    const { document, views } =
      kind === 'image' && !inspectOnly
        ? await prepareConnectedModelViews(given, node, projectId)
        : { document: given, views: undefined };
    if (document !== given) state.phase = 'settlement';
    const aimed = await withActionProduct(request);
    if (!aimed.route) return { node: aimed.node };
    const connected =
      inspectOnly || tail ? document : await withLastFrames(document, node.id, projectId, backend);
    if (connected !== document) state.phase = 'settlement';
    const restaged = kind === 'image' ? await composeImageReferencePrompt(aimed.node) : undefined;
    const collected = withReferences(
      withTail(collectConnectedMediaInputs(connected, node.id, views), tail),
      restaged?.references ?? [],
    );
    const prepared = restaged?.node ?? aimed.node;
    const isSpoken = kind === 'audio' && operation === 'generate';
    const { node: speaking, inputs } = isSpoken
      ? withConnectedSpeech(prepared, collected)
      : { node: prepared, inputs: collected };
    const { slots, references } =
      inputs.references.length > 0
        ? await generationInputs(backend, aimed, inputs.references)
        : { slots: [], references: [] };
    const [ofAdapter, ofWorkflow] = aimed.route.providerId === 'local-adapter' ? [slots, []] : [[], slots];
    const { route: final } = aimed;
    const bound = bindConnectedMediaInputs(
      speaking,
      kind,
      operation,
      final,
      { ...inputs, references },
      ofAdapter,
      ofWorkflow,
    );
    return { ...bound, route: final };
  } catch (error) {
    if (projectId && !inspectOnly) recordGenerationFailure(request, error, state.phase);
    throw error;
  }

  /** An edit may have a model of its own, and an older route may name one that has become part of a product. */
  async function withActionProduct(asked: Compiled): Promise<Compiled> {
    const data = dataOf(asked.node);
    const { mediaActionId: action } = data;
    const product =
      operation === 'edit' && action
        ? await resolveRegisteredActionProduct(backend, kind, action, asked.route, data)
        : undefined;
    if (product?.route && product.selection) {
      const { route: mediaRoute, selection: mediaProductSelection } = product;
      return {
        ...asked,
        route: mediaRoute,
        node: withData(node, { mediaRoute, mediaProductSelection }),
      };
    }
    return asked.route && !asked.route.productId ? resolveRepairedNodeTarget(backend, asked) : asked;
  }
}

/** In place of whatever else is connected as the first frame. */
function withTail(inputs: ConnectedMediaInputs, tail: ConnectedMediaReference | undefined) {
  if (!tail) return inputs;
  const others = inputs.references.filter(({ role }) => role !== 'first-frame');
  return { ...inputs, references: [tail, ...others] };
}

/** The references that the words name come first: they are named by their number. */
function withReferences(
  inputs: ConnectedMediaInputs,
  references: readonly ConnectedMediaReference[],
): ConnectedMediaInputs {
  const named = new Set(references.map(({ assetId }) => assetId));
  const others = inputs.references.filter(({ assetId }) => !named.has(assetId));
  return { ...inputs, references: [...references, ...others] };
}
