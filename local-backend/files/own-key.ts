// The key by which this machine knows again what it has written. It never leaves it: no project and no backup takes it along.
import { randomBytes, randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { machineFolder } from './machine-folder.ts';

/** Read once: a save does nothing more with the disk than it has to. */
const keys = new Map<string, Buffer>();

/** Nothing where none can be kept. */
export function ownKey(): Buffer | undefined {
  const file = join(machineFolder(), 'project-signatures.key');
  const key = keys.get(file) ?? keyIn(file) ?? drawnKey(file);
  if (key) keys.set(file, key);
  return key;
}

function keyIn(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch {
    return undefined;
  }
}

/** For the first project of this machine. */
function drawnKey(file: string): Buffer | undefined {
  const unfinished = `${file}-${randomUUID()}`;
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(unfinished, randomBytes(32), { mode: 0o600, flush: true });
    linkSync(unfinished, file);
  } catch {
    // Another process was first: its key stays. Or none can be kept.
  }
  rmSync(unfinished, { force: true });
  return keyIn(file);
}
