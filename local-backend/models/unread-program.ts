// A file among the projects may name a program, and somebody else may have written it: its user reads what is started before it
// first starts here.
import { hash } from 'node:crypto';
import { failure } from '../../config/contracts/failure.ts';
import type { OwnMarks } from '../files/own-marks.ts';

export interface NamedProgram {
  /** What it runs, as its user knows it. */
  readonly model: string;
  readonly digest: string;
  /** The words that it is started with. */
  readonly code: string;
}

/** A runtime of voices, with the interpreter that runs it. */
export interface VoiceProgram {
  readonly root: string;
  readonly python: string;
}

export const voiceProgramMark = ({ root, python }: VoiceProgram): string =>
  hash('sha256', JSON.stringify([root, python]));

export const namedVoiceProgram = (model: string, program: VoiceProgram): NamedProgram => ({
  model,
  digest: voiceProgramMark(program),
  code: [program.python, program.root].join('\n'),
});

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
