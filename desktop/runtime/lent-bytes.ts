// Long byte arrays on their way to a page. The page reads them as a file that it is lent, in a fraction of the time that the
// browser's protocol takes for them.
import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface LentBytes {
  /** Answers where they lie; nothing where nothing can be written. */
  lend(id: number, bytes: Uint8Array): string | undefined;
  /** The page has read them, or couldn't: then they are answered once more. */
  takeBack(id: number, isRead: boolean): Uint8Array | undefined;
  /** The document that they were for is gone. */
  clear(): void;
}

/** The folder may go with all it holds whenever no page is open. */
export function createLentBytes(folder: string): LentBytes {
  const lent = new Map<number, { bytes: Uint8Array; path: string }>();

  function takeBack(id: number, isRead: boolean): Uint8Array | undefined {
    const known = lent.get(id);
    lent.delete(id);
    // One that can't be removed goes with the folder.
    if (known) discard(known.path);
    return isRead ? undefined : known?.bytes;
  }

  return {
    lend(id, bytes) {
      const path = join(folder, randomUUID());
      lent.set(id, { bytes, path });
      try {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        writeFileSync(path, bytes, { mode: 0o600, flag: 'wx' });
        return path;
      } catch {
        return undefined;
      }
    },
    takeBack,
    clear() {
      for (const id of [...lent.keys()]) takeBack(id, true);
    },
  };
}

function discard(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {}
}
