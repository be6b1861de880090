// Many new files at once. Flushed one after the other, each would wait for the disk; written first and flushed then,
// nearly all of them find their content there already.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { discardFile, flushFileSync, flushFolder, renameSyncWithSharingRetry } from './atomic-file.ts';

/** Files that exist stay as they are. Each appears whole, and none before its content has reached the disk. */
export function createFilesSync(contents: ReadonlyMap<string, string>): void {
  const missing = [...contents].filter(([target]) => !existsSync(target));
  const files = missing.map(([target, content]) => ({
    target,
    content,
    temporary: `${target}.tmp-${randomUUID()}`,
  }));
  const folders = new Set(files.map(({ target }) => dirname(target)));
  try {
    for (const folder of folders) mkdirSync(folder, { recursive: true });
    for (const { temporary, content } of files) writeFileSync(temporary, content, { flag: 'wx' });
    for (const { temporary } of files) flushFileSync(temporary);
    for (const { temporary, target } of files) renameSyncWithSharingRetry(temporary, target);
    for (const folder of folders) flushFolder(folder);
  } catch (error) {
    for (const { temporary } of files) discardFile(temporary);
    throw error;
  }
}
