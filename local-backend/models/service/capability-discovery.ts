// What a model can do, as its manifest declares it or as its worker tells. Asking a worker starts a Python, so an answer
// serves for as long as no file behind it changes.
import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { isObject, textOf } from '../../../config/contracts/json-values.ts';
import type {
  AdapterManifest,
  AdapterVoiceCatalog,
} from '../../../config/contracts/models/adapter-manifest.ts';
import {
  type MediaControlCapabilities,
  type MediaControlKind,
  validateMediaCapabilities,
} from '../../../config/contracts/models/media-controls.ts';
import { ADAPTER_PROBE_TIMEOUT_MS } from '../../../config/contracts/operations/media-operation-timeouts.ts';
import { stampOf } from '../../files/path-facts.ts';
import { createKeptAnswers } from '../../processes/kept-answers.ts';
import type { AdapterResources } from '../adapters/adapter-resources.ts';
import { qwenTtsEnvironmentIdentity } from '../adapters/qwen/environment-evidence.ts';
import { isReviewedQwenTtsAdapter } from '../adapters/qwen/runtime-configuration.ts';
import { reviewedSpeechWorker } from '../adapters/reviewed-speech.ts';
import { validateAdapterVoiceCatalog } from '../adapters/voice-catalog.ts';
import type { InferenceResponse } from '../workers/inference-protocol.ts';
import type { InvocationOptions } from '../workers/invoke-adapter.ts';
import { preparesThrough } from './shared-preparation.ts';

/**
 * The type allows for no answer at all; ask treats that like a refusal and throws the unconfirmed
 * code.
 */
export type Invoke = (
  adapter: AdapterManifest,
  action: string,
  payload: JsonObject,
  options?: InvocationOptions,
) => Promise<InferenceResponse | undefined>;

export interface DescribedModel {
  readonly id: string;
  readonly filePath: string;
  readonly format?: string | undefined;
}

/**
 * The declaration can be missing when the manifest holds none that validates and the caller didn't
 * want the worker asked.
 */
export interface CapabilityDiscoveryResult<Declaration> {
  declaration: Declaration | undefined;
  source: 'runtime-metadata' | 'adapter-manifest';
  /** Only a worker that has said so itself. */
  runtimeVerified: boolean;
  /**
   * Set only for a known worker that sent an object, and then with both verified flags forced to
   * false.
   */
  runtimeMetadata?: JsonObject;
}

/** The two kinds of declarations, which are asked for in the same way. */
interface Subject<Declaration> {
  /**
   * Names the property of the worker's answer that holds the declaration; describe also compares
   * it to tell voices from controls.
   */
  readonly field: 'audioVoiceCatalog' | 'capabilities';
  /** The worker didn't tell it, or told nothing that counts. */
  readonly codes: { readonly unconfirmed: string; readonly invalid: string };
  /**
   * What the manifest says is unchecked here and goes through validate just like a worker's
   * answer.
   */
  declared(adapter: AdapterManifest): unknown;
  validate(value: unknown, adapter: AdapterManifest): Declaration | undefined;
}

const MAX_KEYS = 32;
const DESCRIBE_MS = 10_000;
/**
 * Bounds the work of building one key: files past this many, in name order, don't count towards
 * it.
 */
const MAX_PACKAGE_FILES = 256;
const PACKAGE_FILE = /\.(json|bin|npz|safetensors)$/i;
/**
 * Picks the arguments that are program files, such as main.py or run.mjs, so that an edit to one
 * of them changes the key. Other arguments count only as text, within the adapter.
 */
const SCRIPT = /\.(py|[cm]?[jt]s)$/i;
/**
 * A code in capitals with an optional detail: MODEL_MISSING:torch passes, "model missing" doesn't.
 */
const WORKER_CODE = /^[A-Z][A-Z0-9_]*(:[a-zA-Z0-9_.-]+)?$/;

const VOICES: Subject<AdapterVoiceCatalog> = {
  field: 'audioVoiceCatalog',
  codes: {
    unconfirmed: 'AUDIO_CAPABILITY_DISCOVERY_UNCONFIRMED',
    invalid: 'AUDIO_CAPABILITY_DISCOVERY_INVALID',
  },
  declared: ({ voiceCatalog }) => voiceCatalog,
  validate: (value, { kind, conditioning }) => validateAdapterVoiceCatalog(value, kind, conditioning),
};
const CONTROLS: Subject<MediaControlCapabilities> = {
  field: 'capabilities',
  codes: {
    unconfirmed: 'MEDIA_CAPABILITY_DISCOVERY_UNCONFIRMED',
    invalid: 'MEDIA_CAPABILITY_DISCOVERY_INVALID',
  },
  declared: ({ capabilities }) => capabilities,
  validate: (value, { kind }) => validateMediaCapabilities(value, kind as MediaControlKind),
};

export const createVoiceDiscovery = (resources: AdapterResources, invoke: Invoke) =>
  createDiscovery(resources, invoke, VOICES);
export const createControlDiscovery = (resources: AdapterResources, invoke: Invoke) =>
  createDiscovery(resources, invoke, CONTROLS);

/**
 * Each call makes its own store of answers, so voices and controls aren't mixed up. describe first
 * weighs the manifest's declaration, then looks for an answer under keyOf, and ask goes to the
 * worker when there is none to reuse.
 */
function createDiscovery<Declaration extends { discovery?: 'metadata' }>(
  resources: AdapterResources,
  invoke: Invoke,
  subject: Subject<Declaration>,
) {
  type Result = CapabilityDiscoveryResult<Declaration>;
  const known = createKeptAnswers(MAX_KEYS);
  const { field, codes } = subject;

  async function ask(
    model: DescribedModel,
    adapter: AdapterManifest,
    isKnownWorker: boolean,
  ): Promise<Result> {
    const { id, filePath: path, format } = model;
    const answer = await invoke(
      adapter,
      'describe',
      { model: { id, path, format }, metadataOnly: true, loadModel: false },
      {
        timeoutMs: isReviewedQwenTtsAdapter(resources.qwen(), adapter)
          ? ADAPTER_PROBE_TIMEOUT_MS
          : DESCRIBE_MS,
      },
    );
    // The worker has to repeat metadataOnly as true. An answer without it doesn't show that the
    // request for metadata alone was understood, so it counts as unconfirmed even when ok is set.
    if (!answer?.ok || answer.metadataOnly !== true || !answer[field]) {
      const failure = new Error(codes.unconfirmed);
      const told = textOf(answer?.code);
      // The message stays the general one, and the worker's own code is attached only when it is
      // short and well formed. Free text from a worker therefore can't pass as a code.
      throw told.length <= 160 && WORKER_CODE.test(told) ? Object.assign(failure, { code: told }) : failure;
    }
    const declaration = subject.validate(answer[field], adapter);
    if (!declaration) throw new Error(codes.invalid);
    return {
      declaration,
      source: 'runtime-metadata',
      runtimeVerified: answer.runtimeVerified === true,
      ...(isKnownWorker &&
        isObject(answer.metadata) && {
          runtimeMetadata: { ...answer.metadata, runtimeVerified: false, inferenceVerified: false },
        }),
    };
  }

  // Anything that could change the answer has to be part of this key, or an outdated answer would
  // go on being served.
  function keyOf(model: DescribedModel, adapter: AdapterManifest): string {
    const { runtime, sourceFile } = adapter;
    const [command, args] =
      runtime.transport === 'stdio-json' ? [runtime.command, runtime.args] : ['', [] as string[]];
    return JSON.stringify([
      model.id,
      model.filePath,
      stampOf(model.filePath),
      packageStamp(model.filePath),
      adapter,
      stampOf(sourceFile),
      stampOf(command),
      args.filter((path) => SCRIPT.test(path)).map(stampOf),
      qwenTtsEnvironmentIdentity(resources.qwen(), adapter),
    ]);
  }

  return async function describe(
    model: DescribedModel,
    adapter: AdapterManifest,
    { discoverMissing = true }: { discoverMissing?: boolean } = {},
  ): Promise<Result> {
    const declaration = subject.validate(subject.declared(adapter), adapter);
    const asDeclared: Result = { declaration, source: 'adapter-manifest', runtimeVerified: false };
    const isQwen = isReviewedQwenTtsAdapter(resources.qwen(), adapter);
    const isSpeech = field === 'audioVoiceCatalog' && reviewedSpeechWorker(adapter, resources) !== undefined;
    const isReviewed = isQwen || isSpeech;
    // No declaration at all also counts as complete here. With discoverMissing false the caller
    // then gets an undefined declaration, and otherwise the worker is asked.
    const isComplete = declaration?.discovery !== 'metadata' && !isReviewed;
    if (isComplete && !discoverMissing) return asDeclared;
    try {
      return await known.ask(keyOf(model, adapter), () =>
        ask(model, adapter, isQwen || preparesThrough(resources, adapter)),
      );
    } catch (error) {
      // A full declaration in the manifest stands in for a worker that fails. Where the manifest
      // defers to the worker, has nothing valid, or belongs to a reviewed worker, the failure goes
      // to the caller.
      if (declaration && isComplete) return asDeclared;
      throw error;
    }
  };
}

/** The files beside a model that say what it is. */
function packageStamp(filePath: unknown) {
  if (typeof filePath !== 'string') return null;
  const folder = dirname(filePath);
  try {
    // Sorting comes before the cut and uses a fixed locale, so the same folder gives the same list
    // whatever order the system reads it in.
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile() && PACKAGE_FILE.test(entry.name))
      .map(({ name }) => name)
      .sort((one, other) => one.localeCompare(other, 'en'))
      .slice(0, MAX_PACKAGE_FILES)
      .map((name) => [name, stampOf(join(folder, name))]);
  } catch {
    // A folder that can't be read gives null and doesn't stop the key from being made.
    return null;
  }
}
