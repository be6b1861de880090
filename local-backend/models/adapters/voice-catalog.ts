// The voices that an adapter offers, as its manifest or its worker declares them.
import {
  hasOnly,
  isAbsentOr,
  isBoolean,
  type JsonObject,
  pick,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import {
  ADAPTER_VOICE,
  type AdapterVoice,
  type AdapterVoiceCatalog,
  type ConditioningCapability,
} from '../../../config/contracts/models/adapter-manifest.ts';
import {
  type AudioControlCapabilities,
  validateAudioCapabilities,
} from '../../../config/contracts/models/audio-controls.ts';
import { holds } from '../../../config/contracts/schema.ts';

/**
 * Inclusive: 256 voices pass and 257 are refused.
 */
export const MAX_ADAPTER_VOICES = 256;

const TASKS: readonly unknown[] = ['speech', 'voice-change', 'music'];
/**
 * A closed list. A new field has to be added here, or catalogues with it are refused, and also to
 * the returned object below, or it gets lost.
 */
const FIELDS = [
  'voices',
  'task',
  'voiceRequired',
  'referenceAudio',
  'referenceTextRequired',
  'capabilities',
  'voiceDesign',
  'defaultVoiceId',
  'discovery',
];

/** What is declared says what the adapter accepts; it is no proof that a runtime is there. */
export function validateAdapterVoiceCatalog(
  value: unknown,
  kind: string,
  conditioning: readonly ConditioningCapability[] = [],
): AdapterVoiceCatalog | undefined {
  // Having no catalogue is fine for any kind of adapter. Everything that is wrong with a present
  // one throws.
  if (value === undefined) return undefined;
  // The order matters: `hasValidShape` takes the value apart, so it has to be known as an object
  // by then.
  ensure(kind === 'audio' && hasOnly(value, FIELDS) && hasValidShape(value));
  const { voices, task, voiceRequired, voiceDesign, defaultVoiceId, discovery, referenceTextRequired } =
    value;
  const referenceAudio = value.referenceAudio === true;
  // A catalogue that takes reference audio needs an audio input with that role. With the default
  // empty `conditioning` it is therefore refused.
  ensure(
    !referenceAudio ||
      conditioning.some((entry) => entry.kind === 'audio' && entry.roles.includes('reference')),
  );
  const valid = (voices as unknown[]).map(validVoice);
  const ids = new Set(valid.map(({ id }) => id));
  // Ids `a`, `b`, `a` make a set of two for three voices, which is refused.
  ensure(ids.size === valid.length);
  const capabilities = validateVoiceCapabilities(value.capabilities);
  // A voice is designed by a written description, so speech with a text control `styleInstruction`
  // is required. Without capabilities the chain gives undefined, which isn't true, and the
  // catalogue is refused.
  ensure(
    voiceDesign === undefined ||
      (task === 'speech' &&
        capabilities?.controls?.some(({ key, type }) => key === 'styleInstruction' && type === 'text') ===
          true),
  );
  // This also rules out a default beside an empty voice list.
  ensure(defaultVoiceId === undefined || ids.has(defaultVoiceId as string));
  // `referenceAudio` is always present as a boolean, while the other optional fields are left out
  // when absent.
  return Object.freeze({
    voices: Object.freeze(valid),
    referenceAudio,
    ...withoutAbsent({
      discovery,
      task,
      voiceRequired,
      voiceDesign,
      defaultVoiceId,
      referenceTextRequired,
      capabilities,
    }),
  }) as AdapterVoiceCatalog;
}

export function validateVoiceCapabilities(value: unknown): AudioControlCapabilities | undefined {
  try {
    return validateAudioCapabilities(value);
  } catch (error) {
    // Has a code of its own, so it can be told from a bad catalogue; the cause keeps the detail.
    throw new Error('model_adapter_voice_capabilities_invalid', { cause: error });
  }
}

function hasValidShape(value: JsonObject): boolean {
  const { voices, task, voiceRequired, referenceAudio, referenceTextRequired, voiceDesign, discovery } =
    value;
  if (!Array.isArray(voices) || voices.length > MAX_ADAPTER_VOICES) return false;
  const isMusic = task === 'music';
  // Only here may `voiceRequired` be false: for music, or for speech with neither voices nor
  // reference audio. Speech with one voice and `voiceRequired: false` is refused.
  const needsNoVoice = isMusic || (task === 'speech' && referenceAudio !== true && voices.length === 0);
  return (
    (task === undefined || TASKS.includes(task)) &&
    isAbsentOr(voiceRequired, isBoolean) &&
    (voiceRequired !== false || needsNoVoice) &&
    isAbsentOr(referenceAudio, isBoolean) &&
    !(isMusic && referenceAudio) &&
    isAbsentOr(referenceTextRequired, isBoolean) &&
    !(referenceTextRequired && (isMusic || referenceAudio !== true)) &&
    (voiceDesign === undefined || voiceDesign === true) &&
    (discovery === undefined || discovery === 'metadata')
  );
}

function validVoice(value: unknown): AdapterVoice {
  ensure(holds(ADAPTER_VOICE, value));
  // Read from the schema, so a member added there is carried over without a change here.
  const names = Object.keys(ADAPTER_VOICE.members) as (keyof AdapterVoice)[];
  return Object.freeze(pick(value, names)) as AdapterVoice;
}

/**
 * The assertion signature also narrows types: after the calls above, the compiler knows the
 * unknown value as an object.
 */
function ensure(condition: boolean): asserts condition {
  if (!condition) throw new Error('model_adapter_voice_catalog_invalid');
}
