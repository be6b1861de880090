// What a file is, told by its name or by what is said of it.
import { kindByExtension } from '../../media/resources/preview-kind.ts';

export type ShownFileKind = 'image' | 'video' | 'audio' | 'document';

const MEDIA: readonly string[] = ['image', 'video', 'audio'];

export function shownFileKind(fileName: string, fileType = ''): ShownFileKind {
  const said = fileType.toLowerCase().split('/', 1)[0]!;
  const kind = MEDIA.includes(said) ? said : (kindByExtension(fileName) ?? '');
  return MEDIA.includes(kind) ? (kind as ShownFileKind) : 'document';
}

/** "PNG"; the kind where the name has none. */
export function fileExtension(fileName: string, kind: string): string {
  const dot = fileName.lastIndexOf('.');
  return (dot < 0 ? kind : fileName.slice(dot + 1)).toUpperCase();
}
