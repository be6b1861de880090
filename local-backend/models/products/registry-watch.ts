// Notices when a file of the registry changes on disk, and has it read again.
import { realpathSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { Watch, WatchFolder } from '../../files/folder-watch.ts';

interface WatchedFolder {
  names: ReadonlySet<string>;
  watch: Watch;
}

/** Watches folders, since a file that is replaced takes its own watch with it. */
export function createRegistryWatch(watch: WatchFolder, onChanged: () => void) {
  const folders = new Map<string, WatchedFolder>();
  let covered = '';

  function open(folder: string, names: ReadonlySet<string>): void {
    const known = folders.get(folder);
    if (known) {
      known.names = names;
      return;
    }
    try {
      const handle = watch(realpathSync.native(folder), {
        recursive: false,
        onChange(name) {
          if (name === null || folders.get(folder)?.names.has(name.toLowerCase())) onChanged();
        },
        onEnd() {
          if (folders.delete(folder)) onChanged();
        },
      });
      folders.set(folder, { names, watch: handle });
    } catch {
      // Its changes are seen at the next read.
    }
  }

  return Object.freeze({
    /** From now on, these are the files that count. */
    cover(files: readonly string[]): void {
      const wanted = new Map<string, Set<string>>();
      for (const file of files) {
        const names = wanted.get(dirname(file)) ?? new Set();
        wanted.set(dirname(file), names.add(basename(file).toLowerCase()));
      }
      const key = files.join('\0');
      if (key === covered && [...wanted.keys()].every((folder) => folders.has(folder))) return;
      covered = key;
      for (const [folder, names] of wanted) open(folder, names);
      for (const [folder, { watch: handle }] of folders) {
        if (wanted.has(folder)) continue;
        folders.delete(folder);
        handle.close();
      }
    },
    close(): void {
      const open = [...folders.values()];
      folders.clear();
      for (const { watch: handle } of open) handle.close();
    },
  });
}
