// How a call for a sound says what its model knows under names of its own.
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { numberIn, type Schema, text, whole } from '../parameter-schemas.ts';

const FIELDS = {
  voice: 'speakerVoice',
  referenceVoiceId: 'referenceVoiceId',
  styleInstruction: 'styleInstruction',
  speed: 'speed',
  pitch: 'pitch',
  emotion: 'emotion',
  duration: 'duration',
  durationSeconds: 'duration',
  seed: 'seed',
} as const;
/** What a finished sound can be given as well. */
const ADJUSTED: readonly string[] = ['speed', 'pitch'];

export const SOUND_PARAMETERS: Schema = {
  voice: text(240),
  referenceVoiceId: text(240),
  styleInstruction: text(2000),
  speed: numberIn(0.1, 10),
  pitch: numberIn(-48, 48),
  emotion: text(80),
  duration: numberIn(0, 3600),
  durationSeconds: numberIn(0, 3600),
  seed: whole(0, Number.MAX_SAFE_INTEGER),
};

/** The schema is that of the card's settings; what it doesn't know can't be set. */
export function soundParameters(params: JsonObject, schema: JsonObject): JsonObject {
  const known = objectOf(schema.properties);
  const adjusted = objectOf(objectOf(known.voiceAdjustment).properties);
  const settings: JsonObject = {};
  for (const [name, field] of Object.entries(FIELDS)) {
    const value = params[name];
    if (value === undefined) continue;
    if (Object.hasOwn(known, field)) settings[field] = value;
    else if (ADJUSTED.includes(field) && Object.hasOwn(adjusted, field)) {
      settings.voiceAdjustment = { ...objectOf(settings.voiceAdjustment), [field]: value };
    } else {
      const hint = name === 'voice' ? '，音色库录音使用 referenceVoiceId' : '';
      const advice = `请通过 configuration.read 读取当前节点的模型参数${hint}。`;
      throw failure('INVALID_PARAMS', { text: `不支持此参数：${name}。${advice}` });
    }
  }
  return settings;
}
