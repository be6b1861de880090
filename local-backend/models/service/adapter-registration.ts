/*
 * Writes the manifests of the user's adapters. Whoever edits one names the digest of what they read; when the file is another
 * one by then, it stays as it is.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { failureOf } from '../../../config/contracts/failure.ts';
import { equalJson, isDigest, objectOf } from '../../../config/contracts/json-values.ts';
import type { AdapterManifest, StdioRuntime } from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { modelCatalogRootsFor } from '../../../config/contracts/models/catalog-roots.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { parseCatalogJson, sha256 } from '../../files/catalog-files.ts';
import { isSamePath } from '../../files/contained-path.ts';
import { realPathOf } from '../../files/path-facts.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { readAdapterDeclarations, validateAdapterManifest } from '../adapters/adapter-manifest.ts';
import type { ModelAdapterRegistry } from '../adapters/adapter-registry.ts';
import type { AdapterResources } from '../adapters/adapter-resources.ts';
import { adapterMatchesModel } from '../adapters/model-families.ts';
import {
  buildQwenTtsAdapterManifest,
  type QwenTtsRuntimeConfiguration,
  qwenTtsRuntimeConfiguration,
} from '../adapters/qwen/runtime-configuration.ts';
import type { createVoiceDiscovery } from './capability-discovery.ts';
import { preparesThrough, runtimePreparations } from './shared-preparation.ts';

export type ModelIndex = readonly ModelCatalogEntry[];

export interface RegisterOptions {
  /** Folders that the catalogue is to look into from now on. */
  modelRoots?: readonly string[];
  /** Of the manifest that the caller has read. */
  expectedSourceDigest?: string | undefined;
  /** Makes this model ready through the worker of its family. */
  prepareModelId?: string | undefined;
  /**
   * When given, it is searched for the model instead of a freshly read catalogue.
   */
  index?: ModelIndex;
  /** The model that the new adapter is for. */
  indexedModel?: ModelCatalogEntry | undefined;
}

export interface QwenRegisterOptions {
  expectedSourceDigest?: string | undefined;
  /**
   * Counts only together with `expectedSourceDigest`: an edit needs both the adapter that was
   * shown and the digest of its file.
   */
  expectedAdapterId?: string | undefined;
  indexedModel?: ModelCatalogEntry;
  index?: ModelIndex;
}

export interface AdapterRegistered {
  ok: true;
  file: string;
  adapter: AdapterManifest;
}

export interface RegistrationContext {
  readonly resources: AdapterResources;
  readonly registry: ModelAdapterRegistry;
  readonly repository: {
    config(): Pick<ModelCatalogConfig, 'roots'>;
    setRoots(roots: unknown): Promise<unknown>;
  };
  readonly describeVoices: ReturnType<typeof createVoiceDiscovery>;
  getModelIndex(): Promise<ModelIndex>;
  findModel(modelId: unknown, index?: ModelIndex): Promise<ModelCatalogEntry>;
}

const CONFLICT = 'model_adapter_configuration_conflict';

export function createAdapterRegistration(context: RegistrationContext) {
  const { resources, registry, repository, describeVoices, getModelIndex, findModel } = context;
  const { adapterRoot } = registry;
  const lock = createProjectFileLock(adapterRoot);
  const fileOf = (id: string) => join(adapterRoot, `${id}.adapter.json`);
  const acceptedById = (id: unknown) => registry.adapters().accepted.find((adapter) => adapter.id === id);

  // Validates, then does the deciding and writing under a lock for this adapter id. Without a
  // digest it creates a file; with one it replaces exactly the content that the digest names.
  // Conflicts are thrown, and the lock is released either way.
  async function register(manifest: unknown, options: RegisterOptions = {}): Promise<AdapterRegistered> {
    const adapter = validateAdapterManifest(manifest, resources.workerRoot);
    let { indexedModel } = options;
    if (options.prepareModelId !== undefined) {
      // Runs before the lock is taken, since it may ask a worker and would otherwise hold up
      // others who want the same adapter.
      const model = await requirePreparable(adapter, options);
      // Only a model found in the caller's own index can be out of date, so only that one is
      // checked against the present folders below.
      if (options.index) indexedModel = model;
    }
    const file = fileOf(adapter.id);
    const stored = storedForm(adapter);
    const release = await lock.acquire([`model-adapter:${adapter.id}`]);
    try {
      const exists = existsSync(file);
      const { expectedSourceDigest: digest, modelRoots } = options;
      const isEdit = digest !== undefined;
      // For an edit without a file of the user's own, the digest belongs to the shipped manifest,
      // so that one is compared while the new content goes to `file`.
      const baseline = isEdit && !exists ? shippedFile(adapter.id) : file;
      const requireBaseline = () => {
        // A plain registration has nothing to compare. An edit needs a well-formed digest that
        // matches the baseline; and if the baseline is the shipped file, no own file may have
        // appeared meanwhile, or it would be overwritten unread.
        const isCurrent =
          !isEdit ||
          (isDigest(digest) &&
            existsSync(baseline) &&
            (baseline === file || !existsSync(file)) &&
            sha256(readFileSync(baseline)) === digest);
        if (!isCurrent) throw new Error(CONFLICT);
      };
      requireBaseline();
      if (exists) {
        // Without folders or a digest, an existing file is refused even when its content is equal.
        // With folders, equal content passes and isn't written again, so a repeated registration
        // succeeds; different content needs a digest.
        const known = modelRoots || isEdit ? acceptedById(adapter.id) : undefined;
        const isOwn = known !== undefined && isSamePath(known.sourceFile, file);
        if (!isOwn || (!isEdit && !equalJson(storedForm(readStored(file)), stored))) {
          throw new Error('model_adapter_already_exists');
        }
      }
      if (modelRoots) await addRoots(modelRoots);
      if (indexedModel) requireFree(indexedModel, options.prepareModelId !== undefined);
      // Asked a second time because adding folders waits for other work, during which the file may
      // have been changed by someone who doesn't hold this lock.
      requireBaseline();
      if (!exists || isEdit) await atomicJson(file, stored);
      registry.noteOwn(adapter);
      return { ok: true, file, adapter: validateAdapterManifest(stored, resources.workerRoot, file) };
    } finally {
      release();
    }
  }

  const readStored = (file: string): AdapterManifest =>
    validateAdapterManifest(parseCatalogJson(readFileSync(file)), resources.workerRoot, file);

  /** The user's first edit of an adapter that comes with the application makes a file of their own. */
  function shippedFile(id: string): string {
    // The shipped manifest counts only while the registry really uses it. If the accepted adapter
    // with this id comes from another file, the caller's digest can't refer to the shipped one.
    const used = acceptedById(id);
    const { accepted } = readAdapterDeclarations(resources.modelAdapterRoot, resources.workerRoot);
    const shipped = accepted.find(
      (adapter) => adapter.id === id && used && isSamePath(adapter.sourceFile, used.sourceFile),
    );
    if (!shipped) throw new Error(CONFLICT);
    return shipped.sourceFile;
  }

  async function addRoots(folders: readonly string[]): Promise<void> {
    const { roots } = repository.config();
    // Folders are made absolute before duplicates drop out: with `/models` known, adding
    // `/models/` leaves one entry, and the configuration isn't written.
    const all = [...new Set([...roots, ...folders.map((folder) => resolve(folder))])];
    if (all.length > roots.length) await repository.setRoots(all);
  }

  /** Between the reading of the catalogue and now, folders may have changed or another adapter may have taken the model. */
  function requireFree(model: ModelCatalogEntry, isPreparation: boolean): void {
    const roots = modelCatalogRootsFor(model);
    if (roots && !equalJson(roots, repository.config().roots)) throw new Error('MODEL_CONFIGURATION_CHANGED');
    // A preparation concerns a model that the adapter already matches, so finding an adapter on it
    // is no conflict.
    if (isPreparation) return;
    const { adapterId, adapterIds = [] } = registry.inspect(model);
    if (adapterId || adapterIds.length > 0) throw new Error(CONFLICT);
  }

  async function requirePreparable(adapter: AdapterManifest, { prepareModelId, index }: RegisterOptions) {
    // The model must be named, the family's preparation must belong to this very adapter, and the
    // adapter must be one that prepares through the shared way. Asking for the voices then does
    // the actual work.
    const preparation = runtimePreparations(resources).get(adapter.family);
    if (
      typeof prepareModelId !== 'string' ||
      preparation?.adapterId !== adapter.id ||
      !preparesThrough(resources, adapter)
    ) {
      throw new Error('SHARED_AUDIO_METADATA_PREPARATION_UNSUPPORTED');
    }
    const model = await findModel(prepareModelId, index);
    if (!adapterMatchesModel(adapter, model)) throw new Error('SHARED_AUDIO_MODEL_BINDING_MISMATCH');
    await describeVoices(model, adapter).catch((error) => {
      throw new Error(failureOf(error).code || (error as Error).message, { cause: error });
    });
    return model;
  }

  // Turns the runtime form into a manifest, confirms with the worker that it can describe its
  // voices, and only then registers it. With an adapter id and a digest it edits that adapter,
  // unless the form points to another model.
  async function registerQwenRuntime(configuration: unknown, options: QwenRegisterOptions = {}) {
    const { expectedSourceDigest, expectedAdapterId, indexedModel, index } = options;
    const qwen = resources.qwen();
    let manifest = buildQwenTtsAdapterManifest(qwen, configuration);
    let registeringNewDirectory = false;
    if (expectedSourceDigest !== undefined && expectedAdapterId !== undefined) {
      const edited = await editedManifest(manifest, expectedAdapterId, expectedSourceDigest);
      // No edited manifest means that the form names another model. The digest is then withheld
      // from `register`, which would otherwise look for the new adapter's file as the one to edit.
      registeringNewDirectory = edited === undefined;
      manifest = edited ?? manifest;
    }
    const [filePath] = manifest.match.pathPatterns;
    const model = { id: manifest.id, filePath: filePath!, format: 'safetensors' };
    if (indexedModel && !adapterMatchesModel(manifest, indexedModel)) {
      throw new Error('QWEN_TTS_MODEL_BINDING_MISMATCH');
    }
    const { declaration } = await describeVoices(model, manifest).catch((error) => {
      const { code } = error as { code?: string };
      throw code ? new Error(code, { cause: error }) : error;
    });
    if (!declaration) throw new Error('QWEN_TTS_RUNTIME_METADATA_UNCONFIRMED');
    // A model from the index lies in a known folder already. Otherwise the runtime's working
    // folder is added, so that the catalogue can find the model.
    const registered = await register(manifest, {
      ...(indexedModel ? { indexedModel } : { modelRoots: [(manifest.runtime as StdioRuntime).cwd!] }),
      ...(!registeringNewDirectory && { expectedSourceDigest }),
    });
    const models = index ?? (await getModelIndex());
    // `modelId` stays undefined when no catalogue entry matches. The digest is taken from the file
    // as written, ready for the next edit.
    return {
      ...registered,
      modelId: models.find((entry) => adapterMatchesModel(registered.adapter, entry))?.id,
      registeringNewDirectory,
      configuration: qwenTtsRuntimeConfiguration(qwen, registered.adapter) as QwenTtsRuntimeConfiguration,
      sourceDigest: sha256(readFileSync(registered.file)),
    };
  }

  /** The adapter with its new runtime; nothing when the form names another model, which gets an adapter of its own. */
  async function editedManifest(next: AdapterManifest, previousId: string, digest: string) {
    const previous = acceptedById(previousId);
    // Compared before any work, so a form based on old content is turned away early. `register`
    // compares once more under its lock.
    if (!previous?.sourceFile || sha256(readFileSync(previous.sourceFile)) !== digest)
      throw new Error(CONFLICT);
    const qwen = resources.qwen();
    if (!qwenTtsRuntimeConfiguration(qwen, previous))
      throw new Error('QWEN_TTS_CUSTOM_RUNTIME_CONFIGURATION');
    // The model may have moved since the manifest was written. The catalogue tells where the
    // adapter finds it now, and the form is compared with that place.
    const followed = registry
      .forCatalog(await getModelIndex())
      .adapters()
      .accepted.find(({ id }) => id === previousId);
    const activeRoot = followed && qwenTtsRuntimeConfiguration(qwen, followed)?.modelRoot;
    const { cwd } = next.runtime as StdioRuntime;
    // The same id is always an edit. Another id is one only when the form's folder is the place
    // that the adapter uses now; otherwise the old adapter stays untouched.
    if (previous.id !== next.id && (!activeRoot || !isSamePath(cwd!, activeRoot))) return undefined;
    const { pathPatterns } = next.match;
    const real = new Set(pathPatterns.map(realPathOf));
    // Keeps old spellings of the same file, such as a path through a link, but no wildcards and no
    // paths to other files.
    const kept = previous.match.pathPatterns.filter(
      (pattern) => !/[*?]/.test(pattern) && real.has(realPathOf(pattern) ?? ''),
    );
    return validateAdapterManifest(
      {
        ...storedForm(previous),
        runtime: next.runtime,
        match: { ...next.match, pathPatterns: [...new Set([...pathPatterns, ...kept])] },
      },
      resources.workerRoot,
    );
  }

  /** Gives way to whoever wrote the file meanwhile. */
  async function registerUnlessChanged(
    adapter: AdapterManifest,
    expectedSourceDigest: string,
  ): Promise<void> {
    // Only the conflict is swallowed. Other failures, such as one in writing, still reach the
    // caller.
    await register(storedForm(adapter), { expectedSourceDigest }).catch((error: Error) => {
      if (error.message !== CONFLICT) throw error;
    });
  }

  return Object.freeze({
    register,
    registerQwenRuntime,
    registerUnlessChanged,
    readStored,
    fileOf,
    /** Adapters that followed their moved models keep the new place. */
    async reconcileModelBindings(models: ModelIndex): Promise<void> {
      for (const { adapter, prior } of registry.forCatalog(models).moved) {
        const file = fileOf(prior.id);
        // Leaves alone adapters that were read from another file, such as shipped ones, and those
        // without a file of their own.
        if ((prior.sourceFile && !isSamePath(prior.sourceFile, file)) || !existsSync(file)) continue;
        // Read once for both the comparison and the digest. If the file changes after this line,
        // `register` finds another digest and nothing is overwritten.
        const bytes = readFileSync(file);
        let stored: AdapterManifest;
        try {
          stored = validateAdapterManifest(parseCatalogJson(bytes), resources.workerRoot, file);
        } catch {
          continue;
        }
        // Writes only when the file still says what the registry knew before the move; a manifest
        // edited since then is left as it is.
        if (equalJson(storedForm(stored), storedForm(prior)))
          await registerUnlessChanged(adapter, sha256(bytes));
      }
    },
    dispose: () => lock.dispose(),
  });
}

/**
 * Drops the place where the manifest was read, which is no part of its content. The trip through
 * JSON removes undefined fields, so a manifest in memory compares equal to the same one read from
 * disk.
 */
export function storedForm({ sourceFile: _, ...manifest }: AdapterManifest) {
  return objectOf(JSON.parse(JSON.stringify(manifest)));
}
