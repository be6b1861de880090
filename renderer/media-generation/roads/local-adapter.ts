// The road over the models that run on this machine by an adapter.

import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import { NATIVE_VOICE_MODELS } from '../../../config/contracts/media/audio-voice-catalog.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import {
  aborted,
  type GenerationRoad,
  markNotSubmitted,
  markSubmitted,
  placeBeside,
} from '../executor/generation-run.ts';
import type { VoiceConditioning } from '../voices/voice-conditioning.ts';
import { askedShape } from './asked-shape.ts';
import { receiptResult, refusalError } from './generated-receipt.ts';
import { modelInput } from './model-input.ts';
import { readFirst } from './read-first.ts';

/** In the list of tasks: the worker is gone, and nothing is left to look for. */
const CANCELLED = /[_:]cancelled$/i;
const NO_FIXED_LENGTH = 'AUDIO_FIXED_DURATION_UNSUPPORTED';
const NO_EMOTION: readonly string[] = ['neutral', 'natural'];

export const localAdapterRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state, sourceNodeId, agentScope, audio } = run;
  if (route.providerId !== 'local-adapter') return undefined;
  const { projectId, canvasId, node, kind, operation, progressId, audioBatch } = request;
  const { modelAdapterGenerate } = backend;
  const data = dataOf(node);
  const { voiceAdjustment } = data;
  const asked = {
    projectId,
    canvasId,
    modelId: route.modelId,
    operation,
    sourceNodeId,
    progressId,
    ...agentScope,
    ...audio,
    position: placeBeside(request),
    input: {
      ...adapterInput(kind === 'image' ? askedShape(node, operation) : data, kind),
      ...(request.voice && imitatedVoice(request.voice)),
    } as JsonObject,
    ...(kind === 'audio' && voiceAdjustment && { voiceAdjustment }),
    ...(audioBatch && { audioBatch }),
  };
  // A sound has a length once it is made, but a voice can't be told how long to speak.
  const isMeasured = Boolean(data.assetId);
  if (NATIVE_VOICE_MODELS.includes(route.modelId)) {
    if (operation === 'voice-change') asked.input = withoutStyle(asked.input);
    if (isMeasured) asked.input = withoutFindings(asked.input);
  }
  markSubmitted(run, route);
  const isPressed = !request.forPhone && !agentScope.agentRequestId;
  const send = (request: typeof asked) =>
    isPressed
      ? readFirst((readCode) => modelAdapterGenerate({ ...request, readCode }))
      : modelAdapterGenerate(request);
  const generate = (request: typeof asked) =>
    send(request).catch((error) => {
      if (!CANCELLED.test(callerText(failureOf(error)))) throw error;
      markNotSubmitted(state);
      throw aborted();
    });
  let answer = await generate(asked);
  // Other models tell only now, before anything was started.
  if (!answer.ok && answer.submitted === false && isMeasured && answer.code === NO_FIXED_LENGTH) {
    answer = await generate({ ...asked, input: withoutLength(asked.input) });
  }
  if (!answer.ok) {
    if (answer.submitted === false) markNotSubmitted(state);
    if (CANCELLED.test(answer.message ?? '')) throw aborted();
    throw refusalError(answer);
  }
  const { backend: made, mediaUrl, generationRequestId } = answer;
  return {
    ...receiptResult(made, answer),
    ...withoutAbsent({ mediaUrl }),
    response: { generationRequestId },
  };
};

const withoutLength = ({ duration: _, ...input }: JsonObject): JsonObject => input;

/** A recording is said again as it was spoken: the voices refuse to be told how. */
const withoutStyle = ({ emotion: _, controls: _controls, ...input }: JsonObject): JsonObject => input;

/** A voice that spoke without emotion has noted that in the node too. */
function withoutFindings({ emotion, ...input }: JsonObject): JsonObject {
  const isAskedFor = isNonEmptyText(emotion) && !NO_EMOTION.includes(emotion);
  return { ...withoutLength(input), ...(isAskedFor && { emotion }) };
}

/** A recording takes the place of the path by which the node names it. */
const imitatedVoice = ({ conditioning, voicePath, voiceText }: VoiceConditioning): JsonObject => ({
  voicePath,
  voiceText,
  voice: undefined,
  ...(conditioning && { conditioning }),
});

function adapterInput(data: NodeData, kind: string): JsonObject {
  const { conditioning = [], speakerVoicePath, speakerVoice, speakerVoiceText, sourceAssetId } = data;
  return withoutAbsent({
    ...modelInput(data, kind),
    conditioning: conditioning.length > 0 ? conditioning : undefined,
    sourceAssetId: sourceAssetId || undefined,
    ...(kind === 'audio' && {
      voicePath: speakerVoicePath || undefined,
      voiceText: speakerVoiceText || undefined,
      // A voice that is a file needs no name beside it.
      voice: (!speakerVoicePath && speakerVoice) || undefined,
    }),
  });
}
