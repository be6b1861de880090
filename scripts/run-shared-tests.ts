// Runs the test files that are named on its input in this one process, one after another. What a file does to the globals is taken
// back before the next.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import { pathToFileURL } from 'node:url';

const timeout = Number(process.argv[2]);
const files = readFileSync(0, 'utf8').split('\n').filter(Boolean);
const usual = Object.getOwnPropertyDescriptors(globalThis);

function takeBackGlobals(): void {
  for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (!Object.hasOwn(usual, name)) Reflect.deleteProperty(globalThis, name);
  }
  Object.defineProperties(globalThis, usual);
}

function run(file: string): Promise<void> {
  return new Promise((resolve) => {
    process.send?.(file);
    // Within it, what the file does before and after its tests concerns no other.
    describe(file, { timeout }, async () => {
      try {
        await import(pathToFileURL(join(import.meta.dirname, '..', file)).href);
      } catch (error) {
        test('can be loaded', () => {
          throw error;
        });
      }
      after(() => resolve());
    });
  });
}

for (const file of files) {
  await run(file);
  takeBackGlobals();
}
