// A browser without the desktop gets what its extension sends with the address of the page.
import type { LocalBackend } from '../../backend/local-backend.ts';

const HASH = '#fabrio-import=';
const LINK = 'fabrio://import?';
const MAX_HASH = 90_000;
const MAX_LINK = 28_000;

/** Whether there was something. What could not be queued stays in the address. */
export async function importBrowserRequestFromHash(
  backend: Pick<LocalBackend, 'offers' | 'enqueueBrowserImport'>,
  { hash, pathname, search }: Pick<Location, 'hash' | 'pathname' | 'search'>,
  history: Pick<History, 'state' | 'replaceState'>,
): Promise<boolean> {
  if (!backend.offers('enqueueBrowserImport') || !hash.startsWith(HASH)) return false;
  if (hash.length > MAX_HASH) throw new Error('BROWSER_IMPORT_REQUEST_TOO_LARGE');
  const url = decoded(hash.slice(HASH.length));
  if (url.length > MAX_LINK || !url.startsWith(LINK)) throw new Error('BROWSER_IMPORT_PROTOCOL_INVALID');
  await backend.enqueueBrowserImport({ url });
  history.replaceState(history.state, '', pathname + search);
  return true;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}
