// Tells the owner of the catalogue when its settings changed on disk, by this program or by hand.
import { mkdirSync, realpathSync } from 'node:fs';
import type { Watch, WatchFolder } from '../../files/folder-watch.ts';

const SETTLE_MS = 60;

export type ConfigurationSource = 'model-roots' | 'model-adapters' | 'audio-clone';

export interface WatchedConfiguration {
  catalogs: string;
  adapters: string;
  /** The configured roots as they stand on disk; throws while the file is half-written. */
  rootsKey(): string;
  onChanged(source: ConfigurationSource): void;
  watch: WatchFolder;
}

export function createConfigurationWatch({
  catalogs,
  adapters,
  rootsKey,
  onChanged,
  watch,
}: WatchedConfiguration) {
  const watches = new Map<string, Watch>();
  const timers = new Map<string, NodeJS.Timeout>();
  let knownRoots: string | undefined;
  let disposed = false;

  function settled(name: string, work: () => void): void {
    clearTimeout(timers.get(name));
    timers.set(name, setTimeout(() => !disposed && work(), SETTLE_MS).unref());
  }

  function arm(folder: string, onChange: (name: string | undefined) => void): void {
    if (watches.has(folder)) return;
    try {
      const handle = watch(realpathSync.native(folder), {
        recursive: false,
        onChange: (name) => !disposed && onChange(name?.toLowerCase()),
        onEnd: () => watches.delete(folder),
      });
      watches.set(folder, handle);
    } catch {
      // Without a watch nothing is reported; the next reader of the configuration tries again.
    }
  }

  function checkRoots(): void {
    try {
      const current = rootsKey();
      if (current === knownRoots) return;
      knownRoots = current;
    } catch {
      knownRoots = undefined;
      return;
    }
    onChanged('model-roots');
  }

  return Object.freeze({
    /** With the roots that were read just now. Cheap once it runs. */
    start(configuredRoots: string): void {
      if (disposed) return;
      if (!watches.has(catalogs)) {
        knownRoots = configuredRoots;
        try {
          mkdirSync(catalogs, { recursive: true });
        } catch {
          return;
        }
      }
      arm(catalogs, (name) => {
        if (name === 'model-audio-clone.json') onChanged('audio-clone');
        else if (name === undefined || name === 'models.json') settled('roots', checkRoots);
      });
      arm(adapters, (name) => {
        if (name === undefined || name.endsWith('.adapter.json')) {
          settled('adapters', () => onChanged('model-adapters'));
        }
      });
    },
    dispose(): void {
      disposed = true;
      for (const timer of timers.values()) clearTimeout(timer);
      for (const watch of [...watches.values()]) watch.close();
      watches.clear();
    },
  });
}
