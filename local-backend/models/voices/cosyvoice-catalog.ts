// The voices of a CosyVoice runtime: as the running worker tells them, or as they lie on the disk.
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type AudioControlCapabilities,
  validateAudioCapabilities,
} from '../../../config/contracts/models/audio-controls.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import type { CosyVoiceRuntime } from './find-runtime.ts';
import type { CosyVoicePack, InstalledControlReader, InstalledVoicePacks } from './installed-controls.ts';
import { readRegisteredVoiceDirectory } from './registered-voices.ts';
import { notRetried } from './runtime-folders.ts';
import type { SpeechWorkerClient } from './worker-client.ts';

/** As a runtime tells it: whoever shows it checks its entries. */
export interface CosyVoiceCatalog extends JsonObject {
  builtin?: readonly unknown[];
  cloned?: readonly unknown[];
  /**
   * Unlike the voices above, packs have a known shape, so the selection takes them as they are.
   */
  voicePacks?: readonly CosyVoicePack[];
  voicePackIssues?: readonly unknown[];
  /** The running worker can speak with packs. */
  voicePackAvailable?: boolean;
  referenceVoiceConversion?: boolean;
  capabilities?: AudioControlCapabilities;
  source?: string;
  /**
   * Can be true while runtimeVerified is false: a generation may be tried, although the model
   * hasn't yet been proven to run.
   */
  generationAvailable?: boolean;
  runtimeVerified?: boolean;
  message?: string;
}

const CAPABILITIES_MS = 3000;
/**
 * Tells the user that the runtime is installed but not running, that generating starts it and
 * checks the model, and that a reference recording may be chosen.
 */
const STOPPED = '已安装本地运行时；生成时启动并检验实际模型，可选择参考录音，服务尚未运行。';
/**
 * Only these codes get through to the caller as they are; any other error about a configured
 * runtime is told under one general code.
 */
const TOLD_CODES = ['COSYVOICE_LOCAL_MODEL_REQUIRED', 'COSYVOICE_INSTALLED_API_UNCONFIRMED'];

export async function readRunningCatalog(
  client: Pick<SpeechWorkerClient, 'voices' | 'capabilities'>,
  installed: InstalledVoicePacks,
  { schema, voicePack }: CosyVoiceSettings,
): Promise<CosyVoiceCatalog> {
  const voices = await client.voices();
  const hasPacks = installed.voicePacks.length > 0;
  // Installed packs are laid over what the worker tells and replace fields of the same name.
  // Without packs, nothing about them is added, not even their issues.
  const catalog = { ...voices, ...(hasPacks && installed) };
  const told = await client.capabilities(schema, CAPABILITIES_MS);
  // Capabilities that don't pass the check count as none, so a worker with a malformed answer is
  // treated like an older one and its voices remain usable.
  const capabilities = told && validOrNothing(told.capabilities);
  // An older worker offers only what it always could.
  if (told?.ready !== true || !capabilities)
    return { ...catalog, ...(hasPacks && { voicePackAvailable: false }) };
  return {
    ...catalog,
    referenceVoiceConversion: told.referenceVoiceConversion === true,
    capabilities,
    ...(hasPacks && { voicePackAvailable: told.voicePackFormat === voicePack.format }),
  };
}

/** Starts no worker, and loads no model. */
export async function readInstalledCatalog(
  runtime: CosyVoiceRuntime,
  reader: InstalledControlReader,
  { controls }: CosyVoiceSettings,
): Promise<CosyVoiceCatalog> {
  const profile = await reader.describe(runtime).catch((error: Error) => {
    // A runtime that nobody configured explicitly falls back to the controls from the settings,
    // and its voices are still listed. For a configured one the error is told, since its user
    // expects that very runtime to work.
    if (!runtime.explicit) return { capabilities: controls, referenceVoiceConversion: false };
    const code =
      TOLD_CODES.find((told) => error.message.includes(told)) ??
      'COSYVOICE_CONFIGURED_RUNTIME_METADATA_UNAVAILABLE';
    throw notRetried(code, { cause: error });
  });
  const { capabilities, referenceVoiceConversion } = profile;
  // No worker is asked here, so the built-in list stays empty; the cloned voices and packs are
  // read from the installation.
  return {
    builtin: [],
    cloned: await readRegisteredVoiceDirectory(runtime.root),
    ...(await reader.voicePacks(runtime)),
    voicePackAvailable: true,
    referenceVoiceConversion,
    ...(capabilities && { capabilities }),
    source: 'installed-voice-directory',
    generationAvailable: true,
    runtimeVerified: false,
    message: STOPPED,
  };
}

/**
 * Turns the validator's exception into undefined, so that the caller can decide with a plain
 * condition.
 */
function validOrNothing(capabilities: unknown): AudioControlCapabilities | undefined {
  try {
    return validateAudioCapabilities(capabilities);
  } catch {
    return undefined;
  }
}

export interface SelectedVoice {
  readonly kind: 'builtin' | 'cloned' | 'reference' | 'rvc';
  readonly id?: string;
  readonly name?: string;
  readonly speaker?: string;
  readonly voicePack?: CosyVoicePack;
  readonly selection: 'default' | 'explicit' | 'reference';
}

export interface VoiceSelection {
  /** What the worker is told of the voice. */
  readonly input: JsonObject;
  readonly selectedVoice: SelectedVoice;
}

/**
 * Lacks the selection, which depends on the request and is added once a voice has been found.
 */
type Entry = Pick<VoiceSelection, 'input'> & { readonly voice: Omit<SelectedVoice, 'selection'> };

/** By its id, else by its name; the first one when none is asked for. */
export function selectCatalogVoice(catalog: CosyVoiceCatalog, requestedVoice?: string): VoiceSelection {
  // The order decides the default: built-in voices first, then cloned ones, then packs.
  const entries = [
    ...listOf(catalog.builtin).flatMap(builtinEntry),
    ...listOf(catalog.cloned).flatMap(clonedEntry),
    ...(catalog.voicePacks ?? []).map(packEntry),
  ];
  const named = (field: 'id' | 'name') => entries.filter(({ voice }) => voice[field] === requestedVoice);
  // An empty request counts as none. The default list has at most one entry, so it can't be
  // ambiguous.
  const byId = requestedVoice ? named('id') : entries.slice(0, 1);
  // Names are tried only when no id fits. If one voice has the id `anna` and another the name
  // `anna`, the first is taken without complaint; two voices named `anna` and no such id are
  // ambiguous.
  const [found, ...others] = byId.length > 0 || !requestedVoice ? byId : named('name');
  if (!found) throw new Error(requestedVoice ? 'COSYVOICE_VOICE_UNKNOWN' : 'COSYVOICE_VOICE_UNAVAILABLE');
  if (others.length > 0) throw new Error('COSYVOICE_VOICE_AMBIGUOUS');
  const selection = requestedVoice ? 'explicit' : 'default';
  return { input: found.input, selectedVoice: { ...found.voice, selection } };
}

/**
 * Drops values that aren't text, so a voice with a number for an id can't be found by that id.
 */
const texts = (fields: JsonObject) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => typeof value === 'string'));

function builtinEntry(item: unknown): Entry[] {
  // A runtime may list a bare word instead of an object; `x` then serves as id, name and speaker
  // at once.
  const { spk, id, name }: JsonObject = isObject(item) ? item : { id: item, name: item };
  // Falls through only on null or undefined. A blank spk isn't replaced by the id, and the entry
  // is dropped.
  const speaker = spk ?? id ?? name;
  if (!isNonBlank(speaker)) return [];
  return [
    { input: { mode: 'sft', spk: speaker }, voice: { kind: 'builtin', ...texts({ id, name }), speaker } },
  ];
}

function clonedEntry(item: unknown): Entry[] {
  const { id, name, prompt_audio, prompt_text }: JsonObject = objectOf(item);
  // Without a recording there is nothing to clone from. The empty list makes flatMap leave the
  // entry out, so one bad entry doesn't spoil the catalog.
  if (!isNonBlank(prompt_audio)) return [];
  const words = textOf(prompt_text);
  const input = { mode: 'zeroshot', prompt_audio, ...(words && { prompt_text: words }) };
  return [{ input, voice: { kind: 'cloned', ...texts({ id, name }) } }];
}

/**
 * The worker gets a pack like a cloned voice, with the pack's file in place of the recording. The
 * voicePack field is what tells the two apart afterwards.
 */
const packEntry = (pack: CosyVoicePack): Entry => ({
  input: { mode: 'zeroshot', spk: pack.id, prompt_audio: pack.filePath },
  voice: { kind: 'cloned', id: pack.id, name: pack.name, voicePack: pack },
});
