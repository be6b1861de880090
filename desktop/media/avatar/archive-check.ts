/*
 * Has a worker judge an avatar archive with the tool's own check, and throws with its message when
 * the archive is refused.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';

export interface ArchiveCheck {
  /** Of the tool; exports `verifyFabrioAvatar`, which throws when the archive is none. */
  readonly module: string;
  readonly bytes: Uint8Array;
}

export async function checkAvatarArchive(toolFolder: string, bytes: Uint8Array): Promise<void> {
  const module = pathToFileURL(join(toolFolder, 'archive-check.mjs')).href;
  const workerData = { module, bytes } satisfies ArchiveCheck;
  const worker = new Worker(new URL('./archive-check-worker.ts', import.meta.url), { workerData });
  // An empty message means accepted. A worker that ends without a message counts as a refusal, so
  // the wait can't hang on it.
  const [refusal] = await Promise.race([
    once(worker, 'message'),
    once(worker, 'exit').then(() => ['AVATAR_ARCHIVE_UNCHECKED']),
  ]);
  if (refusal) throw new Error(String(refusal));
}
