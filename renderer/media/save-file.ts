import { mediaFileName } from './media-file-name.ts';

/** The download has begun by then. */
const RELEASE_AFTER_MS = 1000;

/** The user takes a file out of the program. */
export function saveFile(content: Blob, name: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = mediaFileName(name, content.type);
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), RELEASE_AFTER_MS);
}
