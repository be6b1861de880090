import { mimeEssence } from '../../config/contracts/values/mime-essence.ts';
import { kindByExtension, MODEL_TYPES } from './resources/preview-kind.ts';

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
/** Files of many other endings go by these types too. */
const OTHER_EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['application/pdf', 'pdf'],
  ['application/zip', 'zip'],
  ['application/json', 'json'],
  ['application/x-subrip', 'srt'],
  ['text/vtt', 'vtt'],
  ['text/plain', 'txt'],
  ['text/markdown', 'md'],
  ['text/csv', 'csv'],
  ['text/html', 'html'],
]);
const ANY_ENDING = /\.[a-z][a-z0-9]{0,7}$/i;

/** A title may have lost its ending, without which neither a program nor a project knows what the file is. */
export function mediaFileName(name: string, mimeType: string): string {
  const type = mimeEssence(mimeType);
  const media = EXTENSIONS.get(type);
  const isNamed = media ? MEDIA.includes(kindByExtension(name)) : ANY_ENDING.test(name);
  const extension = media ?? MODEL_TYPES[type] ?? OTHER_EXTENSIONS.get(type);
  return isNamed || !extension ? name : `${name}.${extension}`;
}
