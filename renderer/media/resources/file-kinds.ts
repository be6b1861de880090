// What a file is to an empty card, before anybody has looked into it.
import type { ImportKind } from '../../../config/contracts/asset-operations.ts';
import { MADE_ANEW } from '../../../config/contracts/media/made-anew.ts';

const EXTENSIONS: Readonly<Record<ImportKind | 'text', string>> = {
  image: `png jpg jpeg webp gif bmp svg avif ${MADE_ANEW.image.join(' ')}`,
  video: `mp4 mov mkv webm ${MADE_ANEW.video.join(' ')}`,
  audio: `mp3 wav flac ogg m4a ${MADE_ANEW.audio.join(' ')}`,
  text: 'txt md json',
  file: 'pdf docx csv xlsx pptx vesktable',
};
const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as ImportKind | 'text'] as const),
  ),
);

export function mediaKindForExtension(fileName: string): ImportKind | 'text' {
  const [, extension = ''] = /\.([^.]*)$/.exec(fileName) ?? [];
  return KINDS.get(extension.toLowerCase()) ?? 'file';
}

/** What the file says it is goes before its name. */
export function emptyMediaKindForFile(fileName: string, mimeType = ''): ImportKind {
  const [, family] = /^(image|video|audio)\//.exec(mimeType) ?? [];
  if (family) return family as ImportKind;
  const kind = mediaKindForExtension(fileName);
  return kind === 'text' ? 'file' : kind;
}
