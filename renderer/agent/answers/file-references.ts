// Code that is only a list of places in files.

export interface FileReference {
  readonly line: string;
}

const PATH = /^(?:[A-Za-z]:)?[^\s:|<>"'`]*[\\/][^\s:|<>"'`]*\.\w{1,8}(?::\d+(?:[:-]\d+)?)?$/;
const PLACE = /^[^\s:|<>"'`]+\.\w{1,8}:\d+(?:[:-]\d+)?$/;

const LONGEST = 1024;
const isPlace = (line: string): boolean => line.length <= LONGEST && (PATH.test(line) || PLACE.test(line));

/** Nothing for any other code. */
export function fileReferences(code: string): readonly FileReference[] | undefined {
  const lines = code.split(/\r?\n/).map((line) => line.trim());
  const named = [...new Set(lines.filter((line) => line !== ''))];
  const isList = named.length > 0 && named.every(isPlace);
  return isList ? named.map((line) => ({ line })) : undefined;
}
