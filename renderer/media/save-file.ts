import { finding } from '../../config/contracts/failure.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { mediaFileName } from './media-file-name.ts';

/** The download has begun by then. */
const RELEASE_AFTER_MS = 1000;

/** The user takes a file out of the program. A window of the application shows nothing of its downloads, so it is told. */
export function saveFile(content: Blob, name: string): void {
  showToast(finding('project_exported', { name: handOut(content, name) }), { tone: 'success' });
}

/** For whoever has more to tell. Answers what the file is called there. */
export function handOut(content: Blob, name: string): string {
  const link = document.createElement('a');
  // By any other type the browser would choose an ending for a name without one, and whoever has made the project says the type.
  link.href = URL.createObjectURL(new Blob([content], { type: 'application/octet-stream' }));
  link.download = mediaFileName(name, content.type);
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), RELEASE_AFTER_MS);
  return link.download;
}
