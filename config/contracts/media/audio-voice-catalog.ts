// What a model can speak with: the server says it of every audio model in one record, and the page believes only a sound one.
import clone from '../../model-audio-clone.json' with { type: 'json' };
import {
  isAbsentOr,
  isBoolean,
  isDigest,
  isLabelUpTo,
  isNonBlank,
  isObject,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../json-values.ts';
import { type AudioControlCapabilities, validateAudioCapabilities } from '../models/audio-controls.ts';

export interface AudioVoice {
  readonly id: string;
  readonly name: string;
  readonly kind: 'builtin' | 'cloned';
  readonly language?: string;
  readonly accent?: string;
  readonly gender?: string;
  readonly age?: string;
  readonly description?: string;
  /** What is said in the recording that it imitates. */
  readonly referenceText?: string;
}

/** A voice of CosyVoice that was made ready before. */
export interface AudioVoicePack {
  /**
   * Made from the digest, as "cosyvoice2-pack:" and sha256; isPack refuses any other.
   */
  readonly id: string;
  readonly name: string;
  readonly format: string;
  readonly sha256: string;
  readonly filePath: string;
}

export interface AudioVoiceCatalog {
  readonly schema: typeof AUDIO_VOICE_CATALOG_SCHEMA;
  readonly modelId: string;
  /** "manual": the user writes down a voice that the model is said to have. */
  readonly status: 'ready' | 'manual' | 'unavailable';
  readonly task?: 'speech' | 'voice-change' | 'music';
  readonly voices: readonly AudioVoice[];
  readonly allowManual: boolean;
  /** It imitates a recording. */
  readonly referenceAudio: boolean;
  readonly referenceAudioMaximum?: number;
  readonly referenceTextRequired?: boolean;
  readonly voiceRequired?: boolean;
  /**
   * Must be the id of one of the voices, so an empty list can't have a default.
   */
  readonly defaultVoiceId?: string;
  readonly voicePacks?: readonly AudioVoicePack[];
  readonly voicePackAvailable?: boolean;
  readonly generationAvailable?: boolean;
  /** The endings of files that can be a voice. */
  readonly voiceFormats?: readonly string[];
  readonly referenceVoiceConversion?: boolean;
  readonly conversionAvailable?: boolean;
  readonly conversionCapabilities?: AudioControlCapabilities;
  readonly conversionMessage?: string;
  readonly capabilities?: AudioControlCapabilities;
  readonly workflowBinding?: unknown;
  readonly source?: string;
  readonly code?: string;
  readonly message?: string;
  readonly runtimeVerified?: boolean;
  readonly operations?: readonly string[];
  readonly adapterId?: string;
  readonly runtimeMetadata?: JsonObject;
  readonly discovery?: 'metadata';
  readonly voiceDesign?: true;
}

export interface AudioVoiceQuery {
  readonly modelId: string;
  /** A trained weight, or a pack of voices, that is to speak. */
  readonly voicePath?: string;
  /** Have the runtime load its model first. */
  readonly ensureRuntime?: true;
}

export const AUDIO_VOICE_CATALOG_SCHEMA = 'fabrio.audio-voice-catalog.v1';
export const NATIVE_SPEECH = 'local:cosyvoice';
export const NATIVE_VOICE_CONVERSION = 'local:rvc';
export const NATIVE_VOICE_MODELS: readonly string[] = [NATIVE_SPEECH, NATIVE_VOICE_CONVERSION];

/**
 * Supplies the format that a pack must have and how many packs a catalogue may list.
 */
const { voicePack } = clone['x-cosyvoice'];
const MAX_VOICES = 256;
const MAX_SLOT_TEXT = 128;
/**
 * The longest text allowed for each optional fact about a voice. isVoice goes through these
 * entries, so a fact added here is checked without further code.
 */
const FACTS = { language: 40, accent: 40, gender: 40, age: 40, description: 240 } as const;
const FLAGS = [
  'voicePackAvailable',
  'generationAvailable',
  'conversionAvailable',
  'referenceVoiceConversion',
  'voiceRequired',
];

/** Until more is known of the model. */
export const emptyVoiceCatalog = (modelId: string): AudioVoiceCatalog => ({
  schema: AUDIO_VOICE_CATALOG_SCHEMA,
  modelId,
  status: 'unavailable',
  voices: [],
  allowManual: false,
  referenceAudio: false,
});

/** Answers what it was given. */
export function validateAudioVoiceCatalog(value: unknown, modelId: string): AudioVoiceCatalog {
  // Every unsound member ends in this one error, which doesn't say which of them it was. A sound
  // catalogue is returned as the same object, not a copy.
  if (!isObject(value) || !isSound(value, modelId)) throw new Error('AUDIO_VOICE_CATALOG_INVALID');
  return value as unknown as AudioVoiceCatalog;
}

/**
 * Joins the checks of single members with those that tie members to each other. modelId is the
 * model that was asked about, so a sound record of another model is refused as well. Only the
 * status "ready" has to prove that there is something to speak with.
 */
function isSound(catalog: JsonObject, modelId: string): boolean {
  const { status, task, allowManual, referenceAudio, voiceFormats = [] } = catalog;
  return (
    catalog.schema === AUDIO_VOICE_CATALOG_SCHEMA &&
    catalog.modelId === modelId &&
    ['ready', 'manual', 'unavailable'].includes(String(status)) &&
    [undefined, 'speech', 'voice-change', 'music'].includes(task as string | undefined) &&
    [allowManual, referenceAudio].every(isBoolean) &&
    FLAGS.every((flag) => isAbsentOr(catalog[flag], isBoolean)) &&
    Array.isArray(voiceFormats) &&
    voiceFormats.every((format) => /^[a-z0-9]{1,12}$/.test(String(format))) &&
    hasSoundVoices(catalog) &&
    hasSoundReferences(catalog) &&
    hasSoundPacks(catalog, modelId) &&
    hasSoundWorkflow(catalog, modelId) &&
    [catalog.capabilities, catalog.conversionCapabilities].every(areCapabilities) &&
    (status !== 'ready' || canSpeak(catalog))
  );
}

/**
 * Each entry must pass isVoice before its id is read. The set is smaller than the list as soon as
 * two voices share an id, which refuses the catalogue.
 */
function hasSoundVoices({ voices, defaultVoiceId }: JsonObject): boolean {
  if (!Array.isArray(voices) || voices.length > MAX_VOICES || !voices.every(isVoice)) return false;
  const ids = new Set(voices.map(({ id }) => id));
  return ids.size === voices.length && (defaultVoiceId === undefined || ids.has(defaultVoiceId as string));
}

function isVoice(value: unknown): value is AudioVoice {
  const { id, name, kind, referenceText, ...facts } = objectOf(value);
  return (
    isNonBlank(id) &&
    id.length <= 120 &&
    typeof name === 'string' &&
    (kind === 'builtin' || kind === 'cloned') &&
    isAbsentOr(referenceText, (text): text is string => isTextUpTo(text, 12_000)) &&
    Object.entries(FACTS).every(
      ([fact, limit]) => facts[fact] === undefined || isLabelUpTo(facts[fact], limit),
    )
  );
}

/**
 * A maximum, from 1 to 8, makes sense only where recordings are taken. Saying that no voice is
 * required is open to music, and to speech that has neither voices nor reference recordings: a
 * speech model with one listed voice and voiceRequired false is refused.
 */
function hasSoundReferences({ referenceAudio, referenceAudioMaximum, ...catalog }: JsonObject): boolean {
  const { voiceRequired, task, voices } = catalog;
  const isMaximum =
    isWholeNumber(referenceAudioMaximum) && referenceAudioMaximum >= 1 && referenceAudioMaximum <= 8;
  const speaksAlone = task === 'speech' && !referenceAudio && listOf(voices).length === 0;
  return (
    (referenceAudioMaximum === undefined || (referenceAudio === true && isMaximum)) &&
    (voiceRequired !== false || task === 'music' || speaksAlone)
  );
}

/**
 * Packs and referenceVoiceConversion belong to NATIVE_SPEECH alone. For another model both must be
 * absent, and even an empty list or false is refused.
 */
function hasSoundPacks({ voicePacks, referenceVoiceConversion }: JsonObject, modelId: string): boolean {
  if (modelId !== NATIVE_SPEECH) return voicePacks === undefined && referenceVoiceConversion === undefined;
  const packs = listOf(voicePacks);
  return (
    (voicePacks === undefined || Array.isArray(voicePacks)) &&
    packs.length <= voicePack.maximumFiles &&
    packs.every(isPack) &&
    new Set(packs.map((pack) => objectOf(pack).id)).size === packs.length
  );
}

/**
 * Since the id contains the digest, two packs with the same content also share an id, and
 * hasSoundPacks refuses the pair. The path must be absolute, in Windows or POSIX form, and end in
 * ".pt".
 */
function isPack(value: unknown): boolean {
  const { id, sha256, format, name, filePath } = objectOf(value);
  return (
    isDigest(sha256) &&
    id === `cosyvoice2-pack:${sha256}` &&
    format === voicePack.format &&
    isNonBlank(name) &&
    name.length <= 120 &&
    isTextUpTo(filePath, 1024) &&
    /^(?:[a-z]:[\\/]|\/).*\.pt$/i.test(filePath)
  );
}

/**
 * A binding is optional, but one that is given must belong to this very model: workflowId "abc"
 * fits only the modelId "workflow:abc". It needs slots for the prompt and the reference recording,
 * and one for the reference text if the catalogue says that this text is required.
 */
function hasSoundWorkflow({ workflowBinding, ...catalog }: JsonObject, modelId: string): boolean {
  if (workflowBinding === undefined) return true;
  const { workflowId, sourceSha256, prompt, referenceAudio, referenceText, seed } = objectOf(workflowBinding);
  return (
    modelId === `workflow:${workflowId}` &&
    isDigest(sourceSha256) &&
    catalog.referenceAudio === true &&
    isSlot(prompt) &&
    isSlot(referenceAudio) &&
    isAbsentOr(referenceText, isSlot) &&
    isAbsentOr(seed, isSlot) &&
    (catalog.referenceTextRequired !== true || referenceText !== undefined)
  );
}

/**
 * Names one input of a workflow by its node and parameter; both must be filled in, with at most
 * MAX_SLOT_TEXT characters each.
 */
function isSlot(value: unknown): value is JsonObject {
  const { node_id, parameter } = objectOf(value);
  return [node_id, parameter].every((text) => isNonBlank(text) && text.length <= MAX_SLOT_TEXT);
}

/**
 * Turns the validator's exception into false, so that the caller still fails with the catalogue's
 * own error. What the validator returns isn't used.
 */
function areCapabilities(value: unknown): boolean {
  try {
    validateAudioCapabilities(value);
    return true;
  } catch {
    return false;
  }
}

/**
 * One source is enough: a listed voice, a pack, a reference recording, or music or speech that
 * states it needs no voice. A "voice-change" model with none of the first three can't be "ready",
 * whatever its voiceRequired says.
 */
function canSpeak({ voices, voicePacks, referenceAudio, task, voiceRequired }: JsonObject): boolean {
  const needsNoVoice = (task === 'music' || task === 'speech') && voiceRequired === false;
  return (
    listOf(voices).length > 0 || listOf(voicePacks).length > 0 || referenceAudio === true || needsNoVoice
  );
}
