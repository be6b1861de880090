// Finds out what a model accepts whose settings are declared nowhere in the page: from its workflow, or from its worker.
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { openModelInputs } from '../../../config/contracts/comfy/open-model-file.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { validateAudioCapabilities } from '../../../config/contracts/models/audio-controls.ts';
import {
  type MediaControlCapabilities,
  validateMediaCapabilities,
} from '../../../config/contracts/models/media-controls.ts';
import { localMediaBundle } from '../../media-actions/workflows/media-product-bundles.ts';
import { modelFileControls } from '../../media-actions/workflows/model-file-controls.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import { loadAudioVoiceCatalog } from '../catalog/voice-catalogs.ts';
import { comfyNodesAge, forgetComfyReadings, readComfyNodes } from '../comfy-nodes.ts';
import type { NodeFieldCapabilities } from './capability-controls.ts';
import {
  type ModelOptionIdentity,
  reviewedWorkflowCapabilities,
  shippedWorkflow,
} from './model-capabilities.ts';
import {
  nodeTypesOf,
  type WorkflowParameterBinding,
  workflowParameterBinding,
  workflowSizeControls,
} from './workflow-parameters.ts';

/**
 * Narrowed to the calls made here, so an object with just these methods will do. Some calls are
 * asked about with `offers` before they are made.
 */
export type CapabilityBackend = Pick<
  LocalBackend,
  | 'offers'
  | 'workflowDetail'
  | 'comfyProxyRequest'
  | 'comfyConnectionRead'
  | 'comfyState'
  | 'modelCatalog'
  | 'modelAdapterInspect'
  | 'audioVoiceCatalog'
>;

/** Empty when nothing could be learned. */
export interface ModelCapabilityResult {
  readonly caps?: NodeFieldCapabilities;
  /**
   * Filled only for models of the local adapter; left out where the source names no operations.
   */
  readonly operations?: readonly string[];
  /**
   * Comes without `caps`. 'metadata-missing' says that the inspection asks for an adapter;
   * 'legacy-adapter' says that an adapter is configured but its settings don't come from runtime
   * metadata.
   */
  readonly adaptation?: 'metadata-missing' | 'legacy-adapter';
  /** Only a running ComfyUI tells the rest. */
  readonly isPartial?: true;
}

/**
 * One read of one model, shared by all who ask for the same key. `pending` never rejects; `value`
 * is set once it settles, so that `knownModelCapabilities` can answer without waiting.
 */
export interface CapabilityEntry {
  pending: Promise<ModelCapabilityResult>;
  value?: ModelCapabilityResult;
  /** How old what ComfyUI tells was when it was asked. */
  age: number;
  /** Of that age, for all who show the model. */
  renewal?: Promise<ModelCapabilityResult | undefined>;
}

export interface LoadedWorkflowParameters {
  readonly binding: WorkflowParameterBinding;
  readonly graph: unknown;
  readonly serviceId?: string;
}

interface Caches {
  readonly capabilities: Map<string, CapabilityEntry>;
  /** While they are read. */
  readonly workflows: Map<string, Promise<unknown>>;
}

/**
 * Weak keys: the caches of a backend go when the backend object itself does.
 */
const cachesByBackend = new WeakMap<object, Caches>();

function cachesOf(backend: object): Caches {
  let caches = cachesByBackend.get(backend);
  if (!caches) {
    caches = { capabilities: new Map(), workflows: new Map() };
    cachesByBackend.set(backend, caches);
  }
  return caches;
}

/**
 * A read that is under way goes on with the old maps, so what it finds can't land in the new ones.
 */
export function dropModelCapabilityCaches(backend: object): void {
  cachesByBackend.delete(backend);
  forgetComfyReadings(backend);
}

/**
 * The workflow chosen in the menu wins; a product named without one falls back to the workflow of
 * its bundle. Empty for a model that has neither.
 */
export const modelWorkflowId = ({ id, workflowId }: Pick<ModelOptionIdentity, 'id' | 'workflowId'>): string =>
  workflowId || localMediaBundle(id)?.workflowId || '';

/**
 * The resolved workflow is part of the key: a product named alone and the same product named with
 * its default workflow share one entry, while another workflow of that product gets its own. As a
 * JSON list, parts that contain separators can't run together.
 */
const keyOf = (kind: CloudMediaKind, option: ModelOptionIdentity): string =>
  JSON.stringify([kind, option.providerId, option.id, modelWorkflowId(option)]);

/**
 * Reads the graph of a workflow, asks ComfyUI about just the node types in it, and joins both into
 * controls. A `graph` given by the caller spares the read of the workflow. Rejects where the
 * backend lacks the calls or where no ComfyUI is chosen; `findCapabilities` counts on that to fall
 * back.
 */
export async function loadWorkflowParameterBinding(
  backend: CapabilityBackend,
  workflowId: string,
  options: { readonly serviceId?: string; readonly graph?: unknown; readonly fresh?: boolean } = {},
): Promise<LoadedWorkflowParameters> {
  if (!backend.offers('workflowDetail', 'comfyProxyRequest')) throw failure('workflow_settings_unavailable');
  const { graph: given, fresh = false } = options;
  const connection = options.serviceId
    ? { serviceId: options.serviceId }
    : objectOf(await backend.comfyConnectionRead());
  // Applies only to the connection read from the backend: the object made from a given `serviceId`
  // has no mode, so a caller who names the service gets past this.
  if ('inferenceServiceMode' in connection && connection.inferenceServiceMode === 'local-adapter') {
    throw failure('comfy_not_chosen');
  }
  const serviceId = textOf(connection.serviceId) || undefined;
  // Has to come before the reads below: otherwise the workflow could still be taken from a read
  // that began earlier.
  if (fresh) {
    cachesOf(backend).workflows.delete(workflowId);
    forgetComfyReadings(backend);
  }
  const graph = given ?? (await readWorkflow(backend, workflowId)).graph;
  // Sorted, so the order of nodes in the graph makes no difference to what is asked.
  const nodeTypes = nodeTypesOf(graph).sort();
  const { nodes, serviceId: answered } = await readComfyNodes(backend, {
    ...(serviceId && { serviceId }),
    nodeTypes,
  });
  return {
    binding: workflowParameterBinding(graph, nodes),
    graph,
    ...(answered && { serviceId: answered }),
  };
}

/** Shared while it is read, not kept. */
async function readWorkflow(backend: CapabilityBackend, workflowId: string): Promise<JsonObject> {
  const { workflows } = cachesOf(backend);
  // Callers who come while a read is under way join it instead of starting a second one.
  const pending = workflows.get(workflowId) ?? backend.workflowDetail({ id: workflowId, includeGraph: true });
  workflows.set(workflowId, pending);
  // Removes only its own promise: after a `fresh` call another read may stand under the same id,
  // and that one must stay.
  const forget = () => workflows.get(workflowId) === pending && workflows.delete(workflowId);
  // Given for both outcomes, so a failed read is forgotten too and this side chain leaves no
  // unhandled rejection. The failure itself reaches the caller through the `await` below.
  pending.then(forget, forget);
  return objectOf(await pending);
}

/**
 * Answers at once and starts nothing. Undefined means never asked, still being read, or dropped
 * after a failure or a partial answer; an empty object means that the model was asked and told of
 * no settings.
 */
export const knownModelCapabilities = (
  backend: object,
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
): ModelCapabilityResult | undefined =>
  cachesByBackend.get(backend)?.capabilities.get(keyOf(kind, option))?.value;

/** Never fails. */
export function loadModelMediaCapabilities(
  backend: CapabilityBackend,
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
  models?: readonly LocalModelRecord[],
): CapabilityEntry {
  const { capabilities } = cachesOf(backend);
  const key = keyOf(kind, option);
  const known = capabilities.get(key);
  // Also returned while still pending. `models` is then ignored, since the first caller's read
  // already settled what is looked at.
  if (known) return known;
  // The callbacks below run only after this statement has finished, so `entry` is set, and stands
  // in the map, by the time they compare it. `age` is taken before the read: if the nodes change
  // meanwhile, the entry counts as old and is renewed.
  const entry: CapabilityEntry = {
    age: comfyNodesAge(),
    pending: Promise.resolve()
      .then(() => findCapabilities(backend, kind, option, models))
      .catch((): ModelCapabilityResult => {
        // ComfyUI may run by the time that somebody asks again.
        if (capabilities.get(key) === entry) capabilities.delete(key);
        // The caller still gets an empty result, but the entry has left the map. That is how
        // `knownModelCapabilities` tells a failure from a model without settings.
        return {};
      })
      .then((value) => {
        entry.value = value;
        // Whoever holds this entry may show the partial answer, yet the next one to ask reads
        // again and can get the rest.
        if (value.isPartial && capabilities.get(key) === entry) capabilities.delete(key);
        return value;
      }),
  };
  capabilities.set(key, entry);
  return entry;
}

/**
 * What a model takes by now, where its ComfyUI may tell something else than when it was asked. Nothing where it tells the same, or
 * rests: what is known stays.
 */
export async function renewedModelCapabilities(
  backend: CapabilityBackend,
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
): Promise<ModelCapabilityResult | undefined> {
  const entry = cachesOf(backend).capabilities.get(keyOf(kind, option));
  // Nothing to renew while the first read is under way, or when its answer wasn't kept.
  if (!entry?.value) return undefined;
  // `renew` moves `entry.age` on before its first wait, so one renewal serves an age. With an
  // entry of age 3 and nodes of age 4, the first caller starts it and sets 4; a second caller
  // finds 4 on both sides and gets the same promise.
  if (entry.age !== comfyNodesAge()) entry.renewal = renew(entry, backend, kind, option);
  return entry.renewal;
}

async function renew(
  entry: CapabilityEntry,
  backend: CapabilityBackend,
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
): Promise<ModelCapabilityResult | undefined> {
  const before = entry.age;
  entry.age = comfyNodesAge();
  const value = await findCapabilities(backend, kind, option, undefined).catch(() => undefined);
  // A failed, empty or partial answer doesn't replace what is known: the settings on show would
  // vanish just because ComfyUI rests.
  if (!value?.caps || value.isPartial) {
    // ComfyUI may only just start: whoever looks next asks again.
    entry.age = before;
    return undefined;
  }
  if (JSON.stringify(value) === JSON.stringify(entry.value)) return undefined;
  // Replaced together with `value`, so that those who wait for `pending` and those who read
  // `value` see the same.
  entry.pending = Promise.resolve(value);
  entry.value = value;
  return value;
}

/**
 * Tries the sources by provider: a ComfyUI workflow, the voice catalog for local audio, then the
 * inspection of a local model. The way it ends matters to the cache: an empty result is kept as an
 * answer, while a rejection is dropped and asked again.
 */
async function findCapabilities(
  backend: CapabilityBackend,
  kind: CloudMediaKind,
  option: ModelOptionIdentity,
  models: readonly LocalModelRecord[] | undefined,
): Promise<ModelCapabilityResult> {
  const workflowId = modelWorkflowId(option);
  if (option.providerId === 'comfyui' && workflowId) {
    // The model catalog is read only for a shipped workflow, whose files have to be checked, and
    // only if the caller brought no models.
    const [detail, catalogued] = await Promise.all([
      backend.workflowDetail({ id: workflowId, includeGraph: true }),
      models ?? (shippedWorkflow(kind, option) && backend.modelCatalog().then((catalog) => catalog.models)),
    ]);
    // Throws for a shipped workflow that has been changed or lacks files. That ends the search:
    // its graph isn't read as if it were the user's own.
    const reviewed = reviewedWorkflowCapabilities(kind, option, detail, catalogued ?? []);
    const { graph } = objectOf(detail);
    if (reviewed) return withModelFiles(backend, graph as ComfyPromptGraph, reviewed);
    const read = async () => {
      if (!(await isComfyRunning(backend))) throw failure('comfy_runtime_not_ready');
      const { binding } = await loadWorkflowParameterBinding(backend, workflowId, { graph });
      return validated({ controls: binding.controls.map(({ control }) => control) }, kind);
    };
    // Without an answer from ComfyUI the graph alone may still yield size controls. They are
    // marked partial, so they aren't kept; with no such controls the original failure goes on.
    return read().catch((error) => {
      const controls = workflowSizeControls(graph);
      if (controls.length === 0) throw error;
      return { ...validated({ controls }, kind), isPartial: true };
    });
  }
  if (option.providerId === 'local-adapter' && kind === 'audio') {
    const { status, capabilities = {}, operations, voices } = await loadAudioVoiceCatalog(backend, option.id);
    if (status !== 'ready') return {};
    const { caps } = validated(capabilities, kind);
    // `caps` is set even when validation gave nothing, so a ready voice model counts as having
    // settings. `voices` appears only when there are some.
    return { caps: { ...caps, ...(voices.length > 0 && { voices }) }, ...(operations && { operations }) };
  }
  if (option.providerId === 'local-adapter' && backend.offers('modelAdapterInspect')) {
    const found = objectOf(await backend.modelAdapterInspect({ modelId: option.id }));
    const compatibility = objectOf(found.compatibility);
    // A model inspected as another kind tells nothing here: an image model asked for as video
    // gives an empty result.
    if (compatibility.kind !== kind) return {};
    if (compatibility.status === 'adapter-required') return { adaptation: 'metadata-missing' };
    if (compatibility.capabilitySource === 'runtime-metadata') {
      const operations = listOf(compatibility.operations) as string[];
      return { ...validated(compatibility.capabilities, kind), operations };
    }
    if (compatibility.status === 'runtime-configured' && compatibility.adapterId) {
      return { adaptation: 'legacy-adapter' };
    }
  }
  return {};
}

/** One that doesn't run tells nothing of its nodes. */
async function isComfyRunning(backend: CapabilityBackend): Promise<boolean> {
  // Where the backend can't tell the state, or leaves it out, ComfyUI counts as ready. A busy one
  // still answers, so it counts as running too.
  const { state = 'ready' } = backend.offers('comfyState') ? await backend.comfyState() : {};
  return state === 'ready' || state === 'busy';
}

/** A shipped workflow runs on the model that the user chooses among his own. */
async function withModelFiles(
  backend: CapabilityBackend,
  graph: ComfyPromptGraph,
  caps: MediaControlCapabilities,
): Promise<ModelCapabilityResult> {
  const nodeTypes = openModelInputs(graph).map(({ class_type }) => class_type);
  // No input is left open, so the declared settings are complete and ComfyUI needn't be asked.
  if (nodeTypes.length === 0) return { caps };
  const answer = (await isComfyRunning(backend))
    ? await readComfyNodes(backend, { nodeTypes }).catch(() => undefined)
    : undefined;
  // Built even without an answer about the nodes; the result is then partial and is asked for
  // again. The file controls go before the declared ones.
  const files = modelFileControls(graph, answer?.nodes);
  const controls = [...files.map(({ control }) => control), ...(caps.controls ?? [])];
  return { caps: { ...caps, controls }, ...(!answer && { isPartial: true }) };
}

/**
 * Settings that don't validate give an object without `caps`, not one with an undefined `caps`, so
 * spreading the result over others adds nothing.
 */
function validated(capabilities: unknown, kind: CloudMediaKind): ModelCapabilityResult {
  const caps =
    kind === 'audio'
      ? validateAudioCapabilities(capabilities)
      : validateMediaCapabilities(capabilities, kind);
  return caps ? { caps: caps as MediaControlCapabilities } : {};
}
