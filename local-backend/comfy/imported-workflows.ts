// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { machineFolder } from '../files/machine-folder.ts';

const folder = () => join(machineFolder(), 'imported-workflows');

export const wasImported = (sourceSha256: string | undefined): boolean =>
  sourceSha256 !== undefined && existsSync(join(folder(), sourceSha256));

export function noteImported(sourceSha256: string): void {
  try {
    mkdirSync(folder(), { recursive: true, mode: 0o700 });
    writeFileSync(join(folder(), sourceSha256), '');
  } catch (error) {
    // It is there all the same.
    console.error('[comfy] an imported workflow could not be noted', error);
  }
}
