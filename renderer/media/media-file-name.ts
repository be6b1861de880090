import { kindByExtension } from './resources/preview-kind.ts';

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['image/avif', 'avif'],
  ['image/bmp', 'bmp'],
  ['image/svg+xml', 'svg'],
  ['video/mp4', 'mp4'],
  ['video/webm', 'webm'],
  ['video/quicktime', 'mov'],
  ['video/x-matroska', 'mkv'],
  ['audio/mpeg', 'mp3'],
  ['audio/wav', 'wav'],
  ['audio/mp4', 'm4a'],
  ['audio/ogg', 'ogg'],
  ['audio/flac', 'flac'],
]);
const MEDIA: readonly unknown[] = ['image', 'video', 'audio'];

/** A title may have lost its ending, without which neither a program nor a project knows what the file is. */
export function mediaFileName(name: string, mimeType: string): string {
  const extension = EXTENSIONS.get(mimeType.split(';', 1)[0]!.trim().toLowerCase());
  return extension === undefined || MEDIA.includes(kindByExtension(name)) ? name : `${name}.${extension}`;
}
