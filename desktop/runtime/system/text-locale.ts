// In which letters a program of this system writes the names of files.
import { spawnSync } from 'node:child_process';

/**
 * Where the language that the session names isn't installed, programs fall back to plain ASCII: a browser would call every
 * Chinese file "download", and write one over the other.
 */
export function readableLetters(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return env;
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' });
  // A single setting that is missing, be it for dates alone, undoes them all: it is only complained about.
  return stdout && (stdout.trim() !== 'UTF-8' || stderr) ? { ...env, LC_ALL: 'C.UTF-8' } : env;
}
