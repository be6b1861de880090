// The one way to the models that run on this machine by an adapter: which there are, how they are set up, whether one would
// run now, and what it makes.

import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { AdapterCompatibility } from '../../../config/contracts/models/adapter-compatibility.ts';
import type { AdapterManifest } from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { ADAPTER_SPEECH_PREPARATION_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { parseCatalogJson, sha256 } from '../../files/catalog-files.ts';
import { isSamePath } from '../../files/contained-path.ts';
import { createGeneratedOutputSettlement } from '../../media/settlement/generated-output.ts';
import { validateAdapterManifest } from '../adapters/adapter-manifest.ts';
import type { ModelAdapterRegistry } from '../adapters/adapter-registry.ts';
import { adapterMatchesModel } from '../adapters/model-families.ts';
import { QWEN_TTS_CLONE_RUNTIME_SCHEMA } from '../adapters/qwen/clone-contract.ts';
import { createQwenEnvironmentInvocation } from '../adapters/qwen/environment-evidence.ts';
import { qwenTtsRuntimeConfiguration } from '../adapters/qwen/runtime-configuration.ts';
import { reviewedSpeechWorker, upgradeReviewedSpeechManifest } from '../adapters/reviewed-speech.ts';
import { resolveSharedPythonWorker } from '../adapters/shared-workers.ts';
import { sharedWorkerContract } from '../adapters/worker-contract.ts';
import { cancelled } from '../workers/call-end.ts';
import type { InferenceResponse } from '../workers/inference-protocol.ts';
import type { AdapterInvocation, InvocationOptions } from '../workers/invoke-adapter.ts';
import {
  createAdapterGeneration,
  type ExecutabilityCheck,
  type GenerationPorts,
} from './adapter-generation.ts';
import { createAdapterRegistration, type ModelIndex, storedForm } from './adapter-registration.ts';
import { createControlDiscovery, createVoiceDiscovery } from './capability-discovery.ts';

export interface ModelAdapterServiceOptions extends GenerationPorts {
  readonly registry: ModelAdapterRegistry;
  readonly repository: {
    config(): Pick<ModelCatalogConfig, 'roots'>;
    setRoots(roots: unknown): Promise<unknown>;
    scan(force?: boolean): Promise<ModelIndex>;
  };
  readonly mediaProbe: Pick<MediaProbeService, 'inspect'>;
  /**
   * Lets the caller supply its own index; without it the repository is scanned with force set to
   * false.
   */
  getModelIndex?(): Promise<ModelIndex>;
  readonly invocation: Pick<AdapterInvocation, 'invokeAdapter' | 'shutdownAdapterSessions'>;
}

/**
 * A model with what the registry found for it. The adapter is undefined when none of the accepted
 * ones has the id that compatibility names.
 */
export interface SelectedModel {
  model: ModelCatalogEntry;
  compatibility: AdapterCompatibility;
  adapter: AdapterManifest | undefined;
}

export type ModelAdapterService = ReturnType<typeof createModelAdapterService>;

/**
 * This id is answered from nativeAudio when speech is to be prepared, before the model index is
 * looked at.
 */
const BUILT_IN_SPEECH = 'local:cosyvoice';
const CONFLICT_MESSAGE = '多个适配器同时匹配该模型。请加载 model-adapter-builder Skill 收窄匹配范围。';
const COMFY_MESSAGE =
  '该历史适配器实际依赖 ComfyUI Python 节点。请改用 ComfyUI 服务和工作流；本地独立适配器不会启动或加载 ComfyUI。';
const REQUIRED_MESSAGE = '该模型尚无可执行适配器。请加载 model-adapter-builder Skill 创建并验证适配器。';
const RUNTIME_MESSAGE =
  '适配器已登记，但其运行环境不可用。请在模型设置中选择兼容的已安装环境；Python 模型可复用项目或 ComfyUI 环境，依赖冲突时请使用隔离环境。';

/**
 * Ties the registry, the model index and the workers together. A request goes through selectModel
 * to find its model and adapter, through checkExecutable to see whether it may run, and then
 * through invoke to the worker. Registration, discovery and generation get these same functions,
 * so they share one shutdown signal and one set of running work, which dispose relies on.
 */
export function createModelAdapterService(options: ModelAdapterServiceOptions) {
  const { resources, registry, repository, nativeAudio, invocation, fileStorage } = options;
  const getModelIndex = options.getModelIndex ?? (() => repository.scan(false));
  /** Ends every call that is under way when the program quits: nobody could take its result any more. */
  const life = new AbortController();
  // Work that has started but not settled, which dispose waits for.
  const works = new Set<Promise<unknown>>();
  // Awaits inside the try so that the entry is removed only once the work has settled, whether it
  // succeeded or failed. The caller still gets the result or the error.
  const counted = async <Result>(work: Promise<Result>): Promise<Result> => {
    works.add(work);
    try {
      return await work;
    } finally {
      works.delete(work);
    }
  };

  // The calls to a worker made here, in discovery and in generation go through this one function,
  // which is what makes the shutdown and the read check hold for them.
  const invoke = createQwenEnvironmentInvocation<
    InvocationOptions | undefined,
    InferenceResponse | undefined
  >(
    {
      ...resources,
      // A getter, so that the contract is looked up when it is used and not fixed when the service
      // is made.
      get contract() {
        return resources.qwen().contract;
      },
    },
    async (adapter, action, payload, given = {}) => {
      // Once dispose has begun, no further call may start, since dispose waits only for the work
      // it finds at that moment.
      if (life.signal.aborted) throw cancelled();
      // Comes before the worker is invoked: an adapter whose user hasn't agreed to its program
      // must not be started by any route.
      registry.requireRead(adapter);
      // The call ends at whichever comes first, the caller's own signal or the shutdown.
      const signal = given.signal ? AbortSignal.any([given.signal, life.signal]) : life.signal;
      return counted(invocation.invokeAdapter(adapter, action, payload, { ...given, signal }));
    },
  );
  const invokeWorker = (
    adapter: AdapterManifest,
    action: string,
    payload: JsonObject,
    given?: InvocationOptions,
  ) => invoke(adapter, action, payload, given);
  const describeVoices = createVoiceDiscovery(resources, invokeWorker);
  const describeControls = createControlDiscovery(resources, invokeWorker);

  // A caller that already holds an index passes it on, so that the model and its bindings come
  // from the same reading.
  async function findModel(modelId: unknown, index?: ModelIndex): Promise<ModelCatalogEntry> {
    const models = index ?? (await getModelIndex());
    const model = models.find(({ id }) => id === modelId);
    if (!model) throw new Error('model_not_found');
    return model;
  }

  const registration = createAdapterRegistration({
    resources,
    registry,
    repository,
    describeVoices,
    getModelIndex,
    findModel,
  });

  // Binds a second time only after upgradeSpeech reports true, because the adapter and
  // compatibility found before then describe the older manifest.
  async function selectModel(modelId: unknown): Promise<SelectedModel> {
    const models = await getModelIndex();
    const model = await findModel(modelId, models);
    const bound = bindingOf(model, models);
    return (await upgradeSpeech(bound.adapter)) ? bindingOf(model, models) : bound;
  }

  // Both answers come from one forCatalog result, so the id in compatibility and the list it is
  // looked up in belong together.
  function bindingOf(model: ModelCatalogEntry, models: ModelIndex): SelectedModel {
    const bindings = registry.forCatalog(models);
    const compatibility = bindings.inspect(model);
    const adapter = bindings.adapters().accepted.find(({ id }) => id === compatibility.adapterId);
    return { model, compatibility, adapter };
  }

  /** An adapter that an earlier version wrote learns what its worker has learnt since. */
  async function upgradeSpeech(adapter: AdapterManifest | undefined): Promise<boolean> {
    // The manifest in memory is tried first, which spares reading the file for adapters with
    // nothing to upgrade. An adapter without a file, or one not yet agreed to, is left alone.
    if (!adapter?.sourceFile || adapter.unread || !upgradeReviewedSpeechManifest(adapter, resources))
      return false;
    const file = registration.fileOf(adapter.id);
    // Only a manifest at the place where registration itself would write this id is rewritten. One
    // kept elsewhere stays as it is.
    if (!isSamePath(adapter.sourceFile, file)) return false;
    // The upgrade is worked out again from the file, since memory may lag behind it. The digest is
    // taken from these same bytes and handed to registerUnlessChanged, so it stands for exactly
    // the state that was upgraded.
    const bytes = readFileSync(file);
    const stored = validateAdapterManifest(parseCatalogJson(bytes), resources.workerRoot, file);
    const upgraded = upgradeReviewedSpeechManifest(stored, resources);
    if (upgraded) await registration.registerUnlessChanged(upgraded, sha256(bytes));
    // Also true if the file needed no upgrade any more: memory was out of date then, and the
    // caller has to bind again.
    return true;
  }

  // Gives a refusal with a code for what a user can put right, and throws for an unknown model or
  // an adapter that is gone. The cheap checks on the compatibility come first, and the worker is
  // started only if they pass and runProbe is set.
  async function checkExecutable(
    modelId: unknown,
    operation = 'generate',
    runProbe = true,
    prepareSpeech = false,
  ): Promise<ExecutabilityCheck> {
    if (prepareSpeech && operation === 'generate' && modelId === BUILT_IN_SPEECH && nativeAudio?.prepare) {
      // The preparation isn't awaited and its failure is swallowed. The answer therefore says ok
      // at once but leaves runtimeVerified false.
      nativeAudio.prepare().catch(() => {});
      return { ok: true, model: { id: BUILT_IN_SPEECH }, compatibility: { runtimeVerified: false } };
    }
    const { model, compatibility, adapter } = await selectModel(modelId);
    const refused = (code: string, message?: string): ExecutabilityCheck => ({
      ok: false,
      code,
      model,
      compatibility,
      ...(message !== undefined && { message }),
    });
    const { status, runtimeEngine, adapterId, operations } = compatibility;
    // A conflict is reported before a missing adapter, so that the user is told to narrow the
    // matches and not to create yet another adapter.
    if (status === 'adapter-conflict') return refused('MODEL_ADAPTER_CONFLICT', CONFLICT_MESSAGE);
    if (runtimeEngine === 'comfyui-library') {
      return refused('MODEL_ADAPTER_COMFY_LIBRARY_UNSUPPORTED', COMFY_MESSAGE);
    }
    if (!adapterId) return refused('MODEL_ADAPTER_REQUIRED', REQUIRED_MESSAGE);
    if (!(operations as readonly string[]).includes(operation)) return refused('MODEL_OPERATION_UNSUPPORTED');
    if (status !== 'runtime-configured') return refused('MODEL_RUNTIME_MISSING', RUNTIME_MESSAGE);
    // The compatibility named an adapter that the accepted list doesn't hold, which no setting of
    // the user explains, so this throws instead of refusing.
    if (!adapter) throw new Error('model_adapter_disappeared');
    // Without a probe the result carries the whole adapter and the compatibility as the registry
    // gave it. The results of probe leave the adapter out.
    if (!runProbe) return { ok: true, model, compatibility, adapter };
    return probe({ model, compatibility, adapter }, operation, prepareSpeech);
  }

  async function probe(
    { model, compatibility, adapter }: SelectedModel & { adapter: AdapterManifest },
    operation: string,
    prepareSpeech: boolean,
  ): Promise<ExecutabilityCheck> {
    const { id, filePath: path, format } = model;
    // A reviewed speech worker's session goes before that of the shared worker; an adapter with
    // neither has none and so can't prepare.
    const session =
      reviewedSpeechWorker(adapter, resources)?.session ??
      sharedWorkerContract(adapter.runtime, resources.workerRoot)?.session;
    // Preparing needs the caller's wish, an audio adapter and a session that states
    // explicitAudioBatch. Only then does the call get the speech preparation timeout.
    const prepares = prepareSpeech && adapter.kind === 'audio' && session?.explicitAudioBatch === true;
    const answer = await invoke(
      adapter,
      'probe',
      { model: { id, path, format }, operation },
      prepares ? { prepareRuntime: true, timeoutMs: ADAPTER_SPEECH_PREPARATION_TIMEOUT_MS } : {},
    );
    const verified = (runtimeVerified: boolean) => ({ ...compatibility, runtimeVerified });
    // No answer isn't a refusal: the model may still be tried, but nothing has been verified.
    if (!answer) return { ok: true, model, compatibility: verified(false) };
    const metadata = objectOf(answer.metadata);
    // Only a plain false counts against it, in the answer or in its metadata. An ok answer that
    // mentions the flag nowhere is verified; one with metadata.runtimeVerified false is ok but
    // unverified.
    const isVerified = answer.runtimeVerified !== false && metadata.runtimeVerified !== false;
    if (answer.ok) return { ok: true, model, compatibility: verified(isVerified), probe: answer };
    const code = String(answer.code ?? 'MODEL_RUNTIME_PROBE_FAILED');
    // A failed probe is handed back whole, so the caller can show more than its code.
    return { ok: false, code, model, compatibility: verified(false), probe: answer };
  }

  /** The model with what it can do, as its worker tells it. */
  async function withCapabilities(modelId: unknown, kinds: readonly unknown[]) {
    const { model, compatibility, adapter } = await selectModel(modelId);
    const { kind, adapterId, status } = compatibility;
    // Asking makes sense only for the wanted kinds and a runtime that is set up. Otherwise the
    // model comes back with the compatibility it had, and no worker starts.
    if (!kinds.includes(kind) || !adapterId || status !== 'runtime-configured')
      return { model, compatibility };
    if (!adapter) throw new Error('model_adapter_disappeared');
    // What its file says has to do until its user has agreed to the program.
    if (adapter.unread) return { model, compatibility };
    // Discovery runs with its default of asking the worker. If that fails and no full declaration
    // can stand in, the error reaches the caller of inspect or audioVoiceCatalog.
    const found = await (kind === 'audio' ? describeVoices : describeControls)(model, adapter);
    const { declaration, source: capabilitySource, runtimeVerified, runtimeMetadata } = found;
    return {
      model,
      compatibility: {
        ...compatibility,
        [kind === 'audio' ? 'voiceCatalog' : 'capabilities']: declaration,
        capabilitySource,
        runtimeVerified,
        ...(runtimeMetadata && { runtimeMetadata }),
      },
    };
  }

  // Lists the adapters together with the configurations as they stand on disk. Adapters without a
  // file appear under accepted but have no configuration entry.
  async function catalog() {
    const { accepted, rejected } = registry.forCatalog(await getModelIndex()).adapters();
    const stored = accepted
      .filter(({ sourceFile }) => sourceFile)
      .map(({ id: adapterId, sourceFile: file }) => {
        // The manifest and the digest come from one reading of the file, so the digest fits the
        // configuration shown with it. A file that can't be read makes the whole call fail.
        const bytes = readFileSync(file);
        const manifest = validateAdapterManifest(parseCatalogJson(bytes), resources.workerRoot, file);
        return { adapterId, manifest, file, sourceDigest: sha256(bytes) };
      });
    const qwen = resources.qwen();
    return {
      schema: 'fabrio.model-adapter-catalog.v1',
      adapterRoot: registry.adapterRoot,
      families: registry.families(),
      accepted,
      rejected,
      adapterConfigurations: stored.map(({ manifest, ...entry }) => ({
        ...entry,
        configuration: storedForm(manifest),
        ...preparationWorkerOf(manifest),
      })),
      runtimeConfigurations: stored.flatMap(({ manifest, ...entry }) => {
        // Adapters for which no such configuration results are dropped from this list by the empty
        // array.
        const configuration = qwenTtsRuntimeConfiguration(qwen, manifest);
        return configuration ? [{ ...entry, configuration }] : [];
      }),
      runtimeSchemas: { [QWEN_TTS_CLONE_RUNTIME_SCHEMA]: qwen.contract.schema },
    };
  }

  function preparationWorkerOf({ runtime }: AdapterManifest) {
    if (runtime.transport !== 'shared-python') return {};
    const preparationWorker = resolveSharedPythonWorker(runtime.worker, resources);
    // The path is given only if the worker's file is really there; otherwise the key is absent.
    return existsSync(preparationWorker) ? { preparationWorker } : {};
  }

  /** Starts the speech worker of the application before anybody speaks; it loads nothing yet. */
  async function prepareStartupSpeech(readIndex: () => Promise<ModelIndex>, signal?: AbortSignal) {
    const isSpeech = (adapter: AdapterManifest) =>
      !adapter.unread && reviewedSpeechWorker(adapter, resources) !== undefined;
    // Looks at the registry alone first, so that without a speech adapter the model index isn't
    // read at all.
    if (signal?.aborted || !registry.adapters().accepted.some(isSpeech)) return undefined;
    const models = await readIndex();
    // The signal is checked again because it may have been aborted while the index was being read.
    if (signal?.aborted || models.length === 0) return undefined;
    const bindings = registry.forCatalog(models);
    const adapter = bindings.adapters().accepted.find(isSpeech);
    // A catalogue entry whose file has gone is passed over in favour of the next match.
    const model = models.find(
      (entry) => adapter && adapterMatchesModel(adapter, entry) && existsSync(entry.filePath),
    );
    if (!adapter || !model) return undefined;
    // Matching the adapter isn't enough: another adapter may be bound to this model, or two may be
    // in conflict, and then nothing is started.
    const { status, adapterId } = bindings.inspect(model);
    if (status !== 'runtime-configured' || adapterId !== adapter.id) return undefined;
    const { id, filePath: path, format } = model;
    const answer = await invoke(
      adapter,
      'probe',
      { model: { id, path, format }, operation: 'generate' },
      { prepareProcess: true, ...(signal && { signal }) },
    );
    // Only a definite refusal is an error. Without an answer the function simply returns
    // undefined.
    if (answer?.ok === false) throw new Error(textOf(answer.code) || 'SPEECH_STARTUP_PROCESS_FAILED');
    return answer?.metadata;
  }

  // Takes the same arguments as checkExecutable but passes on only the adapter's id and family, so
  // its command and paths stay out of the result.
  async function preflight(...check: Parameters<typeof checkExecutable>) {
    const { adapter, ...result } = await checkExecutable(...check);
    return { ...result, ...(adapter && { adapter: { id: adapter.id, family: adapter.family } }) };
  }

  const settlement = createGeneratedOutputSettlement({
    repository: options.projectRepository,
    storage: fileStorage,
    mediaProbe: options.mediaProbe,
  });

  return Object.freeze({
    /** What a worker has finished still reaches its project: the store closes after this. */
    async dispose(): Promise<void> {
      // Aborting comes first, so that running calls get the signal and new ones are refused before
      // the waiting begins.
      life.abort();
      const sessions = invocation.shutdownAdapterSessions();
      // Waits for everything to settle, failures included, so registration is disposed only when
      // no counted work can still need it. Awaiting the sessions again at the end brings a failed
      // shutdown to the caller, which allSettled had held back.
      await Promise.allSettled([sessions, ...works]);
      registration.dispose();
      await sessions;
    },
    reconcileModelBindings: registration.reconcileModelBindings,
    catalog,
    /** What the user's own are started from. */
    programFiles: () =>
      registry
        .adapters()
        .accepted.flatMap(({ runtime }) =>
          runtime.transport === 'stdio-json'
            ? [runtime.command, ...runtime.args].map((word) => resolve(runtime.cwd ?? '', word))
            : [],
        ),
    registerQwenRuntime: registration.registerQwenRuntime,
    // A model of another kind, such as audio, comes back without capabilities instead of causing
    // an error.
    inspect: (modelId: unknown) => withCapabilities(modelId, ['image', 'video', '3d']),
    audioVoiceCatalog: (modelId: unknown) => withCapabilities(modelId, ['audio']),
    register: registration.register,
    prepareStartupSpeech,
    preflight,
    generate: createAdapterGeneration({
      ...options,
      invoke: invokeWorker,
      requireRead: registry.requireRead,
      counted,
      checkExecutable,
      preflight,
      describeVoices,
      describeControls,
      settlement,
    }),
  });
}
