// Makes a sound effect from its description: here in the page, by a model of the local ComfyUI, or by a cloud service.
import type { OrderPlace } from '../../../config/contracts/cloud-media/cloud-orders.ts';
import {
  mediaProviderProtocols,
  providerPromptValue,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaProviderSubmitResult } from '../../../config/contracts/cloud-media/provider-requests.ts';
import { type ComfyRunReceipt, isForgottenRun } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyRunQueued } from '../../../config/contracts/comfy/run-requests.ts';
import { DRAWING_SOUND_RATE } from '../../../config/contracts/drawing/drawingSound.ts';
import { failure, isFailure, thrown } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import shippedModel from '../../../config/model-audio-sound-effect.json' with { type: 'json' };
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { decodeSound } from './decode-sound.ts';
import { synthesizeLocalSoundEffect } from './local-synthesis.ts';
import {
  decodeSoundEffectSample,
  type SoundChannel,
  type SoundEffectRequest,
  type SoundEffectSample,
} from './sound-effect.ts';

/** Comes with the application. */
export const SOUND_EFFECT_MODEL_WORKFLOW = {
  workflowId: shippedModel.workflowId,
  label: 'Stable Audio 3 Small SFX',
  duration: { ...shippedModel.duration, step: 0.1 },
  slots: shippedModel.slots,
};

/** The one cloud service that makes sound effects. */
export const soundEffectProvider = mediaProviderProtocols.find(
  ({ audioTask }) => audioTask === 'sound-effect',
)!;

/**
 * Where the provider's protocol states no limits of its own, these stand in: a prompt length of
 * 450, and 0.5 to 30 seconds in steps of 0.1.
 */
export const SOUND_EFFECT_CLOUD_LIMITS = {
  promptLength: soundEffectProvider.promptMaxLength ?? 450,
  duration: soundEffectProvider.audioCapabilities?.duration || { minimum: 0.5, maximum: 30, step: 0.1 },
};

/**
 * Compared with the length of the Base64 text, not with the decoded bytes: 12 MiB of text hold at
 * most 9 MiB of sound.
 */
const ENCODED_LIMIT = 12 * 1024 ** 2;
const MODEL_RATE = 44_100;
const LOOK_MS = 120_000;
/** All looks together may take an hour. */
const MOST_LOOKS = 30;
const NEEDS_PROJECT = '请先打开项目，再生成音效。';
/**
 * One of these must be the whole of a refusal's message, code or error; a longer text that merely
 * contains it does not count.
 */
const NEEDS_LOCAL_COMFY = [
  'AUDIO_SOUND_EFFECT_LOCAL_COMFY_REQUIRED',
  'INFERENCE_ADAPTER_REQUIRES_MODEL_ROUTE',
];

interface Sound {
  readonly sampleRate: number;
  readonly channels: readonly SoundChannel[];
}

/**
 * A locally synthesized sound shares the limits of the cloud, as only 'model' brings its own.
 */
export const soundEffectDuration = (mode: SoundEffectRequest['mode']) =>
  mode === 'model' ? SOUND_EFFECT_MODEL_WORKFLOW.duration : SOUND_EFFECT_CLOUD_LIMITS.duration;

/**
 * Checks the length, shapes the description and draws a seed before makeSound chooses the maker.
 * The sample keeps the shaped description, not the words as they were typed.
 */
export async function generateSoundEffect(
  request: SoundEffectRequest,
  context?: CanvasScope,
): Promise<SoundEffectSample> {
  const backend = getLocalBackend(context);
  // A remote desktop gets the request as it stands, before any check of this function. What it
  // answers is unknown data until decodeSoundEffectSample has checked its rate and channels.
  if (backend.offers('remoteDesktopNodeAction')) {
    if (!context) throw new Error(NEEDS_PROJECT);
    const action = { ...context, action: 'sound-effect-generate', payload: { request } };
    return decodeSoundEffectSample(await backend.remoteDesktopNodeAction(action));
  }
  const { mode, seconds } = request;
  const description = providerPromptValue(soundEffectProvider, { prompt: request.description });
  const { minimum, maximum } = soundEffectDuration(mode);
  // NaN is neither below the minimum nor above the maximum, so the two comparisons alone would let
  // it through.
  if (!isFiniteNumber(seconds) || seconds < minimum || seconds > maximum) {
    throw failure('sound_effect_length_invalid');
  }
  const id = randomUUID();
  // The first eight hex digits make a whole number that fits 32 bits: '0000002a' gives 42. Each
  // press has a new id, so the same words can sound different.
  const seed = Number.parseInt(id.slice(0, 8), 16);
  const asked = { ...request, description };
  return { id, request: asked, ...(await makeSound(asked, seed, backend, context)) };
}

async function makeSound(
  request: SoundEffectRequest,
  seed: number,
  backend: LocalBackend,
  context: CanvasScope | undefined,
): Promise<Sound> {
  const { mode, description, seconds } = request;
  // Local synthesis gives one channel of finished samples, so it needs neither the backend nor the
  // decoder that the other two modes share.
  if (mode === 'local') {
    const channels = [synthesizeLocalSoundEffect(description, seconds, seed)];
    return { sampleRate: DRAWING_SOUND_RATE, channels };
  }
  const answer =
    mode === 'model'
      ? await runLocalModel(request, seed, backend, context)
      : await askCloud(request, backend, context);
  // The bound is the longest the mode allows, not the length that was asked for.
  return decodeModelSoundEffect(answer, soundEffectDuration(mode).maximum);
}

/**
 * Both fields come from outside and stay unknown until decodeModelSoundEffect has looked at them.
 */
interface EncodedSound {
  readonly base64: unknown;
  readonly contentType: unknown;
}

async function runLocalModel(
  { description, seconds }: SoundEffectRequest,
  seed: number,
  backend: LocalBackend,
  context: CanvasScope | undefined,
): Promise<EncodedSound> {
  const { offers, comfyRunQueue, comfyRunWait, comfyOutputPromote } = backend;
  // All three are asked for before anything is queued, so no run is started that could not be
  // waited for or fetched.
  if (!offers('comfyRunQueue', 'comfyRunWait', 'comfyOutputPromote'))
    throw failure('sound_effect_local_models_unavailable');
  if (!context) throw new Error(NEEDS_PROJECT);
  const { workflowId, slots } = SOUND_EFFECT_MODEL_WORKFLOW;
  // Each slot from the shipped workflow says where its input belongs; only the value is added
  // here. Loop and influence have no slot and are not passed on.
  const queued = await comfyRunQueue({
    ...context,
    workflowId,
    audioPreview: 'sound-effect',
    inputValues: [
      { ...slots.prompt, value: description },
      { ...slots.duration, value: seconds },
      { ...slots.seed, value: seed },
    ],
  });
  // Without a run id there is nothing to wait for, so even an answer that is ok counts as refused.
  if (!queued.ok || !queued.runId) throw refused(queued);
  const run = { projectId: context.projectId, runId: queued.runId };
  const ended = await endOf(() => comfyRunWait({ ...run, timeoutMs: LOOK_MS }));
  // A run that has not succeeded by the last look ends here too. Its own exception message is
  // shown if it has one.
  if (ended.status !== 'succeeded') {
    const reason = textOf(ended.failure?.exceptionMessage);
    throw reason ? new Error(reason) : failure('sound_effect_unfinished');
  }
  const { base64, mimeType } = objectOf(objectOf(await comfyOutputPromote({ ...context, ...run })).preview);
  return { base64, contentType: mimeType };
}

/** A ComfyUI that was restarted has forgotten the run: nobody waits an hour to hear that. */
async function endOf(look: () => Promise<ComfyRunReceipt>): Promise<ComfyRunReceipt> {
  for (let looks = 1; ; looks += 1) {
    const run = await look();
    // Only a look that timed out is repeated. The thirtieth is returned even so, and the caller
    // then treats it by its status.
    if (!run.timedOut || isForgottenRun(run) || looks >= MOST_LOOKS) return run;
  }
}

/**
 * Goes from the most specific reason to the least: a local ComfyUI is needed, a model file is
 * missing, a known failure, then whatever text came along. The first issue stands in for an empty
 * message.
 */
function refused(queued: ComfyRunQueued): Error {
  const { message, code, error, issues, modelStatus } = queued as unknown as JsonObject;
  if ([message, code, error].some((text) => NEEDS_LOCAL_COMFY.includes(textOf(text)))) {
    return failure('sound_effect_local_comfy_required');
  }
  // A single file that is not available is enough.
  if (listOf(modelStatus).some((file) => !objectOf(file).available)) {
    return failure('sound_effect_model_files_missing');
  }
  if (isFailure(queued)) return thrown(queued);
  const issue = textOf(objectOf(listOf(issues)[0]).message);
  return new Error(textOf(message) || issue || '本地音效模型未开始生成，请检查 ComfyUI 状态。');
}

/** One that was paid for when its window closed comes with the next press for the same. */
async function askCloud(
  request: SoundEffectRequest,
  backend: LocalBackend,
  context: CanvasScope | undefined,
): Promise<EncodedSound> {
  const { offers, cloudOrders, cloudOrderAnswer, cloudOrderSettle } = backend;
  if (!offers('submitMediaGeneration')) throw failure('sound_effect_cloud_models_unavailable');
  // Without a project, or where orders cannot be kept, the sound is still ordered, but nothing is
  // recorded that a later press could find.
  if (!context || !offers('cloudOrders', 'cloudOrderAnswer', 'cloudOrderSettle'))
    return orderSound(request, backend);
  const { projectId, canvasId = projectId } = context;
  // It has no card yet.
  const nodeId = `sound-effect:${sha256Hex(JSON.stringify(request))}`;
  // The node id is a hash of the whole request, so the same description, length, mode, loop and
  // influence find the earlier order. A change to any of them makes another order.
  const kept = (await cloudOrders({ projectId })).find((order) => order.nodeId === nodeId);
  const order = { orderId: kept?.orderId ?? randomUUID(), projectId, canvasId, nodeId };
  try {
    // A kept order is asked for its answer instead of being submitted again. Only a new one goes
    // through orderSound, which sends the order's place along so that it can be found later.
    return kept ? soundIn(await cloudOrderAnswer(order)) : await orderSound(request, backend, order);
  } finally {
    // Its user hears what became of it; whoever asks again wants another one.
    await cloudOrderSettle(order).catch((error) => console.warn('[sounds] the order stays on record', error));
  }
}

const soundIn = ({ response }: MediaProviderSubmitResult): EncodedSound => {
  const { base64, contentType } = objectOf(response);
  return { base64, contentType };
};

/**
 * The one way on which loop and influence have an effect. The provider's first model is used.
 */
async function orderSound(
  { description: prompt, seconds, loop, influence }: SoundEffectRequest,
  backend: LocalBackend,
  order?: OrderPlace,
): Promise<EncodedSound> {
  const { id: providerId, models } = soundEffectProvider;
  const answer = await backend.submitMediaGeneration({
    ...(order && { order }),
    providerId,
    kind: 'audio',
    source: 'canvas',
    route: { modelId: models[0]! },
    input: {
      prompt,
      duration: seconds,
      operation: 'generate',
      controls: { loop, prompt_influence: influence },
    },
  });
  return soundIn(answer);
}

export async function decodeModelSoundEffect(
  { base64, contentType }: EncodedSound,
  longestSeconds: number,
): Promise<Sound> {
  const text = textOf(base64);
  // The size is checked before decoding, so an oversized text is refused without its bytes being
  // unpacked.
  if (!text || text.length > ENCODED_LIMIT || !textOf(contentType).startsWith('audio/')) {
    throw failure('sound_effect_not_returned');
  }
  const sound = await decodeSound(new Blob([Uint8Array.fromBase64(text)]), MODEL_RATE);
  const { length, duration, sampleRate, numberOfChannels } = sound;
  // A second of slack allows for models that run slightly over: with a maximum of 30, a sound of
  // 30.8 seconds passes and one of 31.5 does not. More than two channels would not fit a
  // SoundEffectSample.
  if (length === 0 || numberOfChannels > 2 || duration > longestSeconds + 1) {
    throw failure('sound_effect_too_long');
  }
  return {
    sampleRate,
    channels: Array.from({ length: numberOfChannels }, (_, at) => sound.getChannelData(at)),
  };
}

/**
 * Tells whether the cloud can be offered, without ordering anything. A remote desktop answers for
 * itself, and nothing but a plain true counts as yes; otherwise the provider must be among the
 * configured ones.
 */
export async function soundEffectCloudAvailable(context?: CanvasScope): Promise<boolean> {
  const backend = getLocalBackend(context);
  if (backend.offers('remoteDesktopNodeAction') && context) {
    return (
      (await backend.remoteDesktopNodeAction({ ...context, action: 'sound-effect-capability' })) === true
    );
  }
  if (!backend.offers('submitMediaGeneration', 'mediaProviderSettings')) return false;
  const { configuredProviderIds } = await backend.mediaProviderSettings();
  return configuredProviderIds.includes(soundEffectProvider.id);
}
