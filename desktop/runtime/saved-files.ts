// What has become of the files that pages hand out. The browser calls a second "Film.mp4" in a folder "Film (1).mp4", and tells nobody
// that a full disk had no room for one.
import { basename } from 'node:path';
import type { BrowserPipe } from './browser-pipe.ts';

/** Their pages ask at once. */
const KEPT = 100;
/** A browser that is told to keep all files out says nothing. */
const BEGINS_WITHIN_MS = 30_000;

export interface SavedFile {
  readonly isSaved: boolean;
  /** Where the browser doesn't keep it to itself. */
  readonly name?: string;
}

export interface SavedFiles {
  follow(pipe: Pick<BrowserPipe, 'on' | 'send'>): void;
  /** Once it is there, or was given up. */
  fileOf(address: string): Promise<SavedFile>;
}

export function createSavedFiles(): SavedFiles {
  const files = new Map<string, PromiseWithResolvers<SavedFile>>();
  /** The addresses of those that are being written. */
  const underWay = new Map<string, string>();
  const savedFrom = (address: string) => {
    const known = files.get(address);
    if (known) return known;
    const awaited = Promise.withResolvers<SavedFile>();
    files.set(address, awaited);
    const [oldest] = files.keys();
    if (files.size > KEPT) files.delete(oldest!);
    return awaited;
  };
  return Object.freeze<SavedFiles>({
    follow(pipe) {
      pipe.on('Browser.downloadWillBegin', ({ guid, url }) => underWay.set(guid, url));
      pipe.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
        const address = underWay.get(guid);
        if (state === 'inProgress' || address === undefined) return;
        underWay.delete(guid);
        savedFrom(address).resolve({
          isSaved: state === 'completed',
          ...(filePath && { name: basename(filePath) }),
        });
      });
      pipe.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    },
    fileOf(address) {
      const { promise, resolve } = savedFrom(address);
      const giveUp = () => underWay.values().some((each) => each === address) || resolve({ isSaved: false });
      setTimeout(giveUp, BEGINS_WITHIN_MS).unref();
      return promise;
    },
  });
}
