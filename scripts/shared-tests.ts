// Which tests may run in one process, one file after another: those that neither start programs nor change the environment, by
// themselves or through their helpers. Such a program lives on beside the next test, and modules remember what the environment was
// when they first looked. It is read out of the sources each time, so nobody keeps a list.
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** What the services start, they end themselves. */
const OF_TESTS = /\.test\.ts$|(?:^|[\\/])test-[^\\/]+$|^(?:journeys|scripts|stand-ins)[\\/]/;
const IMPORTED = /\b(?:from|import)\s*\(?\s*'([^'\n]+)'/g;
const STARTS_PROGRAMS = /^(?:node:(?:child_process|cluster|worker_threads)|esbuild|puppeteer-core|vite)$/;
const CHANGES_ENVIRONMENT =
  /delete process\.env\b|Object\.assign\(process\.env\b|\bprocess\.env(?:\.\w+|\[[^\]]+\]) (?:\?\?)?= |\bprocess\.chdir\(/;

interface Source {
  /** It needs a process of its own. */
  isSelfish: boolean;
  /** The files that it imports. */
  near: string[];
}

/** Text that a test writes may look like an import, and name a file that isn't there. */
const textOf = (file: string): string =>
  /\.m?[jt]sx?$/.test(file) && existsSync(file) ? readFileSync(file, 'utf8') : '';

function readSource(file: string): Source {
  const text = textOf(file);
  const names = [...text.matchAll(IMPORTED)].map(([, name]) => name!.replace(/\?.*/, ''));
  const isStarting = names.some((name) => STARTS_PROGRAMS.test(name));
  return {
    isSelfish: OF_TESTS.test(file) && (isStarting || CHANGES_ENVIRONMENT.test(text)),
    near: names.filter((name) => name.startsWith('.')).map((name) => join(dirname(file), name)),
  };
}

export function sharedTests(tests: readonly string[]): string[] {
  const sources = new Map<string, Source>();
  return tests.filter((test) => {
    const reached = new Set([test]);
    for (const file of reached) {
      const source = sources.get(file) ?? readSource(file);
      sources.set(file, source);
      if (source.isSelfish) return false;
      for (const next of source.near) reached.add(next);
    }
    return true;
  });
}
