// Whether what was read back of a model proves that it can be used. What an agent says about it doesn't count.
import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import {
  equalJson,
  isDigest,
  isNonEmptyText,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { validateAudioCapabilities } from '../../../config/contracts/models/audio-controls.ts';
import { validateMediaCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type { ModelAutoAdaptationRequest } from '../../model-routes/model-adaptation.ts';

/** With the weight that a repair must have kept. */
export type ProvenRequest = ModelAutoAdaptationRequest & {
  /**
   * Compared by keepsPrimary with what was read back; empty modelIds mean that only the artifact
   * is held to.
   */
  readonly repairPrimary?: { readonly artifactId: string; readonly modelIds: readonly string[] };
};

const PLUGIN = 'model-adapters';
const REGISTER = 'model.adapter_register';
const MAX_ID = 128;
/**
 * A parameter proof counts only if its consumption is one of these; isConsumed turns down anything
 * else.
 */
const CONSUMED: readonly unknown[] = ['literal', 'derived-frames', 'template-selection'];
const KINDS: readonly unknown[] = ['image', 'video', 'audio', '3d'];

const isId = (value: unknown): value is string => isNonEmptyText(value) && isTextUpTo(value, MAX_ID);
/**
 * Without a wanted kind, whatever was read fits.
 */
const fitsKind = (wanted: string | undefined, kind: unknown) => wanted === undefined || wanted === kind;

/**
 * Judges what readProductAdaptationState builds, in three steps: the product as it is set up, then
 * the weight and the parameters that had to be kept, then the compiled run where a mode was
 * selected.
 */
export function isProductAdaptationProven(request: ProvenRequest, given: unknown): boolean {
  const { productId, kind, selection, diagnostic, repairPrimary } = request;
  const read = objectOf(given);
  const { loraModelId, parameterIntent } = diagnostic ?? {};
  // An empty list passes, since every holds for no elements: a product without dependencies, or
  // one whose weights weren't looked at, isn't held back. One status that differs fails the whole
  // list.
  const all = (statuses: unknown, wanted: string) => listOf(statuses).every((status) => status === wanted);
  const isReady =
    (!loraModelId || read.compatibleLoraModelId === loraModelId) &&
    isNonEmptyText(productId) &&
    read.productId === productId &&
    fitsKind(kind, read.kind) &&
    read.capabilitySource === 'model-product-configuration' &&
    read.configurationStatus === 'valid' &&
    isDigest(read.configurationDigest) &&
    read.productStatus === 'indexed' &&
    read.primaryStatus === 'indexed' &&
    all(read.dependencyStatuses, 'indexed') &&
    all(read.weightStatuses, 'matched') &&
    listOf(read.modeIds).length > 0 &&
    isNonEmptyText(read.executionProfileId) &&
    isNonEmptyText(read.adapterId) &&
    read.runtimeVerified === false;
  if (!isReady || !keepsPrimary(repairPrimary, read)) return false;
  // Parameter proofs come from compiling a selection, so an intent without a selection can't be
  // proven and fails.
  if (parameterIntent && !(selection && isConsumed(parameterIntent, read.parameterProof))) return false;
  // Without a selection the set-up alone decides. With one, the compiled run must be of that very
  // mode, not just of the same product.
  return selection === undefined || (isCompiled(read) && read.compiledModeId === selection.modeId);
}

/**
 * Ties the compiled run to the product and the configuration digest of the same readback, so a run
 * compiled from another configuration doesn't count.
 */
const isCompiled = (read: JsonObject): boolean =>
  read.compiledProductId === read.productId &&
  read.compiledConfigurationDigest === read.configurationDigest &&
  isDigest(read.executionDigest);

function keepsPrimary(wanted: ProvenRequest['repairPrimary'], read: JsonObject): boolean {
  if (!wanted) return true;
  // Sorted on both sides, so ['b', 'a'] equals ['a', 'b']. Repeated ids still count: ['a', 'a']
  // differs from ['a'].
  const sorted = (ids: readonly unknown[]) => ids.map(String).toSorted();
  return (
    read.primaryArtifactId === wanted.artifactId &&
    (wanted.modelIds.length === 0 || equalJson(sorted(listOf(read.primaryModelIds)), sorted(wanted.modelIds)))
  );
}

/** Each value has exactly one proof that the run would use it. */
function isConsumed(intent: Readonly<Record<string, unknown>>, given: unknown): boolean {
  const proofs = listOf(given).map(objectOf);
  const fields = Object.entries(intent);
  // The equal count shuts out proofs of fields that nobody asked for, but isn't enough alone. For
  // { steps: 20, cfg: 7 }, two proofs of steps have the right count, yet steps then has one too
  // many and cfg has none.
  return (
    proofs.length === fields.length &&
    fields.every(([field, value]) => {
      const [proof, ...more] = proofs.filter((each) => each.field === field);
      const { controlId, consumption, value: used } = objectOf(proof);
      return (
        more.length === 0 && used === value && isNonEmptyText(controlId) && CONSUMED.includes(consumption)
      );
    })
  );
}

/** The adapter that was registered last, by the host's own receipt. */
export function lastRegisteredAdapterId(
  results: readonly ControllerToolResult[],
  kind?: string,
): string | undefined {
  // Goes from the end, since the last registration wins. One that doesn't qualify is passed over
  // and the search goes on to older ones: after a good 'a' and then a 'b' of the wrong kind, the
  // answer is 'a'.
  for (const { method, status, data, actionId } of results.toReversed()) {
    if (method !== REGISTER || status !== 'succeeded') continue;
    const { ok, adapter, hostReceipt } = objectOf(data);
    const { id, kind: own } = objectOf(adapter);
    if (ok === true && isId(id) && fitsKind(kind, own) && isHostReceipt(hostReceipt, method, actionId)) {
      return id;
    }
  }
  return undefined;
}

/**
 * Restoring a checkpoint relies on this too, so the caller names the method, while the plugin is
 * fixed.
 */
export function isHostReceipt(given: unknown, method: string, actionId: string | undefined): boolean {
  const receipt = objectOf(given);
  // The actionId must be a text before it is compared; otherwise a receipt and a call that both
  // lack one would match as undefined.
  return (
    receipt.type === 'host-authority' &&
    receipt.method === method &&
    receipt.pluginId === PLUGIN &&
    receipt.acknowledged === true &&
    isId(receipt.invocationId) &&
    isNonEmptyText(actionId) &&
    receipt.actionId === actionId
  );
}

export function isModelAdaptationVerified(
  request: ProvenRequest,
  registeredAdapterId: string | undefined,
  read: unknown,
): boolean {
  // The readback comes in as unknown, so whatever throws while it is examined counts as not
  // verified instead of reaching the caller.
  try {
    return isVerified(request, registeredAdapterId, objectOf(read));
  } catch {
    return false;
  }
}

/**
 * The branches stand in the same order as in readModelAdaptationState: a failed node before a
 * product, a product before ComfyUI. If one order changes, the other must too, or a readback is
 * judged by the rules of another source.
 */
function isVerified(request: ProvenRequest, registered: string | undefined, read: JsonObject): boolean {
  const { nodeFailure, productId, providerId, modelId, workflowId, kind } = request;
  if (nodeFailure) {
    // What may have run, or cost money, is never made good by other settings.
    const isSame =
      nodeFailure.phase === 'preparation' &&
      read.nodeRepairVerified === true &&
      read.originalModelId === modelId &&
      read.nodeId === nodeFailure.nodeId &&
      read.operation === nodeFailure.operation;
    if (!isSame) return false;
    // A failed node that was read back from another source goes on to the adapter checks below.
    if (read.capabilitySource === 'model-product-configuration') {
      // The card's own settings were compiled here, not the request's selection, so selection and
      // diagnostic are left out. That also skips the check of the compiled run, which is why
      // isCompiled is asked separately. A repairPrimary stays in rest and still has to be kept.
      const { diagnostic: _, selection: __, ...rest } = request;
      return (
        isProductAdaptationProven({ ...rest, productId: String(read.productId) }, read) && isCompiled(read)
      );
    }
  } else if (productId) return isProductAdaptationProven(request, read);
  else if (providerId === 'comfyui') {
    return (
      isNonEmptyText(workflowId) &&
      read.modelId === modelId &&
      read.workflowId === workflowId &&
      read.capabilitySource === 'workflow-object-info' &&
      KINDS.includes(read.kind) &&
      fitsKind(kind, read.kind) &&
      areCapabilities(read.capabilities, String(read.kind))
    );
  }
  // Where no registration is known, any well-formed adapter id will do; otherwise it must be the
  // registered one.
  const isOwnAdapter = (id: unknown) => isId(id) && (registered === undefined || id === registered);
  if (read.schema === 'fabrio.audio-voice-catalog.v1') {
    return (
      fitsKind(kind, 'audio') &&
      read.modelId === modelId &&
      isOwnAdapter(read.adapterId) &&
      read.source === 'runtime-metadata' &&
      read.status === 'ready' &&
      areCapabilities(read.capabilities, 'audio')
    );
  }
  // Audio is refused here although KINDS has it: it can only be proven by the voice catalogue
  // above.
  const found = objectOf(read.compatibility);
  return (
    (read.modelId === modelId || objectOf(read.model).id === modelId) &&
    found.capabilitySource === 'runtime-metadata' &&
    found.kind !== 'audio' &&
    KINDS.includes(found.kind) &&
    fitsKind(kind, found.kind) &&
    found.status === 'runtime-configured' &&
    isOwnAdapter(found.adapterId) &&
    areCapabilities(found.capabilities, String(found.kind))
  );
}

/**
 * A validator answers undefined for what it refuses. The cast relies on the callers, which check a
 * kind from the readback against KINDS earlier in the same chain.
 */
const areCapabilities = (given: unknown, kind: string): boolean =>
  (kind === 'audio' ? validateAudioCapabilities(given) : validateMediaCapabilities(given, kind as never)) !==
  undefined;
