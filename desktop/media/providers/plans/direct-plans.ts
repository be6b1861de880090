// Providers whose requests are fixed here and not declared in the table.
import type {
  CloudMediaInput,
  CloudMediaRoute,
  MediaProviderTaskQuery,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { MediaProviderProfile } from '../provider-settings.ts';
import {
  bearer,
  joined,
  keyHeader,
  type MediaProviderRequestPlan,
  numberOr,
  present,
  required,
} from '../request-plan.ts';

/**
 * 20971520 bytes, measured on the decoded audio and not on the longer base64 text.
 */
const MAX_AUDIO_BYTES = 20 * 1024 * 1024;
const VOICE_CHANGER = 'eleven_multilingual_sts_v2';
/**
 * For runninghub, which gets its key in the body, so no key header belongs here.
 */
const JSON_ONLY = { 'Content-Type': 'application/json' };

/**
 * What a builder returns: a path in place of the full address, which planDirectRequest completes.
 * Everything else, such as body or taskField, passes through unchanged.
 */
type DirectPlan = Omit<MediaProviderRequestPlan, 'url' | 'method' | 'headers'> & {
  path: string;
  /**
   * Left out, the bearer headers are used. When given, they replace those whole, so they must
   * include the key if the provider wants it in a header.
   */
  headers?: Record<string, string>;
  /**
   * The prefix of the path that a base address may already end in; joined uses it so that the
   * prefix is not repeated.
   */
  version?: string;
};
/** Nothing for a kind that the provider doesn't serve. */
type DirectBuilder = (
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
) => DirectPlan | undefined;

/**
 * Serves both openai-compatible and custom. The number of images is held between 1 and 4, so 9
 * becomes 4 and 0 becomes 1, and any response format other than b64_json falls back to url.
 */
const openImages: DirectBuilder = (_profile, { kind, modelId }, input) => {
  if (kind !== 'image') return undefined;
  return {
    path: '/v1/images/generations',
    version: '/v1',
    body: {
      model: modelId,
      prompt: required(input.prompt, 'prompt'),
      n: Math.min(4, Math.max(1, numberOr(input.n, 1))),
      size: input.size ?? '1024x1024',
      response_format: input.responseFormat === 'b64_json' ? 'b64_json' : 'url',
    },
  };
};

/**
 * Keyed by provider id. A builder either returns a plan, returns undefined for a kind it does not
 * serve, or throws when a required value is missing.
 */
const BUILDERS: Readonly<Record<string, DirectBuilder>> = {
  'orvex-api'(_profile, { kind, modelId: model }, input) {
    // A function, so that the prompt is demanded only once the kind is known to be served;
    // otherwise an unsupported kind without a prompt would report the wrong problem.
    const prompt = () => required(input.prompt, 'prompt');
    if (kind === 'video') {
      const duration = numberOr(input.duration, 6);
      const body = { model, prompt: prompt(), duration, resolution: input.resolution ?? '1080P' };
      return { path: '/v1/video_generation', taskField: 'task_id', body };
    }
    if (kind === 'image') {
      const body = {
        model,
        prompt: prompt(),
        aspect_ratio: input.aspectRatio ?? '1:1',
        response_format: 'url',
      };
      return { path: '/v1/image_generation', body };
    }
    if (kind !== 'audio') return undefined;
    // The model name alone chooses between music and speech: melvoy-2.6 goes to music, any other
    // audio model to speech.
    if (model.startsWith('melvoy-')) {
      const body = { model, prompt: prompt(), lyrics: String(input.lyrics ?? '') };
      return { path: '/v1/music_generation', body };
    }
    return {
      path: '/v1/t2a_v2',
      body: { model, text: prompt(), voice_setting: objectOf(input.voiceSetting) },
    };
  },

  'volcengine-ark'(_profile, { kind, deploymentId }, input) {
    // The deployment is sent as the model, and modelId is not used. It is checked before the kind,
    // so a missing one is reported even for a kind that is not served.
    const model = required(deploymentId, 'deployment');
    const prompt = () => required(input.prompt, 'prompt');
    if (kind === 'image') {
      const body = { model, prompt: prompt(), size: input.size ?? '2048x2048', response_format: 'url' };
      return { path: '/api/v3/images/generations', body };
    }
    if (kind !== 'video') return undefined;
    const content = [{ type: 'text', text: prompt() }];
    const body = { model, content, ratio: input.ratio ?? '16:9', duration: numberOr(input.duration, 5) };
    return { path: '/api/v3/contents/generations/tasks', taskField: 'id', body };
  },

  dashscope({ apiKey }, { kind, modelId: model }, input) {
    if (kind !== 'video') return undefined;
    // These defaults replace undefined only; an empty string would be sent as it is.
    const { resolution = '720P', ratio = '16:9' } = input;
    return {
      path: '/api/v1/services/aigc/video-generation/video-synthesis',
      version: '/api/v1',
      headers: { ...bearer(apiKey), 'X-DashScope-Async': 'enable' },
      taskField: 'output.task_id',
      body: {
        model,
        input: {
          prompt: required(input.prompt, 'prompt'),
          ...present({ negative_prompt: input.negativePrompt || undefined }),
        },
        parameters: { resolution, ratio, duration: numberOr(input.duration, 5) },
      },
    };
  },

  'google-gemini'({ apiKey }, { kind, modelId }, input) {
    const headers = keyHeader('x-goog-api-key', apiKey);
    // The id is encoded first and the verb added afterwards, so a/b becomes a%2Fb while the colon
    // before generateContent stays as it is.
    const path = `/v1beta/models/${encodeURIComponent(modelId)}`;
    const text = () => required(input.prompt, 'prompt');
    if (kind === 'image') {
      // The picture is optional: without data only the text part is sent, and without a type it
      // counts as PNG.
      const { imageBase64: data, imageMimeType: mimeType = 'image/png' } = input;
      const parts = [{ text: text() }, ...(data ? [{ inlineData: { mimeType, data } }] : [])];
      const generationConfig = { responseModalities: ['TEXT', 'IMAGE'] };
      return { path: `${path}:generateContent`, headers, body: { contents: [{ parts }], generationConfig } };
    }
    if (kind !== 'video') return undefined;
    const body = { instances: [{ prompt: text() }] };
    return { path: `${path}:predictLongRunning`, headers, taskField: 'name', body };
  },

  elevenlabs({ apiKey }, { kind, modelId }, input) {
    if (kind !== 'audio') return undefined;
    const headers = keyHeader('xi-api-key', apiKey);
    // Must come before the next check, which refuses the voice changer model for every other
    // operation.
    if (input.operation === 'voice-change') return voiceChange(headers, modelId, input);
    if (modelId === VOICE_CHANGER) {
      throw new Error('MEDIA_PROVIDER_OPERATION_UNSUPPORTED:elevenlabs:generate');
    }
    // Seconds to whole milliseconds; without a duration, 10 seconds give 10000.
    const music_length_ms = Math.round(numberOr(input.duration, 10) * 1000);
    return {
      path: '/v1/music',
      headers,
      responseType: 'binary',
      body: { model_id: modelId, prompt: required(input.prompt, 'prompt'), music_length_ms },
    };
  },

  runninghub({ apiKey }, route, input) {
    const workflowId = required(route.workflowId, 'workflow');
    // Called only when the caller gives no node list, so that a ready list needs neither a prompt
    // nor a node id.
    const prompted = () => ({
      nodeId: required(input.promptNodeId, 'prompt_node'),
      fieldName: input.promptField || 'text',
      fieldValue: required(input.prompt, 'prompt'),
    });
    // Any array is taken as it is, even an empty one.
    const nodeInfoList = Array.isArray(input.nodeInfoList) ? input.nodeInfoList : [prompted()];
    return {
      path: '/task/openapi/create',
      headers: JSON_ONLY,
      taskField: 'data.taskId',
      body: { apiKey, workflowId, nodeInfoList },
    };
  },

  'openai-compatible': openImages,
  custom: openImages,
};

/**
 * Builds the multipart request for changing a voice. The voice is checked first, then the presence
 * of the audio, then its decoded size, and the first failure is the one reported.
 */
function voiceChange(headers: Record<string, string>, model: string, input: CloudMediaInput): DirectPlan {
  const voice = encodeURIComponent(required(input.voiceId, 'voice'));
  // Decoding does not throw on bad base64 but skips what it can't read: '====' gives no bytes,
  // which the size check then refuses.
  const audio = Buffer.from(required(input.audioBase64, 'audio'), 'base64');
  if (audio.length < 1 || audio.length > MAX_AUDIO_BYTES) throw new Error('audio_size_invalid');
  // The JSON type must go, because a multipart body needs a Content-Type that names its own
  // boundary.
  const { 'Content-Type': _, ...keyOnly } = headers;
  return {
    path: `/v1/voice-changer/${voice}/stream?output_format=mp3_44100_128`,
    headers: keyOnly,
    responseType: 'binary',
    multipart: {
      audio,
      filename: textOf(input.filename) || 'source.wav',
      model_id: model,
      voice_settings: JSON.stringify(objectOf(input.voiceSettings)),
    },
  };
}

/**
 * Picks the builder by provider id and completes its plan with address, method and headers.
 * Undefined means that the provider or the kind is not served here; errors from a builder pass
 * through.
 */
export function planDirectRequest(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
): MediaProviderRequestPlan | undefined {
  const { providerId, apiKey } = profile;
  // Only own keys count: without hasOwn, an id such as 'constructor' would find a function
  // inherited from Object and call it.
  const plan = Object.hasOwn(BUILDERS, providerId) && BUILDERS[providerId]?.(profile, route, input);
  if (!plan) return undefined;
  const { path, version, headers = bearer(apiKey), ...rest } = plan;
  return { url: joined(profile, path, version), method: 'POST', headers, ...rest };
}

/**
 * Builds the request that asks how a task is getting on, or returns undefined for a provider
 * without such an address here.
 */
export function planDirectStatus(
  profile: MediaProviderProfile,
  { taskId }: MediaProviderTaskQuery,
): MediaProviderRequestPlan | undefined {
  const { providerId, apiKey } = profile;
  const id = encodeURIComponent(taskId);
  // Not bearer(), whose headers include the JSON type, since these GETs carry no body.
  const authorized = { Authorization: `Bearer ${apiKey}` };
  const asked = (path: string, headers: Record<string, string> = authorized, version?: string) => ({
    url: joined(profile, path, version),
    method: 'GET' as const,
    headers,
  });
  switch (providerId) {
    case 'orvex-api':
      return asked(`/v1/query/video_generation?task_id=${id}`);
    case 'volcengine-ark':
      return asked(`/api/v3/contents/generations/tasks/${id}`);
    case 'dashscope':
      // With the version given, a base that already ends in /api/v1 does not get it twice.
      return asked(`/api/v1/tasks/${id}`, authorized, '/api/v1');
    case 'google-gemini':
      // Takes the raw task id, because the encoded one would have its slashes turned into %2F.
      return asked(`/v1beta/${operationName(taskId)}`, { 'x-goog-api-key': apiKey });
    case 'runninghub':
      return {
        ...asked('/task/openapi/outputs', JSON_ONLY),
        method: 'POST',
        body: { apiKey, taskId },
      };
    default:
      return undefined;
  }
}

/** A name with slashes, which came from the provider: it must not lead to another of its addresses. */
function operationName(taskId: string): string {
  // The path already ends in a slash before the name, so '/models/x/operations/y' loses its
  // leading one.
  const name = taskId.replace(/^\/+/, '');
  if (/[?#\\]/.test(name)) {
    throw new Error('MEDIA_PROVIDER_TASK_CONTEXT_MISMATCH');
  }
  return name;
}
