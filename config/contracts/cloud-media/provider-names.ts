// What cloud providers are called, and the models of those that the table of protocols doesn't describe.
import type { CloudMediaKind } from './provider-protocol.ts';

const NAMES: Readonly<Record<string, string>> = {
  bfl: 'Black Forest Labs',
  'codex-cli-image': 'Codex',
  comfyui: 'ComfyUI',
  dashscope: 'Alibaba Cloud',
  elevenlabs: 'ElevenLabs',
  fal: 'fal',
  'google-gemini': 'Google Gemini',
  kling: 'Kling',
  liblib: 'LiblibAI',
  luma: 'Luma',
  meshy: 'Meshy',
  'openai-compatible': '自己的图像服务',
  'openai-audio': 'OpenAI',
  'openai-image': 'OpenAI',
  pixverse: 'PixVerse',
  rodin: 'Rodin',
  runninghub: 'RunningHub',
  runway: 'Runway',
  vidu: 'Vidu',
  'volcengine-ark': 'Volcengine Ark',
  xai: 'xAI',
};

/** Whom most people know who don't read Chinese, best known first. */
export const KNOWN_EVERYWHERE: readonly string[] = ['openai-image', 'openai-audio', 'google-gemini'];

/** Newest first; each may be followed by a date. */
export const GPT_IMAGE_MODELS = [
  'gpt-image-2.5-sunburst',
  'gpt-image-2.5-flare',
  'gpt-image-2',
  'gpt-image-1.5',
  'gpt-image-1',
  'gpt-image-1-mini',
] as const;
/** A service of one's own: only its user knows what it serves. */
export const OWN_IMAGE_SERVICE = 'openai-compatible';
export const MAX_GPT_IMAGE_REFERENCES = 8;

export const OTHER_PROVIDER_MODELS: readonly {
  readonly id: string;
  readonly kind: CloudMediaKind;
  readonly models: readonly string[];
}[] = [{ id: 'openai-image', kind: 'image', models: GPT_IMAGE_MODELS }];

export const mediaProviderName = (providerId: string): string =>
  Object.hasOwn(NAMES, providerId) ? NAMES[providerId]! : providerId;
