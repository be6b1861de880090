// A program that was found in a folder of models or voices may have come with somebody else's voice: it starts once its user has read
// which one it is.
import { openOwnMarks } from '../../files/own-marks.ts';
import {
  namedVoiceProgram,
  requireReadProgram,
  type VoiceProgram,
  voiceProgramMark,
} from '../unread-program.ts';

export type IsKnown = (program: VoiceProgram) => boolean;

export interface Found {
  /** Nothing of it is started yet. */
  readonly isUnread?: true;
}

/** `present` tells which ones were there before anybody was asked: their user works with them. */
export function openFoundPrograms(place: string, present: () => readonly VoiceProgram[]) {
  const own = openOwnMarks('own-found-programs', place, () => present().map(voiceProgramMark));
  return Object.freeze({
    isKnown: ((program) => own.has(voiceProgramMark(program))) satisfies IsKnown,
    requireRead: (model: string, program: VoiceProgram, read?: readonly unknown[]): void =>
      requireReadProgram(own, namedVoiceProgram(model, program), read),
  });
}

/** The first one that its user knows, so that no other takes its place; else the first one. */
export function chooseFound<Program extends VoiceProgram>(
  found: Iterable<Program>,
  isKnown: IsKnown,
): (Program & Found) | undefined {
  let first: Program | undefined;
  for (const program of found) {
    if (isKnown(program)) return program;
    first ??= program;
  }
  return first && { ...first, isUnread: true };
}
