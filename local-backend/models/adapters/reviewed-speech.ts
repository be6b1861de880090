// A speech runtime that the application installed beside its model is always driven by the application's own worker, also
// when the adapter names the copy that an earlier version put there.
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type {
  AdapterManifest,
  AdapterVoiceCatalog,
  ConditioningCapability,
  StdioRuntime,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { isSamePath } from '../../files/contained-path.ts';
import { isSpeechRecipe, readReviewedRecipes } from '../../inference/reviewed-recipes.ts';
import type { AdapterFolders } from './adapter-resources.ts';

/**
 * One frozen object for all bindings. The worker may stay for two minutes after a request.
 */
export const REVIEWED_SPEECH_SESSION = Object.freeze({ explicitAudioBatch: true, keepAliveMs: 120_000 });

/** The worker, and beside it what it accepts. */
const WORKER = 'speech-worker.mts';
/**
 * May be absent; `readSpeechDeclarations` then gives nothing and no manifest is upgraded.
 */
const DECLARATIONS = 'speech-worker.json';

/**
 * Only puts the path together; whether the file exists is not checked.
 */
export const packagedSpeechWorker = ({
  modelAdapterRoot,
}: Pick<AdapterFolders, 'modelAdapterRoot'>): string => join(modelAdapterRoot, WORKER);

/** Of the copy that is installed with a runtime. */
export const workerCopyName = (packaged: string): string => `worker${extname(packaged)}`;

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
  // The recipe's id has to be both the id and the family of the adapter. Without a speech recipe
  // no adapter qualifies.
  const entry = readReviewedRecipes(folders.configRoot).find(isSpeechRecipe);
  if (!entry || id !== entry.id || family !== entry.id || kind !== 'audio') return undefined;
  // The cast to three strings below rests on this length check.
  if (runtime.transport !== 'stdio-json' || !runtime.cwd || runtime.args.length !== 3) return undefined;
  const [worker, executable, model] = runtime.args as [string, string, string];
  const packaged = packagedSpeechWorker(folders);
  const { id: runtimeId, executable: name } = entry.runtime;
  // The paths have to fit each other as the installation lays them out. For a model
  // `/m/voice.bin`, a runtime id `rt` and an executable `run`, these are `/m/rt/run`, the working
  // folder `/m/rt`, and as worker the packaged script or `/m/rt/worker.mts`.
  const isInstalled =
    runtime.args.every((path) => isAbsolute(path)) &&
    basename(executable) === name &&
    basename(model) === entry.filename &&
    isSamePath(executable, join(dirname(model), runtimeId, name)) &&
    isSamePath(runtime.cwd, dirname(executable)) &&
    (isSamePath(worker, packaged) || isSamePath(worker, join(dirname(executable), workerCopyName(packaged))));
  if (!isInstalled) return undefined;
  // A new runtime object; the adapter that came in keeps its arguments.
  return { runtime: { ...runtime, args: [packaged, executable, model] }, session: REVIEWED_SPEECH_SESSION };
}

/** The manifest with what the worker accepts today, when it was registered in one of two earlier shapes. */
export function upgradeReviewedSpeechManifest(
  adapter: AdapterManifest,
  folders: AdapterFolders,
): AdapterManifest | undefined {
  const { voiceCatalog } = adapter;
  // Being a speech catalogue isn't enough: only an adapter that passes as installed may have its
  // declarations replaced.
  if (voiceCatalog?.task !== 'speech' || !reviewedSpeechWorker(adapter, folders)) return undefined;
  const declared = readSpeechDeclarations(folders.modelAdapterRoot);
  if (!declared) return undefined;
  // A manifest in neither shape, be it current or changed by hand, gives nothing, so the caller
  // can keep it as it is.
  const isEarlier =
    takesNoReference(adapter, voiceCatalog) ||
    takesOneReference(adapter, voiceCatalog, declared.voiceCatalog.defaultVoiceId);
  if (!isEarlier) return undefined;
  // Merged name by name. The worker's declaration wins where both have one, and a capability that
  // only the manifest has survives.
  const capabilities = { ...voiceCatalog.capabilities, ...declared.voiceCatalog.capabilities };
  return {
    ...adapter,
    conditioning: declared.conditioning,
    voiceCatalog: { ...declared.voiceCatalog, capabilities },
  };
}

function takesNoReference({ conditioning }: AdapterManifest, catalog: AdapterVoiceCatalog): boolean {
  const { voiceRequired, referenceAudio, voices } = catalog;
  // `voiceRequired` has to be false outright; a catalogue that leaves it out doesn't match.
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
  // Compared as a whole, so a second entry, another role or a further field means that this isn't
  // the earlier shape.
  const reference = { kind: 'audio', roles: ['reference'], maxItems: 1, inputFormat: 'wav' };
  // The single voice must be the worker's own default, and without such a default nothing matches.
  // Capabilities may be absent, empty or just `inlineDirections`, since `every` holds for an empty
  // list.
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

export function readSpeechDeclarations(modelAdapterRoot: string) {
  const file = join(modelAdapterRoot, DECLARATIONS);
  if (!existsSync(file)) return undefined;
  // The type is asserted and not checked, so the file has to hold both fields.
  return parseCatalogJson(readFileSync(file)) as {
    voiceCatalog: AdapterVoiceCatalog;
    conditioning: readonly ConditioningCapability[];
  };
}
