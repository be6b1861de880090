// What ffmpeg and the system say is full of places on this machine, and agents and phones read it.
import { sep } from 'node:path';
import { failure, isFailure, withTexts } from '../../../config/contracts/failure.ts';

/** The same error, with paths that begin in the folders. */
export function withoutPaths(error: Error, folders: readonly string[]): Error {
  // ffmpeg puts marks in front of quotes, and repeats the text of filters, in which a quote is written as several.
  const written = (char: string) => {
    if (/[\\/]/.test(char)) return '[\\\\/]+';
    return char === "'" ? "[\\\\']+" : `\\\\*${RegExp.escape(char)}`;
  };
  const places = folders.map((folder) => Array.from(folder + sep, written).join(''));
  const cleaned = (text: string) => text.replaceAll(new RegExp(places.join('|'), 'g'), '');
  if (isFailure(error)) {
    const { code, values, ...more } = error;
    const told = failure(code, withTexts({ code, values }, cleaned).values, { cause: error });
    // What was kept of the work is named by its path.
    return Object.assign(told, more);
  }
  error.message = cleaned(error.message);
  return error;
}
