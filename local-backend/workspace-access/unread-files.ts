// What agents have written since somebody last agreed to a command. It starts without having been read by anybody: by the command itself,
// by what that one loads, or by the settings of its program. So it is put to its user together with the next command, also on another day.
import { basename } from 'node:path';
import { isText, listOf } from '../../config/contracts/json-values.ts';
import { replaceFileSync } from '../files/atomic-file.ts';
import { isInside } from '../files/contained-path.ts';
import { readSettingsFile } from '../files/settings-file.ts';

interface ReadFile {
  path: string;
  text: string;
}
/** Nothing for what lies in another project. */
type LookAt = (path: string) => ReadFile | undefined;

export interface UnreadFiles {
  note(path: string): void;
  noteMoved(from: string, to: string): void;
  /** Each with its path on the first line, for a command with these words. `named` are told in any case. */
  told(words: string, lookAt: LookAt, named?: readonly string[]): string[];
  /** What is told for these words. All else may be run by the next command. */
  noteRead(words: string, lookAt: LookAt): void;
}

/** Texts by which programs find what they run: packages to install, steps of a build, and tests in the words of a guide. */
const RUN_TEXTS = /(?:^|[\\/])(?:test|CMakeLists)[^\\/]*\.txt$|(?:requirements|constraints)[^.]*\.txt$/i;
/** All others may be code, or say what code is loaded. */
export const isRunByNobody = (path: string): boolean =>
  /\.(?:txt|md|srt|vtt|csv|svg|css|html?)$/i.test(path) && !RUN_TEXTS.test(path);
/** Whoever is given more reads none of it. What is beyond is named: the longest, or one would hide all that come after it. */
const MOST = 200_000;

interface NotedFiles {
  readonly paths: Set<string>;
  /** Scripts among them may run a text that was written anew since. */
  readonly read: Set<string>;
}

/** Of all projects: a folder outside of them may be open to the agents of each. They stand in this file. */
export function createUnreadFiles(file: string): UnreadFiles {
  let known: NotedFiles | undefined;
  const noted = (): NotedFiles => {
    if (!known) {
      const { paths, read } = readSettingsFile(file) ?? {};
      known = { paths: new Set(listOf(paths).filter(isText)), read: new Set(listOf(read).filter(isText)) };
    }
    return known;
  };

  function keep({ paths, read }: NotedFiles): void {
    try {
      replaceFileSync(file, JSON.stringify({ paths: [...paths], read: [...read] }));
    } catch (error) {
      // It was written all the same, and is known until the next start.
      console.error('[workspace] no note of what an agent has written', error);
    }
  }

  /** By their places. A script may have a text run, and that another one. */
  function runBy(words: string, lookAt: LookAt, named: readonly string[] = []) {
    const { paths, read } = noted();
    const places = new Set([...named, ...paths]);
    const found = new Map<string, ReadFile>();
    const isTextLeft = [...paths].some(isRunByNobody);
    const said = [words, ...(isTextLeft ? [...read].map((place) => lookAt(place)?.text ?? '') : [])];
    const find = (runs: (place: string) => boolean) => {
      for (const place of places) {
        if (found.has(place) || !runs(place)) continue;
        const file = lookAt(place);
        if (!file) continue;
        found.set(place, file);
        said.push(file.text);
      }
    };
    find((place) => named.includes(place) || !isRunByNobody(place));
    for (const text of said) find((place) => text.includes(basename(place)));
    return [...places].flatMap((place) => {
      const file = found.get(place);
      return file ? { place, ...file } : [];
    });
  }

  return Object.freeze({
    note(path: string) {
      const { paths, read } = noted();
      if (paths.has(path) && !read.has(path)) return;
      paths.add(path);
      read.delete(path);
      keep(noted());
    },
    noteMoved(from: string, to: string) {
      const { paths, read } = noted();
      const [unread] = [paths, read].map((places) => {
        const within = [...places].filter((path) => isInside(from, path));
        for (const path of within) places.delete(path);
        for (const path of within) places.add(to + path.slice(from.length));
        return within.length;
      });
      // Another one's place may be taken by it.
      if (unread === 0) paths.add(to);
      keep(noted());
    },
    told(words: string, lookAt: LookAt, named?: readonly string[]) {
      const found = runBy(words, lookAt, named);
      let length = 0;
      const shown = found
        .toSorted((one, other) => one.text.length - other.text.length)
        .filter(({ text }) => {
          length += text.length;
          return text !== '' && length <= MOST;
        });
      return found.map((file) => (shown.includes(file) ? `${file.path}\n${file.text}` : file.path));
    },
    noteRead(words: string, lookAt: LookAt) {
      const { paths, read } = noted();
      for (const { place } of runBy(words, lookAt)) {
        paths.delete(place);
        read.add(place);
      }
      keep(noted());
    },
  });
}
