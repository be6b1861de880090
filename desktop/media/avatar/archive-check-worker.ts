// Lets the avatar tool judge an archive, away from the thread that serves the windows.
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { ArchiveCheck } from './archive-check.ts';

const { module, bytes } = workerData as ArchiveCheck;
try {
  const { verifyFabrioAvatar } = await import(module);
  await verifyFabrioAvatar(bytes);
  parentPort?.postMessage('');
} catch (error) {
  parentPort?.postMessage(messageOf(error) || 'AVATAR_ARCHIVE_INVALID');
}
