// A program that somebody has had written for him often lies among his projects. It comes back with these from whoever had them, and may be
// another one under the same name: it is known by its content, too.
import { hash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isInside } from './contained-path.ts';
import { optionalNames } from './optional-file.ts';
import { isFile, isFolder } from './path-facts.ts';

/** The files below `root` that a program is started with. */
export const programsAmong = (root: string, words: readonly string[], cwd = root): string[] =>
  words.map((word) => resolve(cwd, word)).filter((path) => isInside(root, path) && isFile(path));

const CODE = /\.(?:py[cdw]?|[cm]?[jt]s|node|rb|pl|lua|sh|bat|cmd|ps1|exe|so|dll|jar)$/i;
const PACKAGE = '__init__.py';

/**
 * Digests of these, and of the code beside them or in the folder where they start: a program loads that by its name, before what is
 * installed. Further below there may be very much of it; a folder that was put in the place of the former one is another one all the same.
 */
export function contentOfPrograms(root: string, words: readonly string[], cwd?: string): string[] {
  const programs = programsAmong(root, words, cwd);
  const start = cwd !== undefined && isInside(root, cwd) && isFolder(cwd) ? [cwd] : [];
  const folders = [...new Set([...programs.map((path) => dirname(path)), ...start])].sort();
  const beside = folders.flatMap((folder) =>
    optionalNames(folder).map((name) => join(folder, CODE.test(name) ? name : join(name, PACKAGE))),
  );
  const files = [...new Set([...programs, ...beside])].filter(isFile).sort();
  return [...folders.map(identityOf), ...files.map(digestOf)];
}

/** Linux numbers what lies on exFAT, as on most sticks, anew each time. When it was made can't be set there, as unpackers do on Windows. */
function identityOf(folder: string): string {
  const { ino, birthtimeMs } = statSync(folder);
  return process.platform !== 'win32' && birthtimeMs > 0 ? `${birthtimeMs}` : `${ino} ${birthtimeMs}`;
}

/** They are asked for at each look at a list, and an interpreter may be among them. */
const digests = new Map<string, { stamp: string; digest: string }>();
/** Reading a larger one, such as what speaks to a graphics card, would hold up the whole server. */
const MOST_READ = 32 * 1024 ** 2;

function digestOf(path: string): string {
  const { size, mtimeMs, ctimeMs } = statSync(path);
  const stamp = [size, mtimeMs, ctimeMs].join();
  const known = digests.get(path);
  if (known?.stamp === stamp) return known.digest;
  const digest = `${basename(path)} ${(size <= MOST_READ && readDigest(path)) || stamp}`;
  digests.set(path, { stamp, digest });
  return digest;
}

/** Nothing for one that can't be read: the others count all the same. */
function readDigest(path: string): string | undefined {
  try {
    return hash('sha256', readFileSync(path));
  } catch {
    return undefined;
  }
}
