import { finding } from '../../config/contracts/failure.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { mediaFileName } from './media-file-name.ts';

/** The download has begun by then. */
const RELEASE_AFTER_MS = 1000;

/** The user takes a file out of the program. A window of the application shows nothing of its downloads, so it is told. */
export async function saveFile(content: Blob, name: string): Promise<void> {
  const { href, download } = press(content, name);
  const { offers, savedFileName } = getLocalBackend();
  // Where one of that name lies there already, the browser has given it another one.
  const saved = offers('savedFileName') && (await savedFileName({ address: href }).catch(() => null));
  showToast(finding('project_exported', { name: saved || download }), { tone: 'success' });
}

/** For whoever has more to tell. Answers what the file is called there. */
export const handOut = (content: Blob, name: string): string => press(content, name).download;

function press(content: Blob, name: string): HTMLAnchorElement {
  const link = document.createElement('a');
  // By any other type the browser would choose an ending for a name without one, and whoever has made the project says the type.
  link.href = URL.createObjectURL(new Blob([content], { type: 'application/octet-stream' }));
  link.download = mediaFileName(name, content.type);
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), RELEASE_AFTER_MS);
  return link;
}
