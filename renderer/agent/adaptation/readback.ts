// What a model is like by the workspace's own account, before an agent works on it and after that. Nothing here changes anything.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { loraFits } from '../../../config/contracts/models/lora-choices.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type { CapabilityProfile } from '../../../config/contracts/models/model-product.ts';
import {
  applyModelParameterIntent,
  controlsOfMode,
} from '../../../config/contracts/models/parameter-intent.ts';
import {
  type ModelParameterProof,
  proveModelParameterIntent,
} from '../../../config/contracts/models/parameter-proofs.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { collectConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import { placeReferences } from '../../media-actions/inputs/bind-connected-inputs.ts';
import { resolveRepairedNodeTarget } from '../../media-actions/products/route-repair.ts';
import { generationInputs } from '../../media-generation/roads/input-slots.ts';
import {
  dropModelCapabilityCaches,
  loadModelMediaCapabilities,
} from '../../model-routes/capabilities/load-capabilities.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import type { ModelAutoAdaptationRequest } from '../../model-routes/model-adaptation.ts';

export interface ProductAdaptationReadback {
  readonly productId: string;
  readonly kind: string;
  readonly primaryArtifactId: string;
  readonly primaryModelIds: readonly string[];
  readonly configurationStatus: string;
  /**
   * Optional here, but without a digest isProductAdaptationProven fails.
   */
  readonly configurationDigest?: string;
  readonly productStatus: string;
  readonly primaryStatus: string;
  readonly dependencyStatuses: readonly string[];
  /** Empty while no weights were looked at. */
  readonly weightStatuses: readonly string[];
  readonly modeIds: readonly string[];
  readonly executionProfileId: string;
  readonly adapterId: string;
  readonly capabilitySource: 'model-product-configuration';
  /**
   * Nothing is run for this readback, so the type allows no other value, and the proof asks for
   * exactly false.
   */
  readonly runtimeVerified: false;
  /**
   * Set only when exactly one indexed LoRA with this model id fits the product.
   */
  readonly compatibleLoraModelId?: string;
  /**
   * This and the next three fields are taken from the compiled run, and are there only if a
   * selection was given.
   */
  readonly compiledProductId?: string;
  readonly compiledModeId?: string;
  readonly compiledConfigurationDigest?: string;
  readonly executionDigest?: string;
  readonly parameterProof?: readonly ModelParameterProof[];
}

type Backend = LocalBackend;
type Request = ModelAutoAdaptationRequest;

/** Nothing where there is nothing to read, which proves nothing. */
export async function readModelAdaptationState(backend: Backend, request: Request): Promise<unknown> {
  // The order decides which account is read, and isVerified follows the same one. A request with
  // both a failed node and a product is read as the node's repair.
  const { nodeFailure, productId, providerId, workflowId, modelId, kind, selection, diagnostic } = request;
  if (nodeFailure) return readNodeRepairState(backend, request);
  if (productId) return readProductAdaptationState(backend, productId, selection, diagnostic);
  if (providerId === 'comfyui') {
    if (!workflowId) throw failure('MODEL_AUTO_ADAPTATION_COMFY_WORKFLOW_REQUIRED');
    return readWorkflowState(backend, request);
  }
  const inspected = await backend.modelAdapterInspect({ modelId });
  // Either side can say that it is audio: the inspected adapter or the request. Voices have a
  // catalogue of their own, and isVerified knows that by its schema.
  const isSound = inspected?.compatibility?.kind === 'audio' || kind === 'audio';
  return isSound ? backend.audioVoiceCatalog({ modelId }) : inspected;
}

/** The nodes of a running ComfyUI tell what its workflow takes. */
async function readWorkflowState(
  backend: Backend,
  { modelId, workflowId, kind = 'image' }: Request,
): Promise<unknown> {
  // Dropped first, or an answer cached before the agent's work could be taken for the state after
  // it.
  dropModelCapabilityCaches(backend);
  const option = { id: modelId, providerId: 'comfyui', workflowId: workflowId! };
  const { caps } = await loadModelMediaCapabilities(backend, kind, option).pending;
  // Without capabilities there is no record at all, so the ids copied from the request never stand
  // alone. A request without a kind is read as an image.
  return caps && { modelId, workflowId, kind, capabilitySource: 'workflow-object-info', capabilities: caps };
}

export async function readProductAdaptationState(
  backend: Backend,
  productId: string,
  selection?: ModelProductSelection,
  { loraModelId, parameterIntent }: Partial<NonNullable<Request['diagnostic']>> = {},
): Promise<ProductAdaptationReadback | undefined> {
  // The catalogue is asked for this one product, but the product is still looked up by its id, as
  // the answer may lack it.
  const registry = (await backend.modelCatalog(undefined, { productId }))?.productRegistry;
  const product = registry?.products.find(({ id }) => id === productId);
  // Because of this, a readback that is returned has a configurationStatus of 'valid'; a broken
  // registry gives nothing instead.
  if (registry?.status !== 'valid' || !product) return undefined;
  const target = { productId, executionProfileId: product.executionProfileId };
  // A LoRA fits if it is indexed, goes by the wanted model id, and suits both the product and its
  // execution profile.
  const fitting = registry.loras.filter(
    (each) =>
      each.availability.status === 'indexed' &&
      each.availability.modelIds.includes(loraModelId ?? '') &&
      loraFits(each, target),
  );
  const [lora] = fitting;
  // Exactly one must fit. With two, it would be open which of them the model id means, so nothing
  // is proven.
  if (loraModelId && (!lora || fitting.length > 1)) return undefined;

  let compiled: JsonObject | undefined;
  let parameterProof: ModelParameterProof[] | undefined;
  if (selection) {
    // A selection that can't be compiled can't be proven, so the whole readback is given up rather
    // than returned without its compiled fields.
    if (!backend.offers('modelProductCompile')) return undefined;
    const { capabilityProfile: profile, defaultLoras } = product;
    // The intent is worked into the parameters before compiling, so that the proof further down
    // speaks of a run that was asked for those values.
    const { parameters } = parameterIntent
      ? applyModelParameterIntent(profile, selection.modeId, selection.parameters, parameterIntent)
      : selection;
    // Only an absent list falls back to the product's defaults; a selection with an empty list
    // stays without LoRAs.
    const loras = selection.loras ?? defaultLoras.map((id) => ({ id }));
    // The digest of the registry just read goes along, and isCompiled compares it with the digest
    // in the snapshot. The wanted LoRA is taken out and put at the end, so it is there once: [b,
    // a] with b wanted becomes [a, b], and b then carries only its id.
    const wanted = {
      ...withPlaceholders(profile, { ...selection, parameters }),
      expectedConfigurationDigest: registry.configurationDigest,
      ...(lora && loraModelId && { loras: [...loras.filter(({ id }) => id !== lora.id), { id: lora.id }] }),
    };
    compiled = objectOf(await backend.modelProductCompile(wanted));
    if (parameterIntent) {
      parameterProof = proveModelParameterIntent(
        product as never,
        selection as never,
        parameterIntent,
        compiled as never,
      );
    }
  }
  // If a compiled answer lacks one of these fields, String makes it the text 'undefined', which
  // then fails the comparison with the product, the mode or the digest.
  const snapshot = objectOf(compiled?.executionSnapshot);
  // Weights that weren't inspected are left out of weightStatuses: ['matched', 'not-inspected']
  // becomes ['matched'] and passes the proof, while a file with any other status stays in the list
  // and fails it.
  return {
    productId,
    kind: product.nodeKind,
    primaryArtifactId: product.primaryArtifactId,
    primaryModelIds: product.primary.modelIds,
    configurationStatus: registry.status,
    ...(registry.configurationDigest && { configurationDigest: registry.configurationDigest }),
    productStatus: product.status,
    primaryStatus: product.primary.status,
    dependencyStatuses: product.dependencies.map(({ status }) => status),
    weightStatuses: (product.weightInspection?.files ?? [])
      .map(({ status }) => status)
      .filter((status) => status !== 'not-inspected'),
    modeIds: product.capabilityProfile.modes.map(({ id }) => id),
    executionProfileId: product.executionProfile.id,
    adapterId: product.executionProfile.adapterId,
    capabilitySource: 'model-product-configuration',
    runtimeVerified: false,
    ...(loraModelId && { compatibleLoraModelId: loraModelId }),
    ...(compiled && {
      compiledProductId: String(snapshot.productId),
      compiledModeId: String(snapshot.modeId),
      compiledConfigurationDigest: String(snapshot.configurationDigest),
      executionDigest: String(compiled.executionDigest),
    }),
    ...(parameterProof && { parameterProof }),
  };
}

/** What a card hands on only when it generates: its words, and what is connected to it. */
function withPlaceholders(
  profile: CapabilityProfile,
  selection: ModelProductSelection,
): ModelProductSelection {
  const { modeId, parameters, inputs: given = [] } = selection;
  // Only a required text control without a default and without a value is open. What the selection
  // or an intent has already filled is therefore never overwritten, and controls of other types
  // are left as they are.
  const isOpen = ({ id, type, required, default: usual }: ModelControl) =>
    required === true && type === 'string' && usual === undefined && !parameters[id];
  const words = controlsOfMode(profile, modeId)
    .filter(isOpen)
    .map(({ id }) => [id, 'A test.']);
  // A mode that the profile doesn't have gives no slots, and so no placeholders.
  const slots = profile.modes.find(({ id }) => id === modeId)?.inputs ?? [];
  // A slot that was given anything is left alone, even below its minimum. Otherwise the minimum is
  // filled: slot 'image' with a minimum of 2 gets the sources 'image-0' and 'image-1', and a
  // minimum of 0 gets none.
  const inputs = slots.flatMap(({ id: inputId, kind, role, minimum }) =>
    given.some((each) => each.inputId === inputId)
      ? []
      : Array.from({ length: minimum }, (_, index) => {
          return { inputId, kind, role, sourceNodeId: `${inputId}-${index}` };
        }),
  );
  // With neither given inputs nor placeholders, no inputs list is added to the selection.
  return {
    ...selection,
    parameters: { ...parameters, ...Object.fromEntries(words) },
    ...(given.length + inputs.length > 0 && { inputs: [...given, ...inputs] }),
  };
}

/** Of the card whose generation has failed, with what is connected to it now. */
export async function readNodeRepairState(backend: Backend, request: Request): Promise<unknown> {
  const { projectId, nodeFailure, kind, modelId, providerId, workflowId } = request;
  if (!nodeFailure || !projectId) return undefined;
  const { nodeId, operation } = nodeFailure;
  // The project is opened afresh, so the card is judged by its present settings and connections,
  // not by those it had when it failed.
  const { document } = await backend.projectOpen({ projectId });
  const node = nodesById(document).get(nodeId);
  if (!node || mediaKindOfNode(node) !== kind) return undefined;
  const own = resolveNodeMediaRoute(node, objectOf(document.settings), kind);
  const asked = { kind: kind!, operation, node, ...(own && { route: own }) };
  // The card may still name a ComfyUI model other than the one being repaired. Then the repaired
  // target is looked up, and both its route and its node are used from here on; otherwise the
  // card's own are.
  const isOlder = own?.modelId !== modelId && own?.providerId === 'comfyui';
  const { route, node: aimed } = isOlder ? await resolveRepairedNodeTarget(backend, asked) : asked;
  // All three must agree with the request. A workflowId that is absent on both sides counts as
  // equal.
  const isSame =
    route?.modelId === modelId && route.providerId === providerId && route.workflowId === workflowId;
  if (!route || !isSame) return undefined;

  const { references } = collectConnectedMediaInputs(document, nodeId);
  const inputs = await generationInputs(backend, { node: aimed, operation, route }, references);
  // If something connected finds no slot, the repaired model couldn't take what this card hands
  // it, so the repair isn't shown to work.
  if (placeReferences(inputs.slots, inputs.references).left.length > 0) return undefined;
  // Made here, but handed out only by the returns below, after the checks of each route have
  // passed too. isVerified compares these fields with the request.
  const proof = { originalModelId: modelId, nodeId, operation, nodeRepairVerified: true } as const;
  // A ComfyUI route is proven through its product, compiled with the mode that the card itself has
  // chosen. Without a product or a mode there is nothing to compile.
  if (route.providerId === 'comfyui') {
    const { mediaProductSelection: selection } = dataOf(aimed);
    if (!route.productId || !selection?.modeId) return undefined;
    const found = await readProductAdaptationState(
      backend,
      route.productId,
      selection as ModelProductSelection,
    );
    return found && { ...found, ...proof };
  }
  const inspected = await backend.modelAdapterInspect({ modelId });
  // The adapter must offer the very operation that failed; that it can be used for something else
  // is not enough.
  if (!inspected?.compatibility?.operations?.includes(operation)) return undefined;
  const found = kind === 'audio' ? await backend.audioVoiceCatalog({ modelId }) : inspected;
  // The proof is spread last, so a field of the same name in the account can't replace it.
  return { ...objectOf(found), ...proof };
}
