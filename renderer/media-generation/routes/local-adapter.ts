// The road over the models that run on this machine by an adapter.

import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { VoiceConditioning } from '../../voices/reference/voice-conditioning.ts';
import {
  aborted,
  type GenerationRoad,
  markNotSubmitted,
  markSubmitted,
  placeBeside,
} from '../executor/generation-run.ts';
import { receiptResult, refusalError } from './generated-receipt.ts';
import { modelInput } from './model-input.ts';

const CANCELLED = 'model_adapter_cancelled';
const NO_FIXED_LENGTH = 'AUDIO_FIXED_DURATION_UNSUPPORTED';

export const localAdapterRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state, sourceNodeId, agentScope, audio } = run;
  if (route.providerId !== 'local-adapter') return undefined;
  const { projectId, canvasId, node, kind, operation, progressId } = request;
  const { modelAdapterGenerate } = backend;
  if (!modelAdapterGenerate) throw failure('MODEL_ADAPTER_AUTHORITY_UNAVAILABLE');
  const { voiceAdjustment } = node.data;
  const asked = {
    ...{ projectId, canvasId, modelId: route.modelId, operation, sourceNodeId, progressId },
    ...{ ...agentScope, ...audio, position: placeBeside(node) },
    input: { ...adapterInput(node.data, kind), ...(request.voice && imitatedVoice(request.voice)) },
    ...(kind === 'audio' && isObject(voiceAdjustment) && { voiceAdjustment }),
  };
  markSubmitted(run, route);
  const generate = (request: typeof asked) =>
    modelAdapterGenerate(request).catch((error) => {
      if (failureOf(error).code !== CANCELLED) throw error;
      // In the list of tasks: the worker is gone, and nothing is left to look for.
      markNotSubmitted(state);
      throw aborted();
    });
  let answer = await generate(asked);
  // A sound has a length once it is made, but a voice can't be told how long to speak. Nothing was started yet.
  if (!answer.ok && answer.submitted === false && node.data.assetId && answer.code === NO_FIXED_LENGTH) {
    const { duration: _, ...input } = asked.input;
    answer = await generate({ ...asked, input: input as typeof asked.input });
  }
  if (!answer.ok) {
    if (answer.submitted === false) markNotSubmitted(state);
    throw refusalError(answer);
  }
  const { backend: made, mediaUrl, generationRequestId } = answer;
  return {
    ...receiptResult(made, answer),
    ...withoutAbsent({ mediaUrl }),
    response: { generationRequestId },
  };
};

/** A recording takes the place of the path by which the node names it. */
const imitatedVoice = ({ conditioning, voicePath, voiceText }: VoiceConditioning): JsonObject => ({
  ...{ voicePath, voiceText, voice: undefined },
  ...(conditioning && { conditioning }),
});

function adapterInput(data: JsonObject, kind: string): JsonObject {
  const { conditioning, speakerVoicePath, speakerVoice, speakerVoiceText, sourceAssetId } = data;
  const textOrNothing = (value: unknown) => (isNonEmptyText(value) ? value : undefined);
  return withoutAbsent({
    ...modelInput(data, kind),
    conditioning: listOf(conditioning).length > 0 ? conditioning : undefined,
    sourceAssetId: textOrNothing(sourceAssetId),
    ...(kind === 'audio' && {
      voicePath: textOrNothing(speakerVoicePath),
      voiceText: textOrNothing(speakerVoiceText),
      // A voice that is a file needs no name beside it.
      voice: speakerVoicePath ? undefined : textOrNothing(speakerVoice),
    }),
  });
}
