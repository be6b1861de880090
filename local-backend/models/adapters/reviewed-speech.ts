// A speech runtime that the application installed beside its model is always driven by the application's own worker, also
// when the adapter names the copy that an earlier version put there.
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import {
  equalJson,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type {
  AdapterManifest,
  AdapterVoiceCatalog,
  ConditioningCapability,
  StdioRuntime,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { isSamePath } from '../../files/contained-path.ts';
import type { AdapterFolders } from './adapter-resources.ts';

export const REVIEWED_SPEECH_SESSION = Object.freeze({ explicitAudioBatch: true, keepAliveMs: 120_000 });

/** The worker, and beside it what it accepts. */
const WORKER = 'reviewed-speech-worker.mjs';
const DECLARATIONS = 'reviewed-speech-worker.json';

export interface ReviewedSpeechBinding {
  runtime: StdioRuntime;
  session: typeof REVIEWED_SPEECH_SESSION;
}

type SpeechAdapter = Pick<AdapterManifest, 'id' | 'family' | 'kind' | 'runtime'>;

/** Nothing for an adapter that isn't exactly what the application installed. */
export function reviewedSpeechWorker(
  { id, family, kind, runtime }: SpeechAdapter,
  folders: AdapterFolders,
): ReviewedSpeechBinding | undefined {
  const entry = reviewedEntry(folders.configRoot);
  if (!entry || id !== entry.id || family !== entry.id || kind !== 'audio') return undefined;
  if (runtime.transport !== 'stdio-json' || !runtime.cwd || runtime.args.length !== 3) return undefined;
  const [worker, executable, model] = runtime.args as [string, string, string];
  const packaged = join(folders.modelAdapterRoot, WORKER);
  const { id: runtimeId, executable: name } = objectOf(entry.runtime);
  const isInstalled =
    runtime.args.every((path) => isAbsolute(path)) &&
    basename(executable) === name &&
    basename(model) === entry.filename &&
    isSamePath(executable, join(dirname(model), textOf(runtimeId), textOf(name))) &&
    isSamePath(runtime.cwd, dirname(executable)) &&
    (isSamePath(worker, packaged) || isSamePath(worker, join(dirname(executable), WORKER)));
  if (!isInstalled) return undefined;
  return { runtime: { ...runtime, args: [packaged, executable, model] }, session: REVIEWED_SPEECH_SESSION };
}

/** The manifest with what the worker accepts today, when it was registered in one of two earlier shapes. */
export function upgradeReviewedSpeechManifest(
  adapter: AdapterManifest,
  folders: AdapterFolders,
): AdapterManifest | undefined {
  const { voiceCatalog } = adapter;
  if (voiceCatalog?.task !== 'speech' || !reviewedSpeechWorker(adapter, folders)) return undefined;
  const declared = readDeclarations(folders.modelAdapterRoot);
  if (!declared) return undefined;
  const isEarlier =
    takesNoReference(adapter, voiceCatalog) ||
    takesOneReference(adapter, voiceCatalog, declared.voiceCatalog.defaultVoiceId);
  if (!isEarlier) return undefined;
  const capabilities = { ...voiceCatalog.capabilities, ...declared.voiceCatalog.capabilities };
  return {
    ...adapter,
    conditioning: declared.conditioning,
    voiceCatalog: { ...declared.voiceCatalog, capabilities },
  };
}

function takesNoReference({ conditioning }: AdapterManifest, catalog: AdapterVoiceCatalog): boolean {
  const { voiceRequired, referenceAudio, voices } = catalog;
  return voiceRequired === false && !referenceAudio && voices.length === 0 && conditioning.length === 0;
}

function takesOneReference(
  { conditioning }: AdapterManifest,
  {
    referenceAudio,
    referenceTextRequired,
    defaultVoiceId,
    voices,
    voiceDesign,
    capabilities = {},
  }: AdapterVoiceCatalog,
  workerVoice: string | undefined,
): boolean {
  const reference = { kind: 'audio', roles: ['reference'], maxItems: 1, inputFormat: 'wav' };
  return (
    referenceAudio &&
    referenceTextRequired === true &&
    workerVoice !== undefined &&
    defaultVoiceId === workerVoice &&
    voices.length === 1 &&
    voices[0]?.id === workerVoice &&
    !voiceDesign &&
    Object.keys(capabilities).every((name) => name === 'inlineDirections') &&
    equalJson(conditioning, [reference])
  );
}

function reviewedEntry(configRoot: string): JsonObject | undefined {
  const installs = objectOf(parseCatalogJson(readFileSync(join(configRoot, 'reviewed-model-installs.json'))));
  return listOf(installs.models)
    .map(objectOf)
    .find(({ runtime }) => objectOf(runtime).kind === 'speech-cpp');
}

function readDeclarations(modelAdapterRoot: string) {
  const file = join(modelAdapterRoot, DECLARATIONS);
  if (!existsSync(file)) return undefined;
  return parseCatalogJson(readFileSync(file)) as {
    voiceCatalog: AdapterVoiceCatalog;
    conditioning: readonly ConditioningCapability[];
  };
}
