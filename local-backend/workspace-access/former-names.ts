// Under which names its user knows what an agent has renamed, moved or replaced. Nobody is asked about these, so that the question
// whether a file may go would name it by whatever the agent has called it.
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { isObject, isText, listOf } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { lastingNote } from './lasting-note.ts';

export interface FormerNames {
  /** Fails where notes can't be read or stored: before a change, so that none is made that isn't noted. */
  requireLasting(): void;
  /** What was known by one path stands at the other from now on. */
  note(from: string, to: string): void;
  /** The former paths of what is there, and of all that lies in it: the newest first. */
  of(path: string): string[];
  /** It is gone for good. */
  forget(path: string): void;
}

interface Renamed {
  readonly from: string;
  readonly to: string;
}

const MOST = 5000;

const isRenamed = (value: unknown): value is Renamed & object =>
  isObject(value) && isText(value.from) && isText(value.to);

export function createFormerNames(file: string, projectsRoot: string): FormerNames {
  const noted = lastingNote(file, projectsRoot, ({ renamed }) => ({
    renamed: listOf(renamed).filter(isRenamed),
  }));
  const all = (): readonly Renamed[] => noted.read().renamed;
  const keep = (next: Renamed[]) => noted.keep({ renamed: next.slice(-MOST) });

  return Object.freeze({
    requireLasting: noted.requireLasting,
    note(from: string, to: string) {
      const isKnown = all().some((one) => one.to === from);
      const moved = all().map((one) =>
        isInside(from, one.to) ? { ...one, to: join(to, relative(from, one.to)) } : one,
      );
      keep([...moved, ...(isKnown ? [] : [{ from, to }])].filter((one) => one.from !== one.to));
    },
    of: (path: string) =>
      all()
        .filter(({ to }) => isInside(path, to) && existsSync(to))
        .map(({ from }) => from)
        .toReversed(),
    forget(path: string) {
      const left = all().filter(({ to }) => !isInside(path, to));
      if (left.length < all().length) keep(left);
    },
  });
}
