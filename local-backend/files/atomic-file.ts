// Replaces files whole: a reader, and a crash, meet the old content or the new, never a part.
import { randomBytes, randomUUID } from 'node:crypto';
import { closeSync, copyFileSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { copyFile, mkdir, open, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from './error-code.ts';

type Content = string | Uint8Array;

/** Waits in milliseconds between attempts while another process briefly holds a file open. */
const SHARING_RETRY_DELAYS = [20, 50, 100, 200];
const ON_WINDOWS = process.platform === 'win32';

// The latest write of each file, by its absolute path: the one order that all services of this process keep.
const writeQueue = new Map<string, Promise<void>>();

/** Completes once the target holds the content. Writes of one file run in the order of their calls. */
export function atomicFile(target: string, content: Content): Promise<void> {
  return enqueueWrite(target, () => content);
}

/** As `atomicFile`; the value is serialised when its turn comes. */
export function atomicJson(target: string, value: unknown): Promise<void> {
  return enqueueWrite(target, () => `${jsonText(value)}\n`);
}

/** The parsed file, or the fallback when it can't be read or parsed. */
export async function readJson<T = unknown>(path: string, fallback: T): Promise<T> {
  try {
    return JSON.parse(await readFile(path, 'utf8')) as T;
  } catch {
    return fallback;
  }
}

/** Before a file that can't be understood is replaced: a copy stays beside it, since somebody may still mend it. */
export function keepDamaged(path: string): void {
  try {
    copyFileSync(path, `${path}.damaged-${Date.now()}`);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/**
 * Replaces a file in one step, on the calling thread, for good: no power cut brings the old one back. A failure leaves
 * the target as it was. `temporary` names where the content is written first; what a crash left there is overwritten.
 */
export function replaceFileSync(target: string, content: Content, temporary?: string): void {
  placeFileSync(target, content, temporary);
  flushNames(dirname(target));
}

/** As `replaceFileSync`, for what may hold a secret: at no moment can anybody but its owner read it. */
export function replacePrivateFileSync(target: string, content: Content): void {
  const path = `${target}.${process.pid}.${randomBytes(8).toString('hex')}.tmp`;
  placeThrough(path, target, () => writeFlushedFileSync(path, content, 'wx', 0o600));
  flushNames(dirname(target));
}

/**
 * The same without waiting for the disk, which gets it a moment later: for what a power cut may cost, since it can be made
 * anew.
 */
export function replaceCacheFileSync(target: string, content: readonly Uint8Array[]): void {
  const path = `${target}.${process.pid}.${randomBytes(8).toString('hex')}.tmp`;
  placeThrough(path, target, () => {
    const file = openSync(path, 'wx', 0o600);
    try {
      for (const part of content) writeFileSync(file, part);
    } finally {
      closeSync(file);
    }
  });
  void flushLater(target).catch(() => {});
}

async function flushLater(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}

/** The same for a caller that flushes the folder itself, once for many files. */
export function placeFileSync(target: string, content: Content, temporary?: string): void {
  const path = temporary ?? `${target}.tmp-${randomUUID()}`;
  placeThrough(path, target, () => writeFlushedFileSync(path, content, temporary === undefined ? 'wx' : 'w'));
}

function placeThrough(path: string, target: string, write: () => void): void {
  try {
    write();
    renameSyncWithSharingRetry(path, target);
  } catch (error) {
    discardFile(path);
    throw error;
  }
}

/** Writes a file and waits until the disk has its content. */
export function writeFlushedFileSync(
  path: string,
  content: Content,
  flags: 'a' | 'w' | 'wx',
  mode?: number,
): void {
  const file = openSync(path, flags, mode);
  try {
    writeFileSync(file, content);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Waits until the disk has what a file holds. */
export function flushFileSync(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Removes a temporary file; what stands in the way of that must not hide the failure that made it useless. */
export function discardFile(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // It stays behind under a name that nobody reads.
  }
}

/** `flushFolder` after a change that counts already: it must not look failed because the folder can't be flushed. */
export function flushNames(folder: string): void {
  try {
    flushFolder(folder);
  } catch {
    // The system writes the folder a little later.
  }
}

/** Makes the names in a folder outlast a power cut. Windows has no such call and needs none. */
export function flushFolder(folder: string): void {
  if (ON_WINDOWS) return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

export async function renameWithSharingRetry(source: string, destination: string): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      await rename(source, destination);
      return;
    } catch (error) {
      await sleep(retryDelay(error, attempt));
    }
  }
}

export function renameSyncWithSharingRetry(source: string, destination: string): void {
  withSharingRetrySync(() => renameSync(source, destination));
}

/** Blocks the thread, so that a synchronous writer keeps its locks until the work is done. */
export function pauseThread(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

export function withSharingRetrySync<Answer>(work: () => Answer): Answer {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return work();
    } catch (error) {
      pauseThread(retryDelay(error, attempt));
    }
  }
}

/** How long to wait before the next attempt; an error that no retry can mend is passed on. */
function retryDelay(error: unknown, attempt: number): number {
  const delay = SHARING_RETRY_DELAYS[attempt];
  if (delay === undefined || !isSharingError(error)) throw error;
  return delay;
}

/** Whether Windows refused a file that another process may only be holding for a moment. Other systems mean it. */
export function isSharingError(error: unknown): boolean {
  const code = errorCode(error);
  if (!ON_WINDOWS) return false;
  return code === 'EACCES' || code === 'EBUSY' || code === 'EPERM';
}

function enqueueWrite(target: string, produce: () => Content): Promise<void> {
  const path = resolve(target);
  const earlier = writeQueue.get(path) ?? Promise.resolve();
  const write = earlier.catch(() => {}).then(() => writeWhole(path, produce()));
  writeQueue.set(path, write);
  const settle = () => {
    if (writeQueue.get(path) === write) writeQueue.delete(path);
  };
  write.then(settle, settle);
  return write;
}

async function writeWhole(path: string, content: Content): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporary = `${path}.${process.pid}.${Date.now()}.${randomBytes(6).toString('hex')}.tmp`;
  try {
    // Its new name may reach the disk before its content does.
    await writeFile(temporary, content, { mode: 0o600, flag: 'wx', flush: true });
    await moveOver(temporary, path);
  } catch (error) {
    discardFile(temporary);
    throw error;
  }
  flushNames(dirname(path));
}

async function moveOver(temporary: string, path: string): Promise<void> {
  try {
    await renameWithSharingRetry(temporary, path);
  } catch (error) {
    const code = errorCode(error);
    if (!ON_WINDOWS || (code !== 'EEXIST' && code !== 'EPERM')) throw error;
    // The target can be written but not replaced: its content changes in place, so it never goes missing.
    await copyFile(temporary, path);
    discardFile(temporary);
  }
}

function jsonText(value: unknown): string {
  const text = JSON.stringify(value, null, 2);
  if (text === undefined) throw new TypeError('The value has no JSON form.');
  return text;
}
