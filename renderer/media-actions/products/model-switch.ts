// What a node forgets, and what it starts with, when another model takes over.
import { mediaProviderProtocol } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { cloudWorkflowCapabilities } from '../../../config/contracts/cloud-workflow/request.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { controlsOfMode, isSelectable } from '../../../config/contracts/models/parameter-intent.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';

export type NextRoute = Pick<MediaRoute, 'providerId' | 'modelId' | 'workflowApi'> & {
  kind: string;
  referenceCount?: number;
};

/**
 * Blanked on every switch, whichever products are involved. These names are not in the set that
 * declared defaults may refill, unless a control writes to one of them.
 */
const OF_THE_CHOICE = [
  'mediaControls',
  'audioControls',
  'voiceAdjustment',
  'modelParameterIntent',
  'videoInputMode',
  'modelId',
  'conditions',
  'conditioning',
];
/**
 * Cleared even if neither product has a control for them, as when a route is switched without a
 * known product.
 */
const PARAMETERS = [
  'width',
  'height',
  'steps',
  'seed',
  'cfg',
  'sampler',
  'scheduler',
  'denoise',
  'shortEdge',
  'task',
  'nimbraTask',
  'durationSeconds',
  'resolution',
  'enableAudio',
  'speakerVoice',
  'targetVoiceId',
  'speed',
  'pitch',
  'emotion',
  'voiceGenerationMode',
  'quality',
  'lyrics',
];
/** The user's own work, and what the node has become: no model takes it away. */
const KEPT = new Set([
  'prompt',
  'text',
  'negativePrompt',
  'duration',
  'aspectRatio',
  'ratio',
  'resolution',
  'enableAudio',
  'assetId',
  'sourceAssetId',
  'connectedInputAssets',
  'connectedMediaInputs',
  'slots',
  'currentSlotIndex',
  'mediaDimensions',
  'status',
  'progress',
  'errorMessage',
  'generationFailure',
  'runId',
  'queueId',
  'artifactPath',
  'path',
  'imageUrl',
  'videoUrl',
  'audioUrl',
  'speakerVoicePath',
  'speakerVoiceText',
  'voiceFileReference',
  'voiceRecordedReference',
]);
/**
 * Kept by a switch in general, and blanked separately when the next model makes audio.
 */
const VOICE_REFERENCE = [
  'speakerVoicePath',
  'speakerVoiceText',
  'voiceFileReference',
  'voiceRecordedReference',
];

/**
 * Builds one patch in which a field set to undefined is to be forgotten. The parts are spread from
 * the general to the specific, so a later one wins: a field is first blanked, then may get a cloud
 * default, then the default that the next product declares.
 */
export function modelSwitchParameterPatch(
  previous: NodeModelProduct | undefined,
  next: NodeModelProduct | undefined,
  selection: ModelProductSelection | undefined,
  route: NextRoute,
  data: NodeData,
): Stored<NodeData> {
  // Controls of both products count: the previous one's so that nothing of it is left over, the
  // next one's so that its defaults may be filled in.
  const fields = [previous, next]
    .flatMap((product) => (product ? allControls(product) : []))
    .map(({ nodeField }) => nodeField)
    .filter((field): field is string => field !== undefined && !KEPT.has(field));
  const cleared = new Set([...PARAMETERS, ...fields]);
  // All three conditions are needed. For this local model a path such as 'voice.pt' keeps the
  // voice reference, while 'voice.wav' is blanked like that of any other audio model.
  const keepsVoice =
    route.providerId === 'local-adapter' &&
    route.modelId === 'local:cosyvoice' &&
    /\.pt$/i.test(data.speakerVoicePath ?? '');
  const isAudio = route.kind === 'audio' || next?.nodeKind === 'audio';
  // The blanks have to come first. If 'steps' is cleared and the next product declares 20 for it,
  // the patch ends with 20; in the other order it would end with undefined.
  return {
    ...absent([...OF_THE_CHOICE, ...cleared]),
    mediaProductSelection: selection,
    ...(isAudio && !keepsVoice && { ...absent(VOICE_REFERENCE), voiceReferenceSource: 'file' }),
    ...cloudDefaults(route, data),
    ...(next && selection && declaredDefaults(next, selection.modeId, cleared)),
  };
}

/**
 * Controls of all modes, not just the selected one, since a field may have been filled in under
 * another mode.
 */
const allControls = ({ capabilityProfile: { controls, modes } }: NodeModelProduct): ModelControl[] => [
  ...controls,
  ...modes.flatMap((mode) => mode.controls),
];

/**
 * The keys are present with the value undefined. Spread over older values they replace them, where
 * a missing key would let the old value through.
 */
const absent = (names: readonly string[]): Record<string, undefined> =>
  Object.fromEntries(names.map((name) => [name, undefined]));

function declaredDefaults(
  product: NodeModelProduct,
  modeId: string,
  cleared: ReadonlySet<string>,
): Record<string, unknown> {
  // Only fields that this switch cleared get a default. A control that writes to 'duration' gets
  // none, because that field is the user's own. The clone keeps a node from sharing an array or
  // object with the product's profile.
  return Object.fromEntries(
    controlsOfMode(product.capabilityProfile, modeId)
      .filter(
        (control) =>
          isSelectable(control) && control.default !== undefined && cleared.has(control.nodeField ?? ''),
      )
      .map((control) => [control.nodeField, structuredClone(control.default)]),
  );
}

/** A cloud model begins with the first of everything that it offers; a shot keeps the length that it has in its story. */
function cloudDefaults(
  { providerId, modelId, workflowApi, kind, referenceCount }: NextRoute,
  { endTime }: NodeData,
) {
  // A workflow takes precedence: where there is one, the provider's protocol isn't looked up at
  // all.
  const protocol = workflowApi ? undefined : mediaProviderProtocol(providerId, modelId, kind);
  if (!workflowApi && !protocol) return {};
  // With a referenceCount above 0, the image capabilities replace the general ones of the same
  // name.
  const { ratios, resolutions, duration } = workflowApi
    ? (cloudWorkflowCapabilities(workflowApi) ?? {})
    : { ...protocol?.capabilities, ...(referenceCount ? protocol?.imageCapabilities : {}) };
  // A range for audio goes before the general one.
  const range = protocol?.audioCapabilities?.duration || duration;
  const minimum = range ? range.minimum : undefined;
  // What is not offered is left out and not set to undefined. Ratios of ['16:9', '1:1'] set both
  // ratio fields to '16:9'. The shortest duration is taken only for a node without an endTime.
  return {
    ...(ratios?.[0] !== undefined && { ratio: ratios[0], aspectRatio: ratios[0] }),
    ...(resolutions?.[0] !== undefined && { resolution: resolutions[0] }),
    ...(minimum !== undefined && endTime === undefined && { duration: minimum }),
  };
}
