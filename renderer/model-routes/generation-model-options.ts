// The choices in the menus of models. What can run now comes first.
import type { WorkflowCatalogEntry } from '../../config/contracts/agents/workflow-catalog.ts';
import {
  mediaProviderName,
  OTHER_PROVIDER_MODELS,
} from '../../config/contracts/cloud-media/provider-names.ts';
import {
  type CloudMediaKind,
  type MediaProviderDeclaration,
  mediaProviderProtocols,
} from '../../config/contracts/cloud-media/provider-protocol.ts';
import { finding } from '../../config/contracts/failure.ts';
import { NATIVE_SPEECH } from '../../config/contracts/media/audio-voice-catalog.ts';
import type { NativeImageCatalog } from '../../config/contracts/models/native-image-catalog.ts';
import type { ModelProductRegistryCatalog } from '../../config/contracts/models/registry/registry-catalog.ts';
import { formatByteCount } from '../../config/contracts/values/byte-count.ts';
import mediaKinds from '../../config/media-kinds.json' with { type: 'json' };
import type { GenerationModelOption } from '../media-actions/generation-model-option.ts';
import { missingModelBytes, nodeModelProduct } from '../media-actions/products/product-readiness.ts';
import { LOCAL_MEDIA_PRODUCT_BUNDLES } from '../media-actions/workflows/media-product-bundles.ts';
import type { ModelCatalogState } from './catalog/catalog-sources.ts';
import type { LocalModelRecord } from './catalog/local-model-scanner.ts';
import { providerAudioGenerationModes } from './provider-audio-modes.ts';
import { workflowMediaKind } from './workflow-media-kind.ts';

/**
 * Carries an option together with the flag that sorts it. The flag is dropped before the menu is
 * returned, so callers learn it from the order, or from fields such as `lacksComfy` and
 * `missingBytes`.
 */
interface Choice {
  option: GenerationModelOption;
  /** As far as the catalogues tell. */
  canRun: boolean;
}

/**
 * Takes off one ending: `fox.v2.safetensors` becomes `fox.v2`. Other dots in a name stay.
 */
const WEIGHT_EXTENSION = /\.(?:safetensors|ckpt|gguf|pth|pt|onnx|bin)$/i;
/** As many publishers call the weights of all their models. */
const NAMELESS = /^(?:pytorch_)?model(?:-\d+-of-\d+)?$/i;
/** The service of the program's own settings, where one enters a model by hand. */
const OWN_CLOUD = 'orvex-api';

/**
 * One object shared by all menus, so it must not be changed in place. Its provider isn't
 * `comfyui`, so it still runs where ComfyUI is lacking.
 */
const NATIVE_SPEECH_CHOICE: Choice = {
  option: {
    id: NATIVE_SPEECH,
    label: 'CosyVoice',
    detail: '本机语音',
    category: 'audio',
    providerId: 'local-adapter',
    origin: 'local',
    runtimeVerified: false,
    referenceAudio: true,
    audioGenerationModes: ['native', 'clone'],
  },
  canRun: true,
};

export function buildGenerationModelOptions(
  models: readonly LocalModelRecord[],
  cloudModel: string,
  configuredProviderIds: readonly string[],
  workflows: readonly WorkflowCatalogEntry[],
  nativeImageCatalog?: NativeImageCatalog,
  productRegistry?: ModelProductRegistryCatalog,
  /** The products that come with the application, and run on whatever models are here. */
  { allowLegacyBundles = false, hasNativeSpeech = false, lacksComfy = false } = {},
): GenerationModelOption[] {
  // The order of these lines is the order in the menu, within those that can run and within those
  // that can't. Moving a line moves its whole group.
  const choices = [
    ...productChoices(productRegistry),
    ...(allowLegacyBundles ? bundleChoices(workflows) : []),
    ...models.flatMap(adapterChoice),
    ...(hasNativeSpeech ? [NATIVE_SPEECH_CHOICE] : []),
    ...workflows.filter(({ source }) => source === 'user').flatMap(workflowChoice),
    ...nativeImageChoices(nativeImageCatalog),
    ...cloudChoices(configuredProviderIds),
    ...ownCloudChoice(cloudModel, configuredProviderIds),
  ];
  // Has to come before the split below, because it turns `canRun` off for what needs ComfyUI.
  const known = lacksComfy ? choices.map(withoutComfy) : choices;
  // Filtering twice keeps the order inside both halves: A (runs), B (doesn't), C (runs) becomes A,
  // C, B.
  return [...known.filter(({ canRun }) => canRun), ...known.filter(({ canRun }) => !canRun)].map(
    ({ option }) => option,
  );
}

/** Those of a whole catalogue. However many cards ask, they are put together once. */
export function catalogModelOptions(
  catalog: ModelCatalogState,
  cloudModel = '',
): readonly GenerationModelOption[] {
  // Found by the identity of the catalogue. One changed in place would go on giving its old
  // options, so a change needs a new object.
  const known = built.get(catalog);
  // Just the latest cloud model is kept for a catalogue. Cards that ask for two different names in
  // turn have the list built anew each time.
  if (known?.cloudModel === cloudModel) return known.options;
  const { models, configuredProviderIds, workflows, nativeImageCatalog, productRegistry } = catalog;
  const { localStatus, hasNativeSpeech, lacksComfy } = catalog;
  // Bundles wait until `localStatus` is `ready`. The result is shared by those who ask, hence the
  // readonly type.
  const options = buildGenerationModelOptions(
    models,
    cloudModel,
    configuredProviderIds,
    workflows,
    nativeImageCatalog,
    productRegistry,
    { allowLegacyBundles: localStatus === 'ready', hasNativeSpeech, lacksComfy },
  );
  built.set(catalog, { cloudModel, options });
  return options;
}

/**
 * Weak keys let the options go together with a catalogue that nobody holds any more.
 */
const built = new WeakMap<
  ModelCatalogState,
  { cloudModel: string; options: readonly GenerationModelOption[] }
>();

/**
 * Goes by the provider, so it catches bundles, the user's workflows and products whose backend is
 * `comfyui` alike. It copies the option, as the one given may be shared.
 */
function withoutComfy(choice: Choice): Choice {
  const { option } = choice;
  if (option.providerId !== 'comfyui') return choice;
  return { option: { ...option, detail: '需要 ComfyUI', lacksComfy: true }, canRun: false };
}

/**
 * Accepts `unknown` so that a missing kind, or one such as `llm`, is simply refused, and narrows
 * the type for the callers.
 */
const isMediaKind = (kind: unknown): kind is CloudMediaKind => mediaKinds.media.some((each) => each === kind);

function productChoices(registry: ModelProductRegistryCatalog | undefined): Choice[] {
  return (registry?.products ?? []).flatMap((product) => {
    const { id, label, nodeKind, status, executionProfile, compatibilityModelIds } = product;
    // A disabled product is left out altogether, while one that lacks files stays in the menu and
    // says so.
    if (status === 'disabled' || !isMediaKind(nodeKind)) return [];
    // Both must hold. When the registry isn't valid, even its indexed products move to the end.
    const canRun = registry!.status === 'valid' && status === 'indexed';
    const missingBytes = missingModelBytes(product);
    // With zero or an unknown number of bytes the general sentence is used, so nobody reads of a
    // download of no size.
    const missing = missingBytes
      ? finding('model_still_to_fetch', { size: formatByteCount(missingBytes) })
      : '本机模型，文件尚未齐全';
    const option: GenerationModelOption = {
      id,
      label,
      detail: canRun ? '本机模型' : missing,
      ...(!canRun && { missingBytes }),
      category: nodeKind,
      providerId: executionProfile.backend,
      origin: 'local',
      runtimeVerified: false,
      product: nodeModelProduct(product, registry!),
      compatibilityModelIds,
    };
    return [{ option, canRun }];
  });
}

function bundleChoices(workflows: readonly WorkflowCatalogEntry[]): Choice[] {
  // The id must match exactly and the workflow must be executable; one in the editor's format
  // doesn't bring its bundle into the menu.
  const isThere = (id: string) => workflows.some((workflow) => workflow.id === id && workflow.executable);
  return LOCAL_MEDIA_PRODUCT_BUNDLES.filter(({ workflowId }) => isThere(workflowId)).map(
    ({ id, label, kind, workflowId }) => ({
      option: {
        id,
        label,
        detail: '随附的 ComfyUI 工作流',
        category: kind,
        providerId: 'comfyui',
        origin: 'local',
        runtimeVerified: false,
        workflowId,
      },
      canRun: true,
    }),
  );
}

/** A model file counts once an adapter can run it by itself. */
function adapterChoice({ id, name = id, diffusersPackage, compatibility }: LocalModelRecord): Choice[] {
  // A record without compatibility leaves all of these undefined and is dropped two steps below.
  const { kind, status, adapterId, adapterLabel, runtimeEngine, packageDependency } = compatibility ?? {};
  const runsAlone =
    status === 'runtime-configured' && adapterId && runtimeEngine !== 'comfyui-library' && !packageDependency;
  if (!runsAlone || !isMediaKind(kind)) return [];
  // The last part of the path that isn't empty, with either slash: `C:\models\painter\` gives
  // `painter`, although the split ends in an empty string.
  const folder = diffusersPackage?.root.split(/[\\/]/).findLast(Boolean);
  const stem = name.replace(WEIGHT_EXTENSION, '');
  // The folder of a package wins over the file name. `model-00001-of-00002.safetensors` has a stem
  // that fits NAMELESS, so the adapter's label is shown, or the stem after all if there is no
  // label.
  const ownName = folder ?? (NAMELESS.test(stem) ? adapterLabel : undefined) ?? stem;
  const { referenceAudio, voiceDesign, task } = compatibility?.voiceCatalog ?? {};
  // The detail doesn't repeat the label. `referenceAudio: false` is passed on, since it differs
  // from not knowing, whereas a false `voiceDesign` is left out.
  const option: GenerationModelOption = {
    id,
    label: ownName,
    detail: adapterLabel && adapterLabel !== ownName ? adapterLabel : '本机模型',
    category: kind,
    providerId: 'local-adapter',
    origin: 'local',
    runtimeVerified: false,
    ...(referenceAudio !== undefined && { referenceAudio }),
    ...(voiceDesign && { voiceDesign }),
    ...(task && { voiceCatalog: { task } }),
    ...(compatibility?.capabilities && { capabilities: { ...compatibility.capabilities } }),
  };
  return [{ option, canRun: true }];
}

/** Of the user. Those that come with the application are offered as the products that run on them. */
function workflowChoice({ id, title, executable, nodeTypes }: WorkflowCatalogEntry): Choice[] {
  // A workflow whose nodes neither save nor show media has no menu to stand in.
  const category = workflowMediaKind(nodeTypes);
  if (!category) return [];
  // The prefix `workflow:` marks the id for routeProblems, which then asks for a `workflowId`;
  // that is why the plain id is given as well.
  const option: GenerationModelOption = {
    id: `workflow:${id}`,
    label: title,
    detail: executable ? '自己的 ComfyUI 工作流' : '编辑器格式，请从 ComfyUI 导出 API 格式',
    category,
    providerId: 'comfyui',
    origin: 'local',
    runtimeVerified: false,
    workflowId: id,
  };
  // One in the editor's format is still listed, at the end, so that its detail can tell the user
  // what to export.
  return [{ option, canRun: executable }];
}

function nativeImageChoices(catalog: NativeImageCatalog | undefined): Choice[] {
  if (!catalog?.nativeImageGeneration) return [];
  // Unlike products, models that aren't available are dropped here, not moved to the end.
  return catalog.models
    .filter(({ available }) => available)
    .map(({ id, label = 'Codex 图片工具', compatibilityModelIds }) => ({
      option: {
        id,
        label,
        detail: 'Codex CLI',
        category: 'image',
        providerId: 'codex-cli-image',
        origin: 'local',
        runtimeVerified: false,
        compatibilityModelIds,
      },
      canRun: true,
    }));
}

function cloudChoices(configuredProviderIds: readonly string[]): Choice[] {
  // The two lists are joined under the fields that both have; `audioTask` is optional, as the
  // second list need not declare it.
  const declared: readonly (Pick<MediaProviderDeclaration, 'id' | 'kind'> & {
    readonly models: readonly string[];
    readonly audioTask?: MediaProviderDeclaration['audioTask'];
  })[] = [...mediaProviderProtocols, ...OTHER_PROVIDER_MODELS];
  // The order is that of the declarations, not of the configured ids. With `bfl` configured, its
  // two models become two options.
  return declared
    .filter(({ id }) => configuredProviderIds.includes(id))
    .flatMap(({ id: providerId, kind, models, audioTask }) =>
      models.map((model) => ({
        option: {
          ...cloudOption(providerId, model, kind),
          ...(audioTask && { audioGenerationModes: providerAudioGenerationModes({ audioTask }) }),
        },
        canRun: true,
      })),
    );
}

/**
 * The name was entered by hand, so it is listed even while the service isn't configured, then with
 * `canRun` false. Its category is fixed to video.
 */
function ownCloudChoice(model: string, configuredProviderIds: readonly string[]): Choice[] {
  if (!model) return [];
  const canRun = configuredProviderIds.includes(OWN_CLOUD);
  return [{ option: cloudOption(OWN_CLOUD, model, 'video'), canRun }];
}

/**
 * The id is the bare model name, so it takes `providerId` as well to tell two services with the
 * same model apart. The origin `configured` keeps these out of localOffers.
 */
const cloudOption = (providerId: string, model: string, category: CloudMediaKind): GenerationModelOption => ({
  id: model,
  label: model,
  detail: mediaProviderName(providerId),
  category,
  providerId,
  origin: 'configured',
  runtimeVerified: false,
});
