// A file among the projects may name a program, and somebody else may have written it: its user reads what is started before it
// first starts here.
import { failure } from '../../config/contracts/failure.ts';
import type { OwnMarks } from '../files/own-marks.ts';

export interface NamedProgram {
  /** What it runs, as its user knows it. */
  readonly model: string;
  readonly digest: string;
  /** The words that it is started with. */
  readonly code: string;
}

/** `read` holds the digests of what he has read. */
export function requireReadProgram(
  known: OwnMarks,
  { model, digest, code }: NamedProgram,
  read: readonly unknown[] = [],
): void {
  if (known.has(digest)) return;
  if (!read.includes(digest)) throw failure('model_program_unread', { model, digest, code });
  known.add(digest);
}
