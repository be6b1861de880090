// A disk of its own for a test, which is a file: cut off from power, filled to the last block, closed to writers. Its copy
// at some moment is what a machine finds that starts again after a power cut.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';

const DISK_BYTES = '24M';

/** Nothing where this user may not mount one. */
export function mountDisk(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-disk-'));
  const run = (command: string, ...args: string[]) => spawnSync(command, args).status === 0;
  const mounted: string[] = [];
  t.after(() => {
    for (const path of mounted.reverse()) run('umount', '-l', path);
    rmSync(folder, { recursive: true, force: true });
  });
  const mount = (disk: string) => {
    const path = `${disk}.mount`;
    mkdirSync(path);
    // Nothing but a flush reaches the disk while a test runs.
    if (!run('mount', '-o', 'loop,commit=300', disk, path)) return undefined;
    mounted.push(path);
    return path;
  };
  const disk = join(folder, 'disk');
  const isMade = run('truncate', '-s', DISK_BYTES, disk) && run('mkfs.ext4', '-q', '-m', '0', disk);
  const root = isMade ? mount(disk) : undefined;
  let cuts = 0;
  return (
    root && {
      root,
      setReadOnly: (isReadOnly: boolean) =>
        assert.ok(run('mount', '-o', `remount,${isReadOnly ? 'ro' : 'rw'}`, root)),
      /** Answers the same folder as it is after a power cut at this moment. */
      cut() {
        cuts += 1;
        const copy = `${disk}-${cuts}`;
        copyFileSync(disk, copy);
        return mount(copy)!;
      },
    }
  );
}
