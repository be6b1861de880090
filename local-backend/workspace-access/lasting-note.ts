// What is noted of the agents' work and still has to be known after the next start: read once, and kept beside the projects.
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { replaceFileSync, withSharingRetrySync } from '../files/atomic-file.ts';
import { readSettingsFile } from '../files/settings-file.ts';

export interface LastingNote<Content> {
  /** Fails where it can't be read. Whoever does so before a change leaves none that isn't noted. */
  read(): Content;
  keep(content: Content): void;
}

export function lastingNote<Content extends object>(
  file: string,
  contentOf: (stored: JsonObject) => Content,
): LastingNote<Content> {
  let known: Content | undefined;
  return Object.freeze({
    read() {
      known ??= contentOf(withSharingRetrySync(() => readSettingsFile(file)) ?? {});
      return known;
    },
    keep(content: Content) {
      known = content;
      try {
        replaceFileSync(file, JSON.stringify(content));
      } catch (error) {
        // What it tells of has happened all the same, and is known until the next start.
        console.error(`[workspace] ${file} could not be written`, error);
      }
    },
  });
}
