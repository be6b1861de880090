// How a call for a sound says what its model knows under names of its own, and how that gets into the settings of its card.

import {
  audioGenerationRecipe,
  audioGenerationRecipeMatches,
} from '../../../../config/canvas-model/kinds/audio-recipe.ts';
import { ownPromptText } from '../../../../config/canvas-model/kinds/own-prompt.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { between, count, optional, textUpTo } from '../../../../config/contracts/schema.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { createNodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameter-configuration.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import type { AudioGenerationContext } from './local-audio-checks.ts';
import type { SoundPlace } from './sound-settings.ts';

const FIELDS = {
  prompt: 'text',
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
type Parameter = keyof typeof FIELDS;
/** What a finished sound can be given as well. */
const ADJUSTED: readonly string[] = ['speed', 'pitch'];
/** What the card says of them doesn't tell whether the model's settings say the same. */
const ALWAYS_WRITTEN: readonly string[] = [...ADJUSTED, 'referenceVoiceId', 'styleInstruction'];

export const SOUND_PARAMETERS = {
  voice: optional(textUpTo(240)),
  referenceVoiceId: optional(textUpTo(240)),
  styleInstruction: optional(textUpTo(2000)),
  speed: optional(between(0.1, 10)),
  pitch: optional(between(-48, 48)),
  emotion: optional(textUpTo(80)),
  duration: optional(between(0, 3600)),
  durationSeconds: optional(between(0, 3600)),
  seed: optional(count),
};

/** What a call gives of them. */
const givenOf = (params: JsonObject): [Parameter, unknown][] =>
  (Object.keys(FIELDS) as Parameter[]).flatMap((name) =>
    params[name] === undefined ? [] : [[name, params[name]]],
  );

/** The schema is that of the card's settings; what it doesn't know can't be set. `before` are the values that it has. */
export function soundParameters(
  params: JsonObject,
  schema: JsonObject,
  { voiceAdjustment }: JsonObject = {},
): JsonObject {
  const known = objectOf(schema.properties);
  const adjusted = objectOf(objectOf(known.voiceAdjustment).properties);
  const settings: JsonObject = {};
  for (const [name, value] of givenOf(params)) {
    const field = FIELDS[name];
    if (Object.hasOwn(known, field)) settings[field] = value;
    else if (ADJUSTED.includes(field) && Object.hasOwn(adjusted, field)) {
      settings.voiceAdjustment = {
        ...objectOf(settings.voiceAdjustment ?? voiceAdjustment),
        [field]: value,
      };
    } else {
      const hint = name === 'voice' ? '，音色库录音使用 referenceVoiceId' : '';
      const advice = `请通过 configuration.read 读取当前节点的模型参数${hint}。`;
      throw failure('INVALID_PARAMS', { text: `不支持此参数：${name}。${advice}` });
    }
  }
  return settings;
}

function saysAlready({ data }: CanvasNode, [name, value]: [Parameter, unknown]): boolean {
  const own = name === 'prompt' ? ownPromptText(dataOf({ data })) : objectOf(data)[FIELDS[name]];
  return own === value && !ALWAYS_WRITTEN.includes(name);
}

/**
 * Writes them into the card that a sound is made for, as long as that is still the one that the document shows; answers the
 * canvas as it is then. A dry run only answers it.
 */
export async function applyAudioGenerationParams(
  document: CanvasDocument,
  { operation, sourceNodeId }: Pick<AudioGenerationContext, 'operation' | 'sourceNodeId'>,
  params: JsonObject,
  { projectId, canvasId, actionId }: SoundPlace,
  backend: LocalBackend,
  dryRun = false,
): Promise<CanvasDocument> {
  const given = givenOf(params);
  const source = document.nodes.find(({ id }) => id === sourceNodeId);
  if (!source || operation !== 'generate' || given.every((each) => saysAlready(source, each))) {
    return document;
  }
  const { projectOpen } = backend;
  const stored = async () => {
    const opened = await projectOpen({ projectId, canvasId });
    const { settings } = document;
    return { ...opened.document, ...(settings && { settings }) };
  };
  const configuration = createNodeParameterConfiguration({
    request: createNodeParameterPlatformRequest(backend),
  });
  const { value, schema, snapshot } = await configuration.load('', {
    projectId,
    canvasId,
    nodeId: source.id,
  });
  const current = await stored();
  const own = current.nodes.find(({ id }) => id === source.id);
  if (!audioGenerationRecipeMatches(audioGenerationRecipe(source), own)) {
    throw failure('MEDIA_AUDIO_GENERATION_SOURCE_CHANGED');
  }
  const values = { ...value, ...soundParameters(params, schema, value) };
  const { nodeData: data } = await configuration.apply('', values, snapshot, dryRun, { actionId });
  if (!dryRun) return stored();
  return { ...current, nodes: current.nodes.map((node) => (node === own ? { ...node, data } : node)) };
}
