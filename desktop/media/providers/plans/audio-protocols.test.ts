/*
 * Pins down the requests that the audio builders make, and the errors that come instead of a
 * request. Each row names a protocol, gives a declaration with a user's input, and states the plan
 * fields or the message to expect. Rows go through the shared helpers with the kind 'audio', so
 * checks outside the builders count as well, such as prompt length and speed range. The constants
 * below are shared by both tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaProviderRequestPlan } from '../request-plan.ts';
import { BEARER, expectPlan, JSON_TYPE, type PlanCase, planned } from './test-protocol.ts';

/**
 * The blanks are deliberate: expected bodies hold 'rain', so the rows using this prompt also prove
 * that it is trimmed.
 */
const prompt = ' rain ';
const controls = { style: 'ink' };
/**
 * The orvex-tts row sends 0.5, so the lower end of the range has to be accepted.
 */
const speed = { minimum: 0.5, maximum: 2 };
/**
 * These providers take the key in a header of their own, where the other rows expect BEARER.
 */
const XI = { 'xi-api-key': 'KEY', ...JSON_TYPE };

test('each provider of speech, music and sounds gets its request in its own form', () => {
  // Several rows turn on one value. A base ending in /v1/ with the path /v1/speech must yield a
  // single /v1. The voice 'ada/1' becomes ada%2F1 in the path, while the stability text '0.5'
  // becomes a number. 12.3456 seconds become 12346 milliseconds, and a null duration leaves no
  // field behind.
  const cases: [string, PlanCase, Partial<MediaProviderRequestPlan>][] = [
    [
      'openai-tts',
      {
        baseUrl: 'https://api.test/v1/',
        declares: { submit: '/v1/speech', audioTask: 'speech', audioCapabilities: { speed } },
        input: { prompt, controls, voiceId: 'ada', speed: 1.5 },
      },
      {
        url: 'https://api.test/v1/speech',
        headers: BEARER,
        responseType: 'binary',
        body: {
          model: 'a/b c',
          input: 'rain',
          voice: 'ada',
          response_format: 'mp3',
          speed: 1.5,
          style: 'ink',
        },
      },
    ],
    [
      'eleven-tts',
      {
        declares: {
          submit: '/speech/{voice}',
          audioTask: 'speech',
          audioCapabilities: { speed },
          parameters: ['stability'],
          controls: [{ key: 'stability', label: 'Stability', type: 'text', maxLength: 4 }],
        },
        input: { prompt, controls: { stability: '0.5' }, voiceId: 'ada/1', speed: 1 },
      },
      {
        url: 'https://api.test/speech/ada%2F1?output_format=mp3_44100_128',
        headers: XI,
        responseType: 'binary',
        body: { model_id: 'a/b c', text: 'rain', voice_settings: { stability: 0.5, speed: 1 } },
      },
    ],
    [
      'orvex-tts',
      {
        declares: { audioTask: 'speech', audioCapabilities: { speed, pitch: { minimum: -12, maximum: 12 } } },
        input: { prompt, voiceId: 'ada', speed: 0.5, pitch: -2 },
      },
      {
        headers: BEARER,
        body: {
          model: 'a/b c',
          text: 'rain',
          stream: false,
          output_format: 'url',
          voice_setting: { voice_id: 'ada', speed: 0.5, pitch: -2 },
        },
      },
    ],
    [
      'orvex-music',
      {
        declares: {
          audioTask: 'music',
          parameters: ['lyrics'],
          promptOptionalWithParameters: ['lyrics'],
          controls: [{ key: 'lyrics', label: 'Lyrics', type: 'text', maxLength: 100 }],
        },
        input: { controls: { lyrics: 'La la' } },
      },
      {
        headers: BEARER,
        body: { model: 'a/b c', prompt: '', stream: false, output_format: 'url', lyrics: 'La la' },
      },
    ],
    [
      'eleven-music',
      { input: { prompt, controls, duration: 12.3456 } },
      {
        headers: XI,
        responseType: 'binary',
        body: { model_id: 'a/b c', prompt: 'rain', style: 'ink', music_length_ms: 12346 },
      },
    ],
    [
      'eleven-sound-effect',
      { input: { prompt, controls, duration: 2.5 } },
      {
        url: 'https://api.test/make/a/b%20c?output_format=mp3_44100_128',
        headers: XI,
        responseType: 'binary',
        body: { model_id: 'a/b c', text: 'rain', style: 'ink', duration_seconds: 2.5 },
      },
    ],
    [
      'eleven-sound-effect',
      { input: { prompt, duration: null } },
      {
        url: 'https://api.test/make/a/b%20c?output_format=mp3_44100_128',
        headers: XI,
        responseType: 'binary',
        body: { model_id: 'a/b c', text: 'rain' },
      },
    ],
  ];
  for (const [protocol, given, expected] of cases) expectPlan('audio', protocol, given, expected);
});

test('sounds that a provider does not make are refused', () => {
  // Without as const the task would widen to string and no longer fit the declared type.
  const speech = { audioTask: 'speech' } as const;
  const voice = 'MEDIA_PROVIDER_VOICE_UNSUPPORTED';
  // The speed row names no voice and still expects the speed message, so speed must be checked
  // before the voice. The duration 5.5 lies between 4 and 12 but off the steps 4, 6, 8, so range
  // alone is not enough. Two unknown controls must be named together in one message.
  const cases: [string, PlanCase, string][] = [
    ['openai-tts', { declares: speech, input: { prompt } }, voice],
    ['openai-tts', { declares: { ...speech, voices: ['ada'] }, input: { prompt, voiceId: 'bob' } }, voice],
    ['eleven-music', { declares: { audioTask: 'music' }, input: { prompt, voiceId: 'ada' } }, voice],
    ['openai-tts', { declares: speech, input: { prompt: ' ', voiceId: 'ada' } }, 'prompt_required'],
    [
      'openai-tts',
      { declares: { ...speech, promptMaxLength: 3 }, input: { prompt, voiceId: 'ada' } },
      'MEDIA_PROVIDER_PROMPT_TOO_LONG',
    ],
    ['openai-tts', { declares: speech, input: { prompt, speed: 2 } }, '语速不在当前执行模型支持的范围内。'],
    ['orvex-music', { input: { prompt } }, 'MEDIA_PROVIDER_LYRICS_REQUIRED'],
    [
      'eleven-sound-effect',
      {
        declares: { audioCapabilities: { duration: { minimum: 4, maximum: 12, step: 2 } } },
        input: { prompt, duration: 5.5 },
      },
      'MEDIA_PROVIDER_DURATION_UNSUPPORTED',
    ],
    [
      'eleven-music',
      { input: { prompt, controls: { mood: 'x', key: 'y' } } },
      '当前模型不支持参数：mood、key。请清除旧参数后再生成。',
    ],
  ];
  for (const [protocol, given, message] of cases) {
    // The call is wrapped so that assert.throws can catch it, and the whole message must match,
    // not a part of it.
    assert.throws(() => planned('audio', protocol, given), { message });
  }
});
