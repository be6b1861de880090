// Finds out which settings a node has: by its own model, else by the one that was used last for its kind.

import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  type CloudMediaKind,
  mediaProviderProtocol,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { cloudWorkflowCapabilities } from '../../../config/contracts/cloud-workflow/request.ts';
import {
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { voiceAdjustmentRanges } from '../../../config/contracts/media/voice-adjustment.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { declaredControl } from '../../../config/contracts/models/declared-controls.ts';
import type { MediaRoute, MediaRouteMap } from '../../../config/contracts/models/media-routes.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { controlsOfMode, isSelectable } from '../../../config/contracts/models/parameter-intent.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAmong } from '../../../config/contracts/values/aspect-ratio.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { productPromptText } from '../../media-actions/inputs/transcripts.ts';
import { productParameterValues } from '../../media-actions/products/product-parameters.ts';
import { nodeProductSelection, productMode } from '../../media-actions/products/product-selection.ts';
import { nodeFieldControls } from '../capabilities/capability-controls.ts';
import { type CapabilityBackend, loadModelMediaCapabilities } from '../capabilities/load-capabilities.ts';
import { providerMediaCapabilities } from '../capabilities/model-capabilities.ts';
import { wishedLength } from '../capabilities/wished-length.ts';
import { hasNativeSpeech } from '../catalog/catalog-sources.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import { buildGenerationModelOptions } from '../generation-model-options.ts';
import {
  mediaKindOfNode,
  modelOptionMatchesRoute,
  nodeOwnMediaRoute,
  resolveNodeMediaRoute,
} from '../media-routes.ts';
import type { NodeParameterConfiguration, VoiceCatalogAnswer } from './node-parameters.ts';
import type { RouteRequest } from './platform-request.ts';
import { supportsLocalVoiceSynthesis } from './voice-synthesis.ts';

/** One request to the server, or to the window in its place. */
export type Ask = (path: string, request?: RouteRequest) => Promise<unknown>;

/**
 * Stands in when a node has selected a product but no route resolves. Its empty model id leaves
 * the product id to find the option.
 */
const NO_ROUTE: MediaRoute = { source: 'local', providerId: '', modelId: '' };
/**
 * Looks at the ending alone, in either case: voice.WAV counts as a recording, voice.ogg doesn't.
 */
const RECORDING = /\.(?:wav|mp3|flac)$/i;

export const post = (body: object): RouteRequest => ({ method: 'POST', body: JSON.stringify(body) });

/**
 * A file node has settings only when it holds a 3D model. Other files were brought in, not
 * generated.
 */
export const configurableKindOfNode = (node: CanvasNode): CloudMediaKind | undefined => {
  const kind = mediaKindOfNode(node);
  return node.type === 'file' && kind !== '3d' ? undefined : kind;
};

/**
 * Resolves the route, reads the settings of its model, and for audio adds voices and recordings on
 * top. The requests for the connection and for the models are not caught, so a failure there
 * rejects the whole call. Those for voices and the voice library give way to an answer without
 * them.
 */
export async function nodeGenerationConfiguration(
  ask: Ask,
  document: { readonly settings?: unknown },
  node: CanvasNode,
): Promise<NodeParameterConfiguration> {
  const kind = configurableKindOfNode(node);
  // A node that generates nothing still gets a complete answer, with no controls and image as a
  // nominal kind.
  if (!kind) return unselected('image');
  // A selected product counts as a choice even without a route, and spares the request for what
  // was used last.
  const hasOwn = Boolean(nodeOwnMediaRoute(node) ?? dataOf(node).mediaProductSelection?.productId);
  // This has to be an object even when empty. If undefined were passed on, resolveNodeMediaRoute
  // would take its default and read the last used routes from the store of the window.
  const lastUsed = hasOwn
    ? {}
    : objectOf(objectOf(objectOf(await ask('/api/comfyui/connection')).mediaModelRoutes).lastUsed);
  const settings = objectOf(document.settings);
  const route = resolveNodeMediaRoute(node, settings, kind, lastUsed as MediaRouteMap);
  const isChosen = route !== undefined || hasOwn;
  // Audio gets the catalog even without a model, because audioConfiguration lists the audio models
  // from it.
  const configuration = isChosen
    ? await routeConfiguration(ask, node, kind, route ?? NO_ROUTE)
    : unselected(kind, kind === 'audio' ? objectOf(await ask('/api/models')) : undefined);
  return kind === 'audio' ? audioConfiguration(ask, node, configuration, route) : configuration;
}

/**
 * The digest is a constant, so all nodes without a model share it.
 */
const unselected = (kind: CloudMediaKind, modelCatalog?: JsonObject): NodeParameterConfiguration => ({
  kind,
  controls: [],
  value: {},
  route: { modelId: '' },
  ...(modelCatalog && { modelCatalog }),
  authorityDigest: 'model-unselected',
  modelLabel: '请添加模型',
});

function optionsOf(catalog: JsonObject): readonly GenerationModelOption[] {
  const { generationModelOptions, models, productRegistry } = catalog;
  // Options that the catalog brings along ready-made are taken as they are. Otherwise they are
  // built from the list of models and the product registry.
  if (Array.isArray(generationModelOptions)) return generationModelOptions as GenerationModelOption[];
  const listed = listOf(models) as unknown as LocalModelRecord[];
  return buildGenerationModelOptions(listed, '', [], [], undefined, productRegistry as never, {
    hasNativeSpeech: hasNativeSpeech(catalog),
  });
}

async function routeConfiguration(
  ask: Ask,
  node: CanvasNode,
  kind: CloudMediaKind,
  route: MediaRoute,
): Promise<NodeParameterConfiguration> {
  const modelCatalog = objectOf(await ask('/api/models'));
  const options = optionsOf(modelCatalog);
  // The product named by the route goes before the one that the node has selected.
  const productId = route.productId ?? dataOf(node).mediaProductSelection?.productId;
  // The product is sought first, then the route. The check for a product matters when productId is
  // undefined: without it, an option that has no product would pass for the one wanted.
  const option =
    options.find(({ product }) => product && product.id === productId) ??
    options.find((each) => modelOptionMatchesRoute(each, route, options));
  const data = dataOf(node);
  if (option?.product) {
    const { product } = option;
    const selection = nodeProductSelection(product, data.mediaProductSelection, data);
    const mode = productMode(product, selection);
    // Only the controls of the selected mode that a user can set are shown, and the values below
    // are limited to the same ones.
    const controls = controlsOfMode(product.capabilityProfile, selection.modeId).filter(isSelectable);
    const known = productParameterValues(product, selection, data);
    // A stored value wins over the default, also when it is 0, false or empty. A control with
    // neither is left out of the values.
    const value = Object.fromEntries(
      controls
        .map(({ id, default: initial }) => [id, known[id] ?? initial])
        .filter(([, each]) => each !== undefined),
    );
    return withoutAbsent<NodeParameterConfiguration>({
      kind: 'product',
      controls,
      value,
      route,
      product,
      mode,
      selection,
      modelCatalog,
      authorityDigest: product.configurationDigest ?? 'product',
      modelLabel: product.label,
      modeLabel: mode?.label,
    });
  }
  // Without an option, the ids of the route are enough to look up what the model can do, so a node
  // with an unlisted model still shows its settings.
  const model = option ?? { id: route.modelId, providerId: route.providerId, workflowId: route.workflowId };
  // The first source that knows the model wins. The last one may send requests, so it is asked
  // only when the workflow and the provider tell nothing.
  const caps =
    // An imported workflow of a service says itself what can be set.
    cloudWorkflowCapabilities(route.workflowApi) ??
    providerMediaCapabilities(kind, model as GenerationModelOption) ??
    (await loadModelMediaCapabilities(backendOf(ask), kind, model as GenerationModelOption).pending).caps ??
    {};
  const controls = [...nodeFields(caps), ...(caps.controls ?? []).map(declaredControl)];
  // An empty answer becomes undefined, so that the default ratio takes over in currentValue, where
  // an empty text would count as a value.
  const shaped = { aspectRatio: ratioAmong(caps.ratios ?? [], data) || undefined };
  // The ratio and length worked out here replace the raw ones of the node. Audio nodes are read as
  // they are stored.
  const fields: JsonObject = kind === 'audio' ? data : { ...data, ...shaped, duration: wishedLength(data) };
  const stored = (kind === 'audio' ? data.audioControls : data.mediaControls) ?? {};
  // Controls with a field of their own are read from the node, the others by id from the stored
  // controls of the medium. With seed 0 in the node and a default of 5, the value is 0.
  const currentValue = ({ id, nodeField, default: initial }: ModelControl) =>
    (nodeField ? fields[nodeField] : stored[id]) ?? initial;
  const value = withoutAbsent(
    Object.fromEntries(controls.map((control) => [control.id, currentValue(control)])),
  );
  const voiceCatalog = kind === 'audio' && route.modelId ? await readVoices(ask, route.modelId) : undefined;
  // The digest covers the route and the controls but not the values, so it changes with the model
  // or what it offers, not when a user moves a control.
  return {
    kind,
    controls,
    value,
    route,
    modelCatalog,
    caps,
    ...(voiceCatalog && { voiceCatalog }),
    authorityDigest: JSON.stringify([route, controls]),
    modelLabel: option?.label ?? (route.modelId || '请添加模型'),
  };
}

/** Those that every model calls the same have a field of their own in the node. */
function nodeFields(caps: Parameters<typeof nodeFieldControls>[0]): ModelControl[] {
  const { ratios = [] } = caps;
  // The first ratio is the default: for 16:9 and 1:1 it is 16:9. With no ratios the control is
  // dropped below.
  const ratio = {
    id: 'aspectRatio',
    label: '比例',
    type: 'string',
    default: ratios[0],
    choices: ratios.map((value) => ({ value, label: value })),
  };
  // The id doubles as the name of the node's field, which tells currentValue to read the node and
  // not the stored controls.
  return [...(ratios.length > 0 ? [ratio] : []), ...nodeFieldControls(caps)].map((control) => ({
    ...control,
    nodeField: control.id,
  }));
}

/** What looks into workflows and adapters asks a backend; here it asks the same routes as everything else. */
const backendOf = (ask: Ask) => {
  const backend = {
    // The id is encoded because it becomes one segment of the path, and a slash in it would lead
    // to another route.
    workflowDetail: ({ id, includeGraph }: { id: string; includeGraph?: boolean }) =>
      ask(`/api/comfyui/workflows/${encodeURIComponent(id)}?include_graph=${includeGraph === true}`),
    comfyProxyRequest: (request: object) => ask('/api/comfyui/proxy', post(request)),
    comfyConnectionRead: () => ask('/api/comfyui/connection'),
    modelCatalog: () => ask('/api/models'),
    modelAdapterInspect: (request: object) => ask('/api/model-adapters/inspect', post(request)),
    audioVoiceCatalog: (request: object) => ask('/api/media/voices', post(request)),
  };
  // Looks at own properties only, so a name that each object inherits, such as toString, isn't
  // taken for a request on offer.
  const offers = (...names: string[]) => names.every((name) => Object.hasOwn(backend, name));
  // The cast claims the full backend, but only the methods above exist. Whoever needs another one
  // has to add it here first.
  return { ...backend, offers } as unknown as CapabilityBackend;
};

/**
 * A failed request and an answer without a status both count as no voices, so the other settings
 * of the node still appear.
 */
const readVoices = (ask: Ask, modelId: string): Promise<VoiceCatalogAnswer | undefined> =>
  ask('/api/media/voices', post({ modelId })).then(
    (answer) => (textOf(objectOf(answer).status) ? (answer as VoiceCatalogAnswer) : undefined),
    () => undefined,
  );

/**
 * When the library can't be read, the list is empty. Entries whose file isn't a wav, mp3 or flac
 * are left out.
 */
export const readVoiceLibrary = async (ask: Ask): Promise<VoiceLibraryEntry[]> => {
  const library = await ask('/api/media/voice-library').catch(() => ({}));
  const entries = listOf(objectOf(library).entries) as unknown as VoiceLibraryEntry[];
  return entries.filter(({ filePath }) => RECORDING.test(filePath));
};

/**
 * Takes the configuration made so far and adds what only audio has: the models to choose from, the
 * voices, the adjustments and the recording used as a reference. It also runs without a route, and
 * then yields little more than the list of models and the text.
 */
async function audioConfiguration(
  ask: Ask,
  node: CanvasNode,
  configuration: NodeParameterConfiguration,
  route: MediaRoute | undefined,
): Promise<NodeParameterConfiguration> {
  const data = dataOf(node);
  const { voiceCatalog, modelCatalog = {}, caps } = configuration;
  const audioModelOptions = optionsOf(modelCatalog).filter(({ category }) => category === 'audio');
  // Compares id and provider exactly, so a route stored under an earlier id of a model finds no
  // option here.
  const option = audioModelOptions.find(
    ({ id, providerId }) => id === route?.modelId && providerId === route.providerId,
  );
  const adjustsVoice =
    voiceCatalog &&
    route &&
    supportsLocalVoiceSynthesis(route.modelId, route.providerId, voiceCatalog, option);
  // Speed and pitch are dropped when the capabilities already have them, since they would appear
  // twice. If those have a speed but no pitch, only speed goes. The other adjustments stay in
  // either case.
  const voiceAdjustmentFields = Object.entries(voiceAdjustmentRanges)
    .filter(([name]) => !(name in (caps ?? {})) || (name !== 'speed' && name !== 'pitch'))
    .map(([id, range]): ModelControl => ({ id, label: id, type: 'number', ...range }));

  const { speakerVoicePath: voicePath = '' } = data;
  const takesRecording = voiceCatalog?.referenceAudio === true;
  // Holds only once the voices are ready. Until then it isn't known whether the model takes
  // recordings, and the user gets no warning.
  const incompatibleReference =
    voiceCatalog?.status === 'ready' && !takesRecording && RECORDING.test(voicePath);
  // The library is read only when a recording matters: one is set that doesn't fit, or the model
  // takes recordings and either a path is set or no named voice is. A node with just a named voice
  // costs no request.
  const needsLibrary = incompatibleReference || (takesRecording && (voicePath || !data.speakerVoice));
  const referenceVoices = needsLibrary ? await readVoiceLibrary(ask) : undefined;
  const recording = referenceVoices?.find((entry) => isOfRecording(entry, voicePath));

  // In clone mode without a path, the recording was taken away on purpose.
  const isCleared = takesRecording && data.voiceGenerationMode === 'clone' && !voicePath;
  // The empty text stands for a cleared recording, undefined for nothing to report. A recording
  // that doesn't fit isn't given as the value; its id goes into incompatibleReferenceVoiceId.
  const referenceVoiceId = incompatibleReference
    ? undefined
    : (recording?.id ?? (isCleared ? '' : undefined));
  const { allowManual, voices = [], voiceRequired } = voiceCatalog ?? {};
  // A model that is silent about voiceRequired counts as needing a voice. Voices typed by hand are
  // enough, even when the list is empty.
  const hasVoice = (allowManual || voices.length > 0) && voiceRequired !== false;
  const offered = new Set(voiceAdjustmentFields.map(({ id }) => id));
  // Adjustments stored for another model are left out unless this one offers them too.
  const adjusted = Object.entries(data.voiceAdjustment ?? {}).filter(([name]) => offered.has(name));
  const { providerId = '', modelId = '' } = route ?? {};
  // The entries after the spread replace those of the same name from the controls, such as a text.
  const value = withoutAbsent({
    ...configuration.value,
    voiceAdjustment: adjustsVoice && data.voiceAdjustment ? Object.fromEntries(adjusted) : undefined,
    referenceVoiceId,
    text: productPromptText(data),
    model: { providerId, modelId },
    speakerVoice: hasVoice ? (data.speakerVoice ?? '') : undefined,
  });
  return withoutAbsent<NodeParameterConfiguration>({
    ...configuration,
    value,
    audioConfiguration: true,
    audioModelOptions,
    incompatibleReference,
    referenceVoices,
    modelLabel: !route && audioModelOptions.length > 0 ? '选择模型' : configuration.modelLabel,
    promptProtocol: route && mediaProviderProtocol(route.providerId, route.modelId, 'audio'),
    voiceAdjustmentFields: adjustsVoice ? voiceAdjustmentFields : undefined,
    incompatibleReferenceVoiceId: incompatibleReference ? recording?.id : undefined,
  });
}

/** A recording keeps the paths under which it came into the library. */
export function isOfRecording(entry: VoiceLibraryEntry, path: string): boolean {
  // The cast reaches the original paths, which are read as loose values: textOf and listOf deal
  // with those that are absent.
  const { filePath, originalPath, originalPaths } = entry as VoiceLibraryEntry & JsonObject;
  // Both sides are brought to forward slashes, so a\b.wav equals a/b.wav. Upper and lower case
  // still differ. The check for an empty path below is needed because an absent original path
  // could otherwise equal it.
  const plain = (each: unknown) => textOf(each).replaceAll('\\', '/');
  return (
    path !== '' &&
    [filePath, originalPath, ...listOf(originalPaths)].some((each) => plain(each) === plain(path))
  );
}
