// How each provider of films wants its request.
import { randomUUID } from 'node:crypto';
import type { CloudReference } from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { ratioOf, requireReferenceRoleCombination } from '../reference-media.ts';
import { bearer, dataUri, keyHeader, present, required } from '../request-plan.ts';
import { type ProtocolBuilder, type ProtocolRequest, promptOf } from './protocol-request.ts';

const RUNWAY_SIZES: Readonly<Record<string, string>> = {
  '16:9': '1280:720',
  '9:16': '720:1280',
  '1:1': '960:960',
  '4:3': '1104:832',
  '3:4': '832:1104',
};
const WAN_SIZES: Readonly<Record<string, string>> = {
  '16:9': '1280*720',
  '9:16': '720*1280',
  '1:1': '960*960',
};

const isFrame = ({ role }: CloudReference) => role === 'first-frame' || role === 'last-frame';
const frameName = ({ role }: CloudReference) => (role === 'last-frame' ? 'last_frame' : 'first_frame');
const lengthOf = ({ input }: ProtocolRequest) => Number(input.duration) || undefined;
const resolutionOf = ({ input }: ProtocolRequest) => input.resolution || undefined;

function videoFields(request: ProtocolRequest): JsonObject {
  const { duration } = request.input;
  return present({
    duration: duration && Number(duration),
    aspect_ratio: ratioOf(request.input),
    resolution: resolutionOf(request),
  });
}

export const VIDEO_PROTOCOLS: Readonly<Record<string, ProtocolBuilder>> = {
  runway(request) {
    const { profile, input, model, references, parameters } = request;
    const [first] = references;
    const ratio = ratioOf(input) ?? '16:9';
    const size = Object.hasOwn(RUNWAY_SIZES, ratio) ? RUNWAY_SIZES[ratio] : undefined;
    if (!size || (!first && ratio !== '16:9' && ratio !== '9:16')) {
      throw new Error('MEDIA_PROVIDER_RATIO_UNSUPPORTED');
    }
    return {
      headers: { ...bearer(profile.apiKey), 'X-Runway-Version': '2024-11-06' },
      body: {
        model,
        promptText: promptOf(request),
        ratio: size,
        duration: lengthOf(request) ?? 5,
        ...parameters,
        ...(first && { promptImage: dataUri(first) }),
      },
    };
  },

  luma(request) {
    const { input, model, references } = request;
    const [first] = references;
    const length = lengthOf(request);
    const video = present({
      duration: length && `${length}s`,
      resolution: resolutionOf(request),
      start_frame: first && { data: dataUri(first) },
    });
    const ratio = present({ aspect_ratio: ratioOf(input) });
    return { body: { model, type: 'video', prompt: promptOf(request), ...ratio, video } };
  },

  xai(request) {
    const [first] = request.references;
    const image = first && { image: { url: dataUri(first) } };
    return { body: { model: request.model, prompt: promptOf(request), ...videoFields(request), ...image } };
  },

  vidu(request) {
    const { profile, model, references, parameters } = request;
    return {
      headers: bearer(profile.apiKey, 'Token'),
      body: {
        model,
        prompt: promptOf(request),
        ...videoFields(request),
        ...parameters,
        ...(references.length && { images: references.map(dataUri) }),
      },
    };
  },

  pixverse(request) {
    const { profile, input, model, references, parameters } = request;
    return {
      headers: { ...keyHeader('API-KEY', profile.apiKey), 'Ai-trace-id': randomUUID() },
      body: {
        model,
        prompt: promptOf(request),
        ...present({
          duration: lengthOf(request),
          aspect_ratio: ratioOf(input),
          quality: resolutionOf(request),
        }),
        ...parameters,
        ...(references.length && { img_id: Number(required(input.uploadedImage, 'uploaded_image')) }),
      },
    };
  },

  orvex(request) {
    const [first] = request.references;
    return {
      body: {
        model: request.model,
        prompt: promptOf(request),
        ...present({ duration: lengthOf(request), resolution: resolutionOf(request) }),
        ...(first && { first_frame_image: dataUri(first) }),
      },
    };
  },

  'orvex-nimbra'(request) {
    const { input, model, references } = request;
    requireReferenceRoleCombination(references);
    const media = references.map((reference) => {
      const kind = reference.kind ?? 'image';
      const role = isFrame(reference) ? frameName(reference) : `reference_${kind}`;
      return { type: `${kind}_url`, [`${kind}_url`]: { url: dataUri(reference) }, role };
    });
    return {
      body: {
        model,
        content: [{ type: 'text', text: promptOf(request) }, ...media],
        ...present({ duration: lengthOf(request), resolution: resolutionOf(request) }),
        ratio: references.some(isFrame) ? 'adaptive' : (ratioOf(input) ?? '16:9'),
      },
    };
  },

  ark(request) {
    const { route, prompt, references } = request;
    const { aspect_ratio: ratio, ...fields } = videoFields(request);
    const media = references.map((reference) => ({
      type: 'image_url',
      image_url: { url: dataUri(reference) },
      role: frameName(reference),
    }));
    return {
      body: {
        model: required(route.deploymentId, 'deployment'),
        content: [...(prompt ? [{ type: 'text', text: prompt }] : []), ...media],
        ...fields,
        ...present({ ratio }),
      },
    };
  },

  wan(request) {
    const { profile, input, model, references } = request;
    const [first] = references;
    if (first ? model.includes('-t2v') : model.includes('-i2v')) {
      throw new Error('MEDIA_PROVIDER_MODE_INPUT_MISMATCH');
    }
    const size = first ? undefined : WAN_SIZES[ratioOf(input) ?? ''];
    return {
      version: '/api/v1',
      headers: { ...bearer(profile.apiKey), 'X-DashScope-Async': 'enable' },
      body: {
        model,
        input: { prompt: promptOf(request), ...(first && { img_url: dataUri(first) }) },
        parameters: present({ duration: lengthOf(request), resolution: resolutionOf(request), size }),
      },
    };
  },

  wan3(request) {
    const { profile, input, model, prompt, references, parameters } = request;
    requireReferenceRoleCombination(references);
    const media = references.map((reference) => {
      const { kind = 'image', temporaryUrl } = reference;
      if (kind !== 'image' && !temporaryUrl?.startsWith('oss://')) {
        throw new Error('MEDIA_PROVIDER_UPLOAD_REQUIRED');
      }
      const type = isFrame(reference) ? frameName(reference) : `reference_${kind}`;
      return { type, url: temporaryUrl ?? dataUri(reference) };
    });
    const isUploaded = references.some(({ temporaryUrl }) => temporaryUrl);
    return {
      version: '/api/v1',
      headers: {
        ...bearer(profile.apiKey),
        'X-DashScope-Async': 'enable',
        ...(isUploaded && { 'X-DashScope-OssResourceResolve': 'enable' }),
      },
      body: {
        model,
        input: { ...(prompt && { prompt }), media },
        parameters: {
          ...parameters,
          ...present({
            ratio: ratioOf(input),
            duration: lengthOf(request),
            resolution: resolutionOf(request),
          }),
        },
      },
    };
  },

  veo(request) {
    const { profile, input, references } = request;
    const [first] = references;
    const image = first && { image: { bytesBase64Encoded: first.base64, mimeType: first.mimeType } };
    return {
      headers: keyHeader('x-goog-api-key', profile.apiKey),
      body: {
        instances: [{ prompt: promptOf(request), ...image }],
        parameters: present({
          aspectRatio: ratioOf(input),
          durationSeconds: lengthOf(request),
          resolution: resolutionOf(request),
        }),
      },
    };
  },

  kling(request) {
    const { input, model, references } = request;
    const [first] = references;
    const length = lengthOf(request);
    return {
      body: {
        model_name: model,
        prompt: promptOf(request),
        ...present({ aspect_ratio: ratioOf(input), duration: length && String(length) }),
        ...(first && { image: first.base64 }),
      },
    };
  },

  pika(request) {
    const { profile, input } = request;
    return {
      headers: keyHeader('X-API-Key', profile.apiKey),
      body: {
        prompt: promptOf(request),
        ...present({
          duration_s: lengthOf(request),
          aspect_ratio: ratioOf(input),
          resolution: resolutionOf(request),
        }),
      },
    };
  },
};
