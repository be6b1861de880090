// A file that says that one process works on something. That of a process which died is taken over.
import { randomUUID } from 'node:crypto';
import { link, mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isWholeNumber, objectOf } from '../../config/contracts/json-values.ts';
import { errorCode } from '../files/error-code.ts';
import { smallJsonOf } from '../files/path-facts.ts';
import { isProcessAlive } from './process-alive.ts';

const MAX_NOTE_BYTES = 4096;

/**
 * Whoever has it, gives it back by removing the file. It is there with its content or not at all: a process that dies
 * meanwhile leaves nothing that nobody can read.
 */
export async function takeOwnedLock(lock: string, held: string): Promise<void> {
  const own = `${lock}.${randomUUID()}`;
  await mkdir(dirname(lock), { recursive: true });
  await writeFile(own, JSON.stringify({ pid: process.pid }));
  try {
    const isTaken = await link(own, lock).then(
      () => true,
      (error: unknown) => {
        if (errorCode(error) === 'EEXIST') return false;
        throw error;
      },
    );
    if (isTaken) return;
    const { pid } = objectOf(smallJsonOf(lock, MAX_NOTE_BYTES));
    if (!isWholeNumber(pid) || pid < 1 || isProcessAlive(pid)) throw new Error(held);
    await rm(lock, { force: true });
    await link(own, lock);
  } finally {
    await rm(own, { force: true });
  }
}
