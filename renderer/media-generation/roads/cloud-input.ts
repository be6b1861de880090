// What a node's settings say to a cloud model, in the words that its provider takes them in.
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { MAX_GPT_IMAGE_REFERENCES } from '../../../config/contracts/cloud-media/provider-names.ts';
import { mediaProviderProtocol } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudReference,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { isFiniteNumber, type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { GenerationOperation } from '../../../config/contracts/models/generation-operations.ts';
import { mediaDimensionsForRatio } from '../../../config/contracts/models/media-controls.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAskedFor } from '../../../config/contracts/values/aspect-ratio.ts';
import {
  GPT_IMAGE_PROVIDERS,
  providerMediaCapabilities,
} from '../../model-routes/capabilities/model-capabilities.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { askedShape } from './asked-shape.ts';
import { modelInput } from './model-input.ts';

type Asked = Pick<MediaGenerationRequest, 'node' | 'kind' | 'operation'>;

/** The only ones that the older models paint. */
const SIZES: ReadonlyMap<string, string> = new Map([
  ['1:1', '1024x1024'],
  ['3:2', '1536x1024'],
  ['2:3', '1024x1536'],
]);

export function cloudInput(
  { node, kind, operation }: Asked,
  route: MediaRoute,
  references: readonly CloudReference[],
): CloudMediaInput {
  const data = kind === 'image' ? shapedData(node, operation, route) : dataOf(node);
  const input: JsonObject = { ...modelInput(data, kind), operation };
  const { audioTask, images: declared } = mediaProviderProtocol(route.providerId, route.modelId, kind) ?? {};
  if (kind === 'image') {
    const ofFamily = GPT_IMAGE_PROVIDERS.includes(route.providerId) ? MAX_GPT_IMAGE_REFERENCES : undefined;
    const most = declared || ofFamily;
    // The first one is edited; those that it was made from may still be connected.
    const taken = operation === 'edit' ? references.slice(0, most) : references;
    // Without a size the model chooses, as it should for a picture that is only changed, unless it was told a shape.
    const isShaped = operation === 'generate' || data.modelParameterIntent?.aspectRatio !== undefined;
    const size = isShaped ? sizeOf(data, route) : undefined;
    return withoutAbsent({ ...input, size, images: listed(taken) });
  }
  if (kind !== 'audio') {
    return withoutAbsent({
      ...input,
      ...unwished(node, operation, route, input),
      images: listed(references),
    });
  }
  const voiceId = data.speakerVoice || undefined;
  // A workflow takes its sound as all its media.
  if (operation === 'voice-change' && !route.workflowApi) {
    const sound = references.find((reference) => reference.kind === 'audio');
    const told = { audioBase64: sound?.base64, filename: sound?.name };
    return withoutAbsent({ ...input, voiceId, ...told, voiceSettings: data.audioControls ?? {} });
  }
  return withoutAbsent({
    ...input,
    ...(route.workflowApi && unwished(node, operation, route, input)),
    ...(audioTask === 'speech' && { voiceId }),
    images: listed(references),
  });
}

function shapedData(
  node: CanvasNode,
  operation: GenerationOperation,
  { providerId, modelId: id }: MediaRoute,
): NodeData {
  const ratios = providerMediaCapabilities('image', { id, providerId })?.ratios;
  return askedShape(node, operation, { ...(ratios && { ratios }) });
}

/** What only measures the film or sound that is there. A workflow would make it so again, at any price; an edit is to keep it. */
function unwished(
  node: CanvasNode,
  operation: GenerationOperation,
  route: MediaRoute,
  { duration }: JsonObject,
): Partial<CloudMediaInput> {
  const { assetId, width, height, durationSeconds } = dataOf(node);
  // Those of a clip were planned.
  if (node.type === 'clip' || !assetId) return {};
  const isOfWorkflow = route.workflowApi !== undefined && operation === 'generate';
  const isWished = isOfWorkflow ? durationSeconds !== undefined : makesLength(route, duration);
  const shown = mediaPixelSize(node);
  const isMeasured = isOfWorkflow && shown?.width === width && shown?.height === height;
  return {
    ...(isMeasured && { width: undefined, height: undefined }),
    ...(!isWished && { duration: undefined }),
  };
}

/** A film that is there may be of any length. Without one the model makes what is usual for it. */
function makesLength({ providerId, modelId: id }: MediaRoute, seconds: unknown): boolean {
  const range = providerMediaCapabilities('video', { id, providerId })?.duration;
  if (!range || !isFiniteNumber(seconds)) return true;
  const { minimum, maximum, step = 1 } = range;
  return seconds >= minimum && seconds <= maximum && (seconds - minimum) % step === 0;
}

const listed = (references: readonly CloudReference[]) =>
  references.length > 0 ? [...references] : undefined;

function sizeOf(data: NodeData, { providerId, modelId: id }: MediaRoute): string | undefined {
  if (!GPT_IMAGE_PROVIDERS.includes(providerId)) return undefined;
  const { width, height } = data;
  if (isFiniteNumber(width) && isFiniteNumber(height)) return `${width}x${height}`;
  const ratio = ratioAskedFor(data);
  const capabilities = providerMediaCapabilities('image', { id, providerId });
  if (!capabilities?.ratios?.includes(ratio)) return undefined;
  const size = mediaDimensionsForRatio(capabilities, ratio);
  return size ? `${size.width}x${size.height}` : SIZES.get(ratio);
}
