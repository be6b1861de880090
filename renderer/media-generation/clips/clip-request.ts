// With what one clip is made: the model, LoRAs and stage that are wired into it, and the last frame that it goes on from.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ControlValues } from '../../../config/contracts/models/model-controls.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { controlsOfMode } from '../../../config/contracts/models/parameter-intent.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import {
  clipConfigurationNodes,
  clipProductSelection,
  holdsFile,
} from '../../media-actions/products/clip-product.ts';
import { videoAudioComposition } from '../../media-actions/products/product-selection.ts';
import { readNodeModelProduct } from '../../media-actions/products/read-product.ts';
import { resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import type { Clip } from './clip-order.ts';
import { type ClipTailFrame, tailReference } from './clip-tail.ts';
import { resolveGenerationModelConfiguration } from './generation-model-configuration.ts';

type Backend = LocalBackend;

export const clipRoute = (document: CanvasDocument, clip: Clip): MediaRoute | undefined =>
  resolveNodeMediaRoute(clip, objectOf(document.settings), 'video');

/** The clip as its run sees it. */
export async function clipForRun(
  backend: Backend,
  document: CanvasDocument,
  clip: Clip,
  tail: ClipTailFrame | undefined,
): Promise<Clip> {
  // What an earlier run has left is taken up by its task.
  const fresh = withData(clip, { generationFailure: undefined });
  const route = clipRoute(document, clip);
  const isWired = clipConfigurationNodes(document, clip).some(({ type }) => type === 'model');
  const snapshot = await backend.modelProductConfiguration();
  // A clip whose route names no product, and that has no model node wired into it, keeps its own
  // workflow: it goes back with only its old failure cleared. A clip without a route doesn't count
  // as such and goes on to the product selection below.
  const isOwnWorkflow = route && !route.productId && !isWired;
  if (isOwnWorkflow || snapshot?.status !== 'valid') return fresh;

  // The route is lent to the selection only. The result is built from fresh again and gets a route
  // of its own, in which the chosen product's id stands as modelId too.
  const given = route ? withData(fresh, { mediaRoute: route }) : fresh;
  const frame = tail && tailReference(tail);
  const selection = clipProductSelection(document, given, snapshot.configuration, frame);
  const { productId, modeId } = selection;
  const product = await readNodeModelProduct(backend, productId);
  const composition = videoAudioComposition(product, modeId);
  // Laid under the selection's own parameters, so what the selection holds wins: steps 20 from the
  // canvas and steps 8 from the selection make 8.
  const settings = canvasSettings(document, snapshot.configuration, product, selection);
  return withData(fresh, {
    prompt: selection.parameters.prompt,
    mediaRoute: { source: 'local', providerId: 'comfyui', modelId: productId, productId },
    mediaProductSelection: {
      ...selection,
      parameters: { ...settings, ...selection.parameters },
      ...(composition !== undefined && { clipContext: clipContext(clip, objectOf(composition), tail) }),
    },
  });
}

/** The model nodes of a canvas set what the clip leaves open, where they are about its model. */
function canvasSettings(
  document: CanvasDocument,
  configuration: ModelProductConfiguration,
  { capabilityProfile, primaryArtifactId }: NodeModelProduct,
  { modeId }: ModelProductSelection,
): ControlValues {
  const { sources, unet, width, height, ...set } = resolveGenerationModelConfiguration(document);
  // The canvas settings belong to the unet file that the canvas names. If the product's primary
  // artifact is not held in that file, none of them are passed on.
  if (!holdsFile(configuration, primaryArtifactId, [unet])) return {};
  const { steps, cfg, sampler, scheduler } = set;
  // Whether a setting was given is read from its source, not its value. A bundle node puts its
  // name to all settings, so one that says only steps 20 also passes on 1344×768, CFG 1, euler and
  // simple if no earlier bundle changed them.
  const isSet = (name: keyof typeof sources) => sources[name] !== 'default';
  const given: ControlValues = {
    ...(isSet('resolution') && { width, height }),
    ...(isSet('steps') && { steps }),
    ...(isSet('cfg') && { cfg }),
    ...(isSet('sampler') && { sampler }),
    ...(isSet('scheduler') && { scheduler }),
  };
  // Modes differ in the controls they offer. Under a mode that has steps and cfg but no sampler,
  // the sampler is dropped here instead of reaching the parameters.
  const taken = controlsOfMode(capabilityProfile, modeId).map(({ id }) => id);
  return Object.fromEntries(Object.entries(given).filter(([name]) => taken.includes(name)));
}

function clipContext(clip: Clip, composition: JsonObject, tail: ClipTailFrame | undefined) {
  const { enableAudio } = dataOf(clip);
  // Compared with undefined, so that a clip whose sound is switched off still hands on enableAudio
  // as false; only a clip that says nothing leaves it out.
  const hasSound = composition.audioOutput !== undefined && enableAudio !== undefined;
  return {
    clipId: clip.id,
    saveTailFrame: composition.tail !== undefined,
    ...(hasSound && { enableAudio }),
    ...(tail && { continuationSourceNodeId: tail.nodeId, continuationRunId: tail.runId }),
  };
}
