// What agents have written since somebody last agreed to a command. It starts without having been read by anybody: by the command itself,
// by what that one loads, or by the settings of its program. So it is put to its user together with the next command.
import { basename } from 'node:path';
import { isInside } from '../files/contained-path.ts';

export interface UnreadFiles {
  note(path: string): void;
  noteMoved(from: string, to: string): void;
  /** Each with its path on the first line, for a command with these words. `named` are told in any case. */
  told(
    words: string,
    lookAt: (path: string) => { path: string; text: string },
    named?: readonly string[],
  ): string[];
  forget(): void;
}

/** Texts by which programs find what they run: packages to install, steps of a build, and tests in the words of a guide. */
const RUN_TEXTS = /(?:^|[\\/])(?:test|CMakeLists)[^\\/]*\.txt$|(?:requirements|constraints)[^.]*\.txt$/i;
/** All others may be code, or say what code is loaded. */
export const isRunByNobody = (path: string): boolean =>
  /\.(?:txt|md|srt|vtt|csv|svg|css|html?)$/i.test(path) && !RUN_TEXTS.test(path);
/** Whoever is given more reads none of it. What is beyond is named: the longest, or one would hide all that come after it. */
const MOST = 200_000;

export function createUnreadFiles(): UnreadFiles {
  const paths = new Set<string>();
  return Object.freeze({
    note: (path: string) => void paths.add(path),
    noteMoved(from: string, to: string) {
      const within = [...paths].filter((path) => isInside(from, path));
      for (const path of within) paths.delete(path);
      for (const path of within) paths.add(to + path.slice(from.length));
      // Another one's place may be taken by it.
      if (within.length === 0) paths.add(to);
    },
    told(words: string, lookAt: (path: string) => { path: string; text: string }, named = []) {
      const all = [...new Set([...named, ...paths])].map((place) => ({ place, ...lookAt(place) }));
      const runs = new Set(all.filter(({ place }) => !isRunByNobody(place)));
      // A script may have a text run, and that another one.
      const said = [words, ...[...runs].map(({ text }) => text)];
      for (const text of said) {
        for (const file of all) {
          if (runs.has(file) || !text.includes(basename(file.place))) continue;
          runs.add(file);
          said.push(file.text);
        }
      }
      const found = all.filter((file) => runs.has(file));
      let length = 0;
      const shown = found
        .toSorted((one, other) => one.text.length - other.text.length)
        .filter(({ text }) => {
          length += text.length;
          return text !== '' && length <= MOST;
        });
      return found.map((file) => (shown.includes(file) ? `${file.path}\n${file.text}` : file.path));
    },
    forget: () => paths.clear(),
  });
}
