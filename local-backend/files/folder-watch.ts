// The system's watch on a folder, in the one form that the catalogue uses.
import { type FSWatcher, watch } from 'node:fs';

export interface Watch {
  close(): void;
}

export interface WatchOptions {
  recursive: boolean;
  /** With the changed file's path from the folder, where the system tells it. */
  onChange(name: string | null): void;
  /** The system gave up watching. */
  onEnd(): void;
}

export type WatchFolder = (folder: string, options: WatchOptions) => Watch;

/** Throws when the folder can't be watched. Does not keep the process alive. */
export const watchFolder: WatchFolder = (folder, { recursive, onChange, onEnd }) => {
  const watcher: FSWatcher = watch(folder, { recursive, persistent: false }, (_, name) => onChange(name));
  watcher.once('error', () => {
    watcher.close();
    onEnd();
  });
  watcher.once('close', onEnd);
  return watcher;
};
