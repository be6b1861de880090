// Which files agents have worked on, as far as it still has to be known after the next start. It is read once, and its texts are paths:
// those of projects go along when all of these are moved to another place.
import { relative, resolve } from 'node:path';
import { isText, type JsonObject } from '../../config/contracts/json-values.ts';
import { replaceFileSync, withSharingRetrySync } from '../files/atomic-file.ts';
import { isInside } from '../files/contained-path.ts';
import { readSettingsFile } from '../files/settings-file.ts';

export interface LastingNote<Content> {
  read(): Content;
  /** Fails where it can't be read or stored. Whoever asks before a change leaves none that isn't noted. */
  requireLasting(): void;
  keep(content: Content): void;
}

export function lastingNote<Content extends object>(
  file: string,
  projectsRoot: string,
  contentOf: (stored: JsonObject) => Content,
): LastingNote<Content> {
  let known: Content | undefined;
  /** Not before something was stored: its folder may be read-only. */
  let isStored = false;
  const withPaths = (content: object, pathOf: (path: string) => string): string =>
    JSON.stringify(content, (_, value: unknown) => (isText(value) ? pathOf(value) : value));
  const whole = (path: string) => resolve(projectsRoot, path);
  const stored = (path: string) => (isInside(projectsRoot, path) ? relative(projectsRoot, path) : path);

  function read(): Content {
    known ??= contentOf(
      JSON.parse(withPaths(withSharingRetrySync(() => readSettingsFile(file)) ?? {}, whole)),
    );
    return known;
  }
  function store(content: Content): void {
    isStored = false;
    replaceFileSync(file, withPaths(content, stored));
    isStored = true;
  }

  return Object.freeze({
    read,
    requireLasting() {
      const content = read();
      if (!isStored) store(content);
    },
    keep(content: Content) {
      known = content;
      try {
        store(content);
      } catch (error) {
        // What it tells of has happened all the same, and is known until the next start.
        console.error(`[workspace] ${file} could not be written`, error);
      }
    },
  });
}
