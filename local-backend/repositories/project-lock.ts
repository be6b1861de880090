// Mutual exclusion per key among all threads and processes that share a folder.
export type ReleaseLock = () => void;
export interface ProjectFileLock {
  /** Waits until every key is held; not re-entrant. */
  acquire(keys: readonly string[]): Promise<ReleaseLock>;
  /** Removes the markers that this instance still holds. */
  dispose(): void;
}
export interface ProjectFileLockOptions {
  now?: () => number;
  timeoutMs?: number;
  corruptGraceMs?: number;
}
export declare function createProjectFileLock(
  rootDirectory: string,
  owner?: string,
  options?: ProjectFileLockOptions,
): ProjectFileLock;
/** Clears what a worker thread of this process left in the lock folder. Never fails. */
export declare function releaseWorkerLocks(rootDirectory: string, owner: string): void;
