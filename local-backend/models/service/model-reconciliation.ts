// Makes speech models ready that lie in the model folders: looks for an installed Python that has their packages, and registers
// the adapter that runs them. Nobody has to set them up.
import { existsSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { configurationDefaults } from '../../../config/contracts/values/configuration-fields.ts';
import { parseCatalogJson, sha256 } from '../../files/catalog-files.ts';
import type { RuntimeCandidate, RuntimeCandidates } from '../../runtime/interpreters/runtime-candidates.ts';
import type { ModelAdapterRegistry } from '../adapters/adapter-registry.ts';
import type { AdapterResources } from '../adapters/adapter-resources.ts';
import { QWEN_TTS_CLONE_RUNTIME_SCHEMA } from '../adapters/qwen/clone-contract.ts';
import { INTERPRETER_FLAGS } from '../adapters/qwen/runtime-configuration.ts';
import { resolveSharedPythonWorker } from '../adapters/shared-workers.ts';
import type { ModelReconciliationResult, Reconcile } from '../catalogue/configuration-refresh.ts';
import type { ModelIndex } from './adapter-registration.ts';
import type { ModelAdapterService } from './model-adapter-service.ts';
import { type RuntimePreparation, runtimePreparations } from './shared-preparation.ts';

/**
 * Walks the model index, picks the models whose runtime can be set up here, and tries the
 * installed Pythons one after another until the adapter service accepts a registration. Two paths
 * lead there: one fills in a Qwen configuration, the other rewrites the runtime of a shared
 * adapter's manifest. A model that fails is noted under its id and the walk goes on. The ComfyUI
 * model paths are synced last, and the outcome of that sync is kept between calls, so an unchanged
 * catalogue isn't synced again.
 */
export interface ModelReconciliationOptions {
  readonly resources: AdapterResources;
  readonly registry: Pick<ModelAdapterRegistry, 'forCatalog'>;
  /** Asked for at each call, since it is built later. */
  service(): Pick<ModelAdapterService, 'reconcileModelBindings' | 'registerQwenRuntime' | 'register'>;
  /** The installed Pythons that have packages of ours. */
  runtimeCandidates(roots: readonly string[]): RuntimeCandidates | Promise<RuntimeCandidates>;
  /** Tells the managed ComfyUI where the models are. */
  syncComfyModelPaths?(roots: readonly string[], index: ModelIndex): Promise<unknown>;
}

interface Rejected {
  python: string;
  code: string;
}

/**
 * Tested against the whole message, so other words may stand around the code.
 */
const MISSING_PACKAGES = /KOKORO_DEPENDENCY_MISSING|KITTEN_DEPENDENCY_MISSING/;

export function createModelCatalogReconciliation(options: ModelReconciliationOptions): Reconcile {
  const { resources, registry, service, syncComfyModelPaths } = options;
  let syncBasis: string | undefined;
  let comfyModelPathsSync: unknown;

  return async function reconcile(
    roots,
    index,
    retryModelId,
    force = false,
  ): Promise<ModelReconciliationResult> {
    // Must finish before the registry is read below. If it fails, the whole call fails, since it
    // stands outside the catch for each model.
    await service().reconcileModelBindings(index);
    let candidates: Promise<readonly RuntimeCandidate[]> | undefined;
    // Searches at most once a call, and only when a model needs it. The promise itself is kept, so
    // a failed search isn't repeated either: each later model that asks in this call gets the same
    // failure.
    const findCandidates = () => {
      candidates ??= Promise.resolve(options.runtimeCandidates(roots)).then((found) => found.candidates);
      return candidates;
    };
    const failures = new Map<string, string>();
    const prepared = new Set<string>();
    const bindings = registry.forCatalog(index);
    const accepted = new Map(bindings.adapters().accepted.map((adapter) => [adapter.id, adapter]));
    const preparations = runtimePreparations(resources);
    for (const model of index) {
      // A retry narrows the preparation to one model, but the sync at the end still gets the whole
      // index.
      if (retryModelId !== undefined && model.id !== retryModelId) continue;
      const { status, familyId, adapterId, runtimeConfigurationSchema } = bindings.inspect(model);
      if (status === 'adapter-conflict') continue;
      const shared = preparations.get(familyId ?? '');
      // What counts as one preparation: the adapter for a shared family, the model's folder
      // otherwise. Two Qwen files in /models/a give the same key, so the second is skipped once
      // the first succeeded.
      const key = shared?.adapterId ?? dirname(model.filePath);
      if (prepared.has(key)) continue;
      // The two cases are opposites: Qwen is prepared only while no adapter is bound to the model,
      // a shared family only if its own adapter already is.
      const isQwen = runtimeConfigurationSchema === QWEN_TTS_CLONE_RUNTIME_SCHEMA && !adapterId;
      if (!isQwen && !(shared && adapterId === shared.adapterId)) continue;
      try {
        if (isQwen) await prepareQwen(model, index, await findCandidates());
        else await prepareShared(model, index, accepted.get(adapterId!), shared!, findCandidates);
        // Reached only on success. After a failure the next model with the same key tries again,
        // and its failure is noted under its own id.
        prepared.add(key);
      } catch (error) {
        failures.set(model.id, (error as Error).message);
      }
    }
    await sync(roots, index, force);
    // The sync outcome may stem from an earlier call, if this one had nothing new to sync. It is
    // left out until there has been a first attempt.
    return { failures, ...(comfyModelPathsSync !== undefined && { comfyModelPathsSync }) };
  };

  async function prepareQwen(
    model: ModelCatalogEntry,
    index: ModelIndex,
    candidates: readonly RuntimeCandidate[],
  ): Promise<void> {
    const { schema } = resources.qwen().contract;
    const rejected: Rejected[] = [];
    for (const { executable } of fitting(candidates, listOf(schema['x-runtime-discovery-packages']))) {
      const configuration = configurationDefaults(schema, {}, { requiredOnly: true });
      // The schema itself says which fields are filled from here: a field's source mark decides
      // whether it gets the model's folder or the Python under trial. Other fields keep their
      // defaults.
      for (const [name, property] of Object.entries(schema.properties)) {
        const { source } = objectOf((property as JsonObject)['x-ui']);
        if (source === 'selected-model-directory') configuration[name] = dirname(model.filePath);
        if (source === 'installed-python') configuration[name] = executable;
      }
      try {
        await service().registerQwenRuntime(configuration, { indexedModel: model, index });
        return;
      } catch (error) {
        const code = failureOf(error).code || (error as Error).message;
        // Only missing dependencies are a reason to try the next Python. Another failure ends the
        // search at once and becomes the model's failure.
        if (!code.startsWith('QWEN_TTS_DEPENDENCY_')) throw error;
        rejected.push({ python: executable, code });
      }
    }
    // Also reached when no Python had the listed packages; the list of rejected ones is then
    // empty.
    throw noneFits('QWEN_TTS_COMPATIBLE_PYTHON_MISSING', rejected);
  }

  async function prepareShared(
    model: ModelCatalogEntry,
    index: ModelIndex,
    adapter: AdapterManifest | undefined,
    { worker, packages }: RuntimePreparation,
    findCandidates: () => Promise<readonly RuntimeCandidate[]>,
  ): Promise<void> {
    // Without a manifest file there is nothing to rewrite. Returning quietly counts as prepared,
    // so the family's other models are skipped too.
    if (!adapter?.sourceFile) return;
    const bytes = readFileSync(adapter.sourceFile);
    const manifest = objectOf(parseCatalogJson(bytes));
    // Who wrote another runtime by hand has their own interpreter.
    if (objectOf(manifest.runtime).transport !== 'shared-python') return;
    const script = resolveSharedPythonWorker(worker, resources);
    if (!existsSync(script)) throw new Error('SHARED_AUDIO_INSTALLED_WORKER_UNAVAILABLE');
    // Taken from the very bytes that were parsed above, so digest and manifest describe the same
    // state of the file. Reading the file a second time could break that.
    const expectedSourceDigest = sha256(bytes);
    const rejected: Rejected[] = [];
    for (const { executable: command } of fitting(await findCandidates(), packages)) {
      const args = [...INTERPRETER_FLAGS, script];
      const runtime = { transport: 'stdio-json', engine: 'independent', command, args };
      try {
        const request = { expectedSourceDigest, prepareModelId: model.id, index };
        // The new runtime replaces the manifest's whole runtime object and isn't merged into it;
        // the other fields stay as they were.
        await service().register({ ...manifest, runtime }, request);
        return;
      } catch (error) {
        const { message } = error as Error;
        if (!MISSING_PACKAGES.test(message)) throw error;
        rejected.push({ python: command, code: message });
      }
    }
    // The managed ComfyUI's Python may already stand in its place.
    if (adapter.runtime.transport === 'stdio-json') return;
    throw noneFits('SHARED_AUDIO_COMPATIBLE_PYTHON_MISSING', rejected);
  }

  async function sync(roots: readonly string[], index: ModelIndex, force: boolean): Promise<void> {
    // Paths in their order make up the basis: a moved, added or reordered model leads to a new
    // sync, while a change to its other facts doesn't.
    const basis = JSON.stringify([roots, index.map(({ filePath }) => filePath)]);
    if (!syncComfyModelPaths || (!force && basis === syncBasis)) return;
    try {
      comfyModelPathsSync = await syncComfyModelPaths(roots, index);
      // Set only after success, so a failed sync is tried again at the next call even if nothing
      // changed.
      syncBasis = basis;
    } catch (error) {
      // A failed sync doesn't fail the reconciliation; its message travels in the result instead.
      comfyModelPathsSync = { skipped: (error as Error).message };
    }
  }
}

/**
 * Each needed package must be there. If none is needed, every candidate fits, in the order given.
 */
const fitting = (candidates: readonly RuntimeCandidate[], needed: readonly unknown[]) =>
  candidates.filter(({ packages }) => needed.every((name) => packages.includes(textOf(name))));

const noneFits = (code: string, rejectedCandidates: Rejected[]) =>
  Object.assign(new Error(code), { rejectedCandidates });
