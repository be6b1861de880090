// What the browser has called the files that its pages hand out: a second "Film.mp4" in a folder becomes "Film (1).mp4".
import { basename } from 'node:path';
import type { BrowserPipe } from './browser-pipe.ts';

/** Their pages ask at once. */
const KEPT = 100;

export interface SavedFiles {
  follow(pipe: Pick<BrowserPipe, 'on' | 'send'>): void;
  /** Once the file is there; null for one that isn't, or whose name the browser keeps to itself. */
  nameOf(address: string): Promise<string | null>;
}

export function createSavedFiles(): SavedFiles {
  const names = new Map<string, PromiseWithResolvers<string | null>>();
  const savedFrom = (address: string) => {
    const known = names.get(address);
    if (known) return known;
    const awaited = Promise.withResolvers<string | null>();
    names.set(address, awaited);
    const [oldest] = names.keys();
    if (names.size > KEPT) names.delete(oldest!);
    return awaited;
  };
  return Object.freeze<SavedFiles>({
    follow(pipe) {
      const addresses = new Map<string, string>();
      pipe.on('Browser.downloadWillBegin', ({ guid, url }) => addresses.set(guid, url));
      pipe.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
        const address = addresses.get(guid);
        if (state === 'inProgress' || address === undefined) return;
        addresses.delete(guid);
        savedFrom(address).resolve((state === 'completed' && filePath && basename(filePath)) || null);
      });
      pipe.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    },
    nameOf: (address) => savedFrom(address).promise,
  });
}
