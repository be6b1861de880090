// A folder for temporary files in memory: tests write a lot that nobody reads again, and would wait for the disk.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { freemem } from 'node:os';
import { join } from 'node:path';

const PLACE = '/dev/shm';
const WANTED_BYTES = 6 * 1024 ** 3;

export interface MemoryFolder {
  env: Record<string, string>;
  close(): Promise<void>;
}

/** Where memory is short, files stay where they always are. */
export async function openMemoryFolder(): Promise<MemoryFolder> {
  const folder = hasRoom() && mkdtempSync(join(PLACE, 'fabrio-'));
  if (!folder) return { env: {}, close: async () => {} };
  // Open to all, as the usual one is: some tests play another user.
  chmodSync(folder, 0o1777);
  if (!isLikeDisk(folder)) {
    rmSync(folder, { recursive: true });
    return { env: {}, close: async () => {} };
  }
  // Its input ends with this process, however that ends.
  const keeper = spawn('sh', ['-c', 'cat; rm -rf "$0" || { sleep 5; rm -rf "$0"; }', folder], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  return {
    env: { TMPDIR: folder },
    async close() {
      const gone = once(keeper, 'exit');
      keeper.stdin.end();
      await gone;
    },
  };
}

function hasRoom(): boolean {
  if (process.platform !== 'linux' || freemem() < WANTED_BYTES) return false;
  try {
    const { bavail, bsize } = statfsSync(PLACE);
    return bavail * bsize >= WANTED_BYTES;
  } catch {
    return false;
  }
}

/** Tests start what they write, and lock files against writes of the system's own user. Not every system allows either there. */
function isLikeDisk(folder: string): boolean {
  const program = join(folder, 'program');
  writeFileSync(program, '#!/bin/sh\n', { mode: 0o755 });
  const locked = (change: string) =>
    process.getuid?.() !== 0 || spawnSync('chattr', [change, program]).status === 0;
  const isUsable = spawnSync(program).status === 0 && locked('+i') && locked('-i');
  rmSync(program);
  return isUsable;
}
