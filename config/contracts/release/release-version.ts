// How releases are numbered, and which of two is the newer one.
import { fail } from './fail.ts';

/** The higher a channel ranks, the closer it is to what everybody gets. */
export const CHANNEL_RANK = Object.freeze({ alpha: 0, beta: 1, rc: 2, stable: 3 });
export type ReleaseChannel = keyof typeof CHANNEL_RANK;

export interface ParsedVersion {
  raw: string;
  /** Major, minor and patch. */
  numbers: readonly [number, number, number];
  channel: ReleaseChannel;
  /**
   * Absent when the label has no number, as in "1.0.0-beta".
   */
  sequence?: number;
}

/**
 * Leading zeros are refused, so that no number has two spellings.
 */
const NUMBER = '(0|[1-9]\\d*)';
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-([a-z][a-z\\d-]*)(?:\\.${NUMBER})?)?$`);

export function parseVersion(value: unknown): ParsedVersion {
  const found = typeof value === 'string' ? VERSION.exec(value) : null;
  if (!found) return fail('RELEASE_VERSION_INVALID');
  const [raw, major, minor, patch, channel = 'stable', sequence] = found;
  // A well-formed label that names no channel, such as "preview", gets a code of its own.
  if (!isChannel(channel)) return fail('RELEASE_CHANNEL_MISMATCH');
  const numbers = [Number(major), Number(minor), Number(patch)] as const;
  const last = sequence === undefined ? undefined : Number(sequence);
  if (![...numbers, last ?? 0].every(Number.isSafeInteger)) return fail('RELEASE_VERSION_INVALID');
  return { raw, numbers, channel, ...(last !== undefined && { sequence: last }) };
}

/**
 * Each version becomes five numbers, and the first difference decides: 1.0.0-rc.9 gives [1, 0, 0,
 * 2, 9] and 1.0.0 gives [1, 0, 0, 3, -1], so the answer is -1 at the fourth. Throws when either
 * version cannot be parsed.
 */
export function compareVersions(one: unknown, other: unknown): -1 | 0 | 1 {
  const [left, right] = [parseVersion(one), parseVersion(other)].map(
    ({ numbers, channel, sequence = -1 }) => [...numbers, CHANNEL_RANK[channel], sequence],
  ) as [number[], number[]];
  const at = left.findIndex((number, index) => number !== right[index]);
  if (at < 0) return 0;
  return left[at]! < right[at]! ? -1 : 1;
}

/**
 * Looks at own members only, or "constructor" would pass for a channel.
 */
const isChannel = (label: string): label is ReleaseChannel => Object.hasOwn(CHANNEL_RANK, label);
