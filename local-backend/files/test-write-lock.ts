// For tests of what happens where nothing can be written.
import { execFileSync } from 'node:child_process';

/** Of a folder: nothing is made or deleted in it. No right of a file stops the system's own user, so then it is a mark of the disk. */
export function lockWrites(folder: string, isLocked: boolean, ...options: '-R'[]): void {
  const [program, change] =
    process.getuid?.() === 0 ? ['chattr', isLocked ? '+i' : '-i'] : ['chmod', isLocked ? 'u-w' : 'u+w'];
  execFileSync(program!, [...options, change!, folder]);
}
