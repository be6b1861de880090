import { failure, failureOf, finding } from '../../config/contracts/failure.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { mediaFileName } from './media-file-name.ts';

/** The download has begun by then. */
const RELEASE_AFTER_MS = 1000;
/** Whoever has more to tell is read for longer. */
const LONG_NOTICE_MS = 8000;

/**
 * The user takes a file out of the program. A window of the application shows nothing of its downloads, so it is told: by `tell`, from
 * what the file is called there.
 */
export async function saveFile(content: Blob, name: string, tell?: (name: string) => Said): Promise<void> {
  try {
    const savedAs = await handOut(content, name);
    showToast(tell?.(savedAs) ?? finding('project_exported', { name: savedAs }), {
      tone: 'success',
      ...(tell && { milliseconds: LONG_NOTICE_MS }),
    });
  } catch (error) {
    showToast(failureOf(error), { tone: 'error' });
  }
}

/** For whoever tells of it himself. Answers what the file is called there, and fails where it isn't. */
export async function handOut(content: Blob, name: string): Promise<string> {
  const link = document.createElement('a');
  // By any other type the browser would choose an ending for a name without one, and whoever has made the project says the type.
  link.href = URL.createObjectURL(new Blob([content], { type: 'application/octet-stream' }));
  link.download = mediaFileName(name, content.type);
  link.click();
  const { href, download } = link;
  setTimeout(() => URL.revokeObjectURL(href), RELEASE_AFTER_MS);
  const { offers, savedFile } = getLocalBackend();
  const saved = offers('savedFile') ? await savedFile({ address: href }).catch(() => undefined) : undefined;
  if (saved?.isSaved === false) throw failure('file_not_saved', { name: download });
  // Where one of that name lies there already, the browser has given it another one.
  return saved?.name ?? download;
}
