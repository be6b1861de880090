// Which settings a model accepts, told by what is declared of it.
import {
  type CloudMediaKind,
  mediaProviderProtocol,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { isAnyModelFile } from '../../../config/contracts/comfy/open-model-file.ts';
import { objectOf, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { routeConsumesImageReferences } from '../../media-actions/inputs/image-reference-routes.ts';
import {
  LOCAL_MEDIA_PRODUCT_BUNDLES,
  localMediaBundle,
  type MediaProductBundle,
} from '../../media-actions/workflows/media-product-bundles.ts';
import {
  FROZEN_COMFY_MANIFEST,
  type ResolvedWorkflowBinding,
  resolvedWorkflowBinding,
} from '../../media-actions/workflows/workflow-bindings.ts';
import { checkWorkflowInputBindings } from '../../media-actions/workflows/workflow-inputs.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import { weightFileName } from './weight-file-name.ts';

/**
 * The part of a menu option that decides its settings. Functions here can thus also be asked with
 * a few ids and no full option, as `reviewedWorkflowCapabilities` does.
 */
export type ModelOptionIdentity = Pick<
  GenerationModelOption,
  'id' | 'providerId' | 'workflowId' | 'workflowApi' | 'capabilities'
>;

export const GPT_IMAGE_PROVIDERS: readonly string[] = ['openai-image', 'custom', 'openai-compatible'];
/** Image models whose settings nobody declares. */
const FAMILIES: readonly {
  readonly providers: readonly string[];
  /**
   * Compared with the start of the model id, so dated or suffixed variants of a model match as
   * well.
   */
  readonly begins: string;
  /**
   * The limits of gpt-image-2 hold together: at 16:9 the default longest edge of 1536 gives
   * 1536×864, both multiples of 16, and 1,327,104 pixels lie between the minimum and the maximum.
   */
  readonly capabilities: MediaControlCapabilities;
}[] = [
  {
    providers: GPT_IMAGE_PROVIDERS,
    begins: 'gpt-image-2',
    capabilities: {
      ratios: ['1:1', '4:3', '3:4', '3:2', '2:3', '4:5', '5:4', '16:9', '9:16', '21:9', '9:21'],
      dimensions: {
        minimum: 16,
        maximum: 3840,
        multipleOf: 16,
        defaultLongestEdge: 1536,
        minimumPixels: 655_360,
        maximumPixels: 8_294_400,
      },
    },
  },
  { providers: GPT_IMAGE_PROVIDERS, begins: 'gpt-image-1', capabilities: { ratios: ['1:1', '3:2', '2:3'] } },
  {
    providers: ['codex-cli-image'],
    begins: 'codex-native-image',
    capabilities: { ratios: ['16:9', '9:16', '1:1'] },
  },
];

/**
 * The first source that knows the model wins: the provider's protocol, what the option carries, a
 * shipped workflow, then the families, which are for images only. Undefined means that nobody
 * knows, which callers treat differently from settings that are empty.
 */
export function providerMediaCapabilities(
  kind: CloudMediaKind,
  option: ModelOptionIdentity | undefined,
  referenceCount = 0,
): MediaControlCapabilities | undefined {
  if (!option) return undefined;
  const { id, providerId } = option;
  const declared = mediaProviderProtocol(providerId, id, kind);
  if (declared) {
    const { capabilities, imageCapabilities, controls } = declared;
    // Later spreads win: with at least one reference image, `imageCapabilities` replaces fields of
    // the same name. `controls` comes last, so it is always that of the protocol.
    return withoutAbsent({
      ...capabilities,
      ...(referenceCount > 0 && imageCapabilities),
      controls,
    });
  }
  if (option.capabilities) return option.capabilities as MediaControlCapabilities;
  const shipped = shippedWorkflow(kind, option);
  if (shipped) return shippedCapabilities(kind, shipped);
  if (kind !== 'image') return undefined;
  // Both must fit, the provider and the start of the id. If nothing above answered,
  // 'gpt-image-1-mini' from 'custom' gets the three ratios of 'gpt-image-1'; the same id from an
  // unlisted provider gets nothing.
  return FAMILIES.find(({ providers, begins }) => providers.includes(providerId) && id.startsWith(begins))
    ?.capabilities;
}

/** What a cloud model can be asked for; nothing where it isn't known. */
export function providerOperations(
  kind: CloudMediaKind,
  { id: modelId, providerId, workflowApi }: ModelOptionIdentity,
): readonly string[] | undefined {
  const declared = mediaProviderProtocol(providerId, modelId, kind)?.operations;
  if (declared) return declared;
  // `workflowApi` goes into the route only when set, and it also decides the last line: without
  // it, a model that takes no reference images stays unknown instead of being said to generate.
  const route: MediaRoute = { source: 'cloud', providerId, modelId, ...(workflowApi && { workflowApi }) };
  if (kind === 'image' && routeConsumesImageReferences(route)) return ['generate', 'edit'];
  return workflowApi ? ['generate'] : undefined;
}

/** Nobody has said of it what it takes. */
export const isOwnWorkflow = (option: GenerationModelOption | undefined): boolean =>
  option?.providerId === 'comfyui' &&
  !option.product &&
  Boolean(option.workflowId) &&
  !resolvedWorkflowBinding(option.workflowId!);

/**
 * Holds the resolved workflow, which may come from the bundle when the option names none.
 */
interface ShippedWorkflow {
  readonly workflowId: string;
  readonly binding: ResolvedWorkflowBinding;
  readonly bundle: MediaProductBundle;
}

/** A menu names either the product or one of its workflows. */
export function shippedWorkflow(
  kind: CloudMediaKind,
  { id, providerId, workflowId: chosen }: ModelOptionIdentity,
): ShippedWorkflow | undefined {
  if (providerId !== 'comfyui') return undefined;
  // Finds the product when the menu entry is named after a workflow: any mode that runs the chosen
  // one will do.
  const runs = ({ modes }: MediaProductBundle) => modes.some(({ workflowId }) => workflowId === chosen);
  const bundle = localMediaBundle(id) ?? LOCAL_MEDIA_PRODUCT_BUNDLES.find(runs);
  // The chosen workflow goes before the default of the bundle, so a product with several modes is
  // judged by the mode in use.
  const workflowId = chosen || bundle?.workflowId || '';
  const binding = resolvedWorkflowBinding(workflowId);
  // A bundle of another kind doesn't count: a video product asked for as an image gives undefined,
  // as does a workflow without a binding.
  return bundle?.kind === kind && binding ? { workflowId, binding, bundle } : undefined;
}

/**
 * Offers of the bundle's settings only what the binding can pass on to the graph. A video workflow
 * that takes 'width' and 'height' but not 'length' keeps its ratios and loses its duration.
 */
function shippedCapabilities(
  kind: CloudMediaKind,
  { binding, bundle }: ShippedWorkflow,
): MediaControlCapabilities {
  const { ratios, duration, enableAudio } = (bundle.capabilities ?? {}) as MediaControlCapabilities;
  const takes = (input: string) => (binding.inputs ?? []).some(({ value }) => value === input);
  const controls = (binding.controls ?? []).map(({ control }) => control);
  return withoutAbsent({
    controls: controls.length > 0 ? controls : undefined,
    ratios: takes('width') && takes('height') ? ratios : undefined,
    duration: kind === 'video' && takes('length') ? duration : undefined,
    enableAudio: kind === 'video' ? enableAudio : undefined,
  });
}

/** The same, once the workflow is proved to be the reviewed one, with its files in place. */
export function reviewedWorkflowCapabilities(
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
  detail: unknown,
  models: readonly LocalModelRecord[],
): MediaControlCapabilities | undefined {
  // Two ways to say no: undefined for a workflow that isn't shipped, so the caller goes on to read
  // its graph, and an error for a shipped one that fails a check.
  const shipped = shippedWorkflow(kind, option);
  if (!shipped) return undefined;
  const { workflowId, binding, bundle } = shipped;
  const workflow = objectOf(detail);
  checkWorkflowInputBindings(workflow.graph, binding);
  const { workflows } = FROZEN_COMFY_MANIFEST;
  // Asks for an own property, so an id such as 'constructor' can't find something inherited.
  const reviewed = Object.hasOwn(workflows, workflowId) ? workflows[workflowId] : undefined;
  const isReviewed =
    workflow.id === workflowId &&
    workflow.source === 'bundled' &&
    workflow.format === 'api' &&
    workflow.executable === true &&
    workflow.agent_enabled === true &&
    reviewed?.sha256 === workflow.source_sha256;
  // `reviewed` is tested by itself as well: without an entry in the manifest, an absent hash on
  // both sides would compare as equal.
  if (!reviewed || !isReviewed) throw new Error('MEDIA_REVIEWED_WORKFLOW_SOURCE_MISMATCH');
  // A model may be known by its name or by either path. All three go through `weightFileName`, and
  // so do the required names below; both sides must keep the same form to match.
  const present = new Set(
    models.flatMap(({ name, relativePath, filePath }) =>
      [name, relativePath, filePath].map((each) => weightFileName(textOf(each))),
    ),
  );
  // Which files of an open folder there are, only the running ComfyUI knows.
  const required = bundle.dependencies.filter((name) => !isAnyModelFile(name));
  // One missing file is enough to refuse the whole workflow. A bundle that requires none passes
  // with an empty list of models.
  if (!required.every((name) => present.has(weightFileName(name)))) {
    throw new Error('MEDIA_REVIEWED_MODEL_DEPENDENCY_MISSING');
  }
  const { id, providerId } = option;
  // Leaves out the option's own `capabilities`, so the answer can't be taken from them, and passes
  // the resolved workflow id, so the lookup ends at the workflow that was just checked.
  return providerMediaCapabilities(kind, { id, providerId, workflowId });
}
