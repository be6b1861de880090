// How each provider of speech, music and sounds wants its request.
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';
import { keyHeader, present } from '../request-plan.ts';
import { type ProtocolBuilder, promptOf } from './protocol-request.ts';

/**
 * Starts with the question mark, so it can only follow a path that has no query yet.
 */
const MP3 = '?output_format=mp3_44100_128';

/**
 * Keyed by protocol name. A builder returns just what is particular to its provider; openai-tts,
 * for one, gives no headers and the tests expect the bearer ones.
 */
export const AUDIO_PROTOCOLS: Readonly<Record<string, ProtocolBuilder>> = {
  'openai-tts'(request) {
    // The parameters are spread last in the body, so one named like a fixed field replaces it.
    const { input, model, parameters } = request;
    return {
      version: '/v1',
      responseType: 'binary',
      body: {
        model,
        input: promptOf(request),
        voice: input.voiceId,
        response_format: 'mp3',
        ...present({ speed: input.speed }),
        ...parameters,
      },
    };
  },

  'eleven-tts'(request) {
    const { declaration, profile, input, model, parameters, path } = request;
    // Stability is taken out because it arrives as text, '0.5', and must be sent as the number
    // 0.5.
    const { stability, ...others } = parameters;
    // Encoding keeps a slash in the id from splitting the path: 'ada/1' becomes ada%2F1.
    const voice = encodeURIComponent(textOf(input.voiceId));
    return {
      path: path.replace('{voice}', voice) + MP3,
      headers: keyHeader('xi-api-key', profile.apiKey),
      responseType: 'binary',
      body: {
        model_id: model,
        text: promptOf(request),
        voice_settings: {
          ...others,
          ...(stability !== undefined && { stability: Number(stability) }),
          ...(declaration.audioCapabilities?.speed && present({ speed: input.speed })),
        },
      },
    };
  },

  'orvex-tts'(request) {
    const { input, model } = request;
    const { voiceId, speed, pitch } = input;
    return {
      body: {
        model,
        text: promptOf(request),
        stream: false,
        output_format: 'url',
        voice_setting: present({ voice_id: voiceId, speed, pitch }),
      },
    };
  },

  'orvex-music'({ model, prompt, parameters }) {
    // Blank lyrics count as missing, unless the piece is instrumental or the optimizer is on. The
    // prompt is passed on without promptOf, since it may be empty when lyrics are given.
    const { is_instrumental, lyrics, lyrics_optimizer } = parameters;
    if (!is_instrumental && !isNonBlank(lyrics) && !lyrics_optimizer) {
      throw new Error('MEDIA_PROVIDER_LYRICS_REQUIRED');
    }
    return { body: { model, prompt, stream: false, output_format: 'url', ...parameters } };
  },

  'eleven-music'(request) {
    const { profile, input, model, parameters } = request;
    // A missing duration gives NaN and null gives 0; both are falsy, so the length is left out
    // below.
    const seconds = Number(input.duration);
    return {
      headers: keyHeader('xi-api-key', profile.apiKey),
      responseType: 'binary',
      body: {
        model_id: model,
        prompt: promptOf(request),
        ...parameters,
        ...(seconds && { music_length_ms: Math.round(seconds * 1000) }),
      },
    };
  },

  'eleven-sound-effect'(request) {
    // The duration stays in seconds here, and present drops a null one.
    const { profile, input, model, parameters, path } = request;
    return {
      path: path + MP3,
      headers: keyHeader('xi-api-key', profile.apiKey),
      responseType: 'binary',
      body: {
        model_id: model,
        text: promptOf(request),
        ...parameters,
        ...present({ duration_seconds: input.duration }),
      },
    };
  },
};
