// What agents have written since somebody last agreed to a command. It starts without having been read by anybody: by the command itself,
// by what that one loads, or by the settings of its program. So it is put to its user together with the next command, also on another day.
import { basename } from 'node:path';
import { isText, listOf } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { lastingNote } from './lasting-note.ts';

interface ReadFile {
  path: string;
  text: string;
}
/** Nothing for what lies in another project, or is gone. */
type LookAt = (path: string) => ReadFile | undefined;

export interface UnreadFiles {
  /** Fails where notes can't be read or stored: before a change, so that none is made that isn't noted. */
  requireLasting(): void;
  note(...written: readonly string[]): void;
  noteMoved(from: string, to: string): void;
  /** Each with its path on the first line, for a command with these words. `named` are told in any case. */
  told(words: string, lookAt: LookAt, named?: readonly string[]): string[];
  /** What is told for these words. All else may be run by the next command, unless it is gone for good. */
  noteRead(words: string, lookAt: LookAt, isGone: (path: string) => boolean): void;
}

/** Texts by which programs find what they run: packages to install, steps of a build, and tests in the words of a guide. */
const RUN_TEXTS = /(?:^|[\\/])(?:test|CMakeLists)[^\\/]*\.txt$|(?:requirements|constraints)[^.]*\.txt$/i;
const TEXT_ENDINGS = /\.(?:txt|md|srt|vtt|csv|svg|css|html?)/gi;
const IS_TEXT = new RegExp(`${TEXT_ENDINGS.source}$`, 'i');
/** All others may be code, or say what code is loaded. */
export const isRunByNobody = (path: string): boolean => IS_TEXT.test(path) && !RUN_TEXTS.test(path);
/** Whoever is given more reads none of it. What is beyond is named: the longest, or one would hide all that come after it. */
const MOST = 200_000;

/** Some disks find a file by its name in letters of any size. */
const nameOf = (path: string): string => basename(path).toLowerCase();

/** Which of these texts another one names. There may be thousands of both, so that only what ends like a text is compared. */
function textsNamedIn<Text>(said: string, texts: ReadonlyMap<string, Text>): Text[] {
  const words = said.toLowerCase();
  const lengths = new Set([...texts.keys()].map(({ length }) => length));
  return [...words.matchAll(TEXT_ENDINGS)].flatMap(({ 0: ending, index }) => {
    const end = index + ending.length;
    return [...lengths].flatMap((length) => texts.get(words.slice(Math.max(0, end - length), end)) ?? []);
  });
}

/** Of all projects: a folder outside of them may be open to the agents of each. They stand in this file. */
export function createUnreadFiles(file: string, projectsRoot: string): UnreadFiles {
  const pathsIn = (list: unknown): readonly string[] => listOf(list).filter(isText);
  /** Scripts that were read may run a text that was written anew since. */
  const noted = lastingNote(file, projectsRoot, ({ paths, read }) => ({
    paths: pathsIn(paths),
    read: pathsIn(read),
  }));

  /** By their places. A script may have a text run, and that another one. */
  function runBy(words: string, lookAt: LookAt, named: readonly string[] = []) {
    const { paths, read } = noted.read();
    const places = [...new Set([...named, ...paths])];
    const found = new Map<string, ReadFile>();
    const said = [words];
    const find = (place: string) => {
      const file = found.has(place) ? undefined : lookAt(place);
      if (!file) return;
      found.set(place, file);
      said.push(file.text);
    };
    const isLeft = (place: string) => isRunByNobody(place) && !named.includes(place);
    for (const place of places) if (!isLeft(place)) find(place);
    const texts = Map.groupBy(places.filter(isLeft), nameOf);
    if (texts.size > 0) for (const place of read) said.push(lookAt(place)?.text ?? '');
    for (const text of said) for (const place of textsNamedIn(text, texts).flat()) find(place);
    return places.flatMap((place) => {
      const file = found.get(place);
      return file ? { place, ...file } : [];
    });
  }

  return Object.freeze({
    requireLasting: noted.requireLasting,
    note(...written: readonly string[]) {
      const { paths, read } = noted.read();
      if (written.every((path) => paths.includes(path) && !read.includes(path))) return;
      noted.keep({
        paths: [...new Set([...paths, ...written])],
        read: read.filter((path) => !written.includes(path)),
      });
    },
    noteMoved(from: string, to: string) {
      const { paths, read } = noted.read();
      const moved = (path: string) => (isInside(from, path) ? to + path.slice(from.length) : path);
      // Another one's place may be taken by it.
      const taken = paths.some((path) => isInside(from, path)) ? [] : [to];
      noted.keep({ paths: [...new Set([...paths.map(moved), ...taken])], read: read.map(moved) });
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
    noteRead(words: string, lookAt: LookAt, isGone: (path: string) => boolean) {
      const { paths, read } = noted.read();
      const told = new Set(runBy(words, lookAt).map(({ place }) => place));
      noted.keep({
        paths: paths.filter((path) => !told.has(path) && !isGone(path)),
        read: [...new Set([...read, ...told])].filter((path) => !isGone(path)),
      });
    },
  });
}
