// What kind of media a node or an output holds, by its type or by what people call it.

export type PlayableKind = 'image' | 'video' | 'audio';
export type ContentKind = PlayableKind | 'text' | 'script';

const BY_TYPE: Readonly<Record<string, PlayableKind | undefined>> = {
  image: 'image',
  image_edit: 'image',
  video: 'video',
  clip: 'video',
  audio: 'audio',
  audio_edit: 'audio',
  voice_change: 'audio',
};

const SCRIPT_NAME = /剧本|script|screenplay/i;

export const mediaKindForNodeType = (type: string): PlayableKind | undefined =>
  Object.hasOwn(BY_TYPE, type) ? BY_TYPE[type] : undefined;

export function mediaKindForLabel(label: string): PlayableKind | 'text' {
  const name = label.toLowerCase();
  if (/图片|image/.test(name)) return 'image';
  if (/视频|video|片段/.test(name)) return 'video';
  return /音频|audio/.test(name) ? 'audio' : 'text';
}

export function contentKindForLabel(declared: unknown, label: string): ContentKind {
  const kind = typeof declared === 'string' ? declared.trim() : '';
  if (kind === 'clip') return 'video';
  const known = (['script', 'image', 'video', 'audio', 'text'] as const).find((each) => each === kind);
  if (known) return known;
  const named = mediaKindForLabel(label);
  return named === 'text' && SCRIPT_NAME.test(label) ? 'script' : named;
}
