// What kind of media a node or an output holds, by its type or by what people call it.

export type PlayableKind = 'image' | 'video' | 'audio';
const BY_TYPE: Readonly<Record<string, PlayableKind | undefined>> = {
  image: 'image',
  image_edit: 'image',
  video: 'video',
  clip: 'video',
  audio: 'audio',
  audio_edit: 'audio',
  voice_change: 'audio',
};

export const mediaKindForNodeType = (type: string): PlayableKind | undefined =>
  Object.hasOwn(BY_TYPE, type) ? BY_TYPE[type] : undefined;
