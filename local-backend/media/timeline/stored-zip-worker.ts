// Copies files into an archive on a thread of its own, answers their checksums, and ends.
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { crc32 } from 'node:zlib';
import { type CopyWork, writeAt } from './stored-zip.ts';

/**
 * One block serves all files: reading and writing are synchronous, so its bytes are written out
 * before the next read replaces them.
 */
const block = Buffer.allocUnsafe(256 * 1024);
const { destination, copies } = workerData as CopyWork;
// The checksums keep the order of the copies, by which the other thread matches them to its files.
parentPort?.postMessage(copies.map(copied));

function copied({ sourcePath, size, start }: CopyWork['copies'][number]): number {
  const source = openSync(sourcePath, 'r');
  try {
    let checksum = 0;
    for (let done = 0; done < size; ) {
      const count = readSync(source, block, 0, Math.min(block.length, size - done), done);
      if (count === 0) throw new Error('clip_draft_source_size_changed');
      const read = block.subarray(0, count);
      checksum = crc32(read, checksum);
      writeAt(destination, read, start + done);
      done += count;
    }
    // The loop stops at the planned size, so a file that has grown shows only here.
    if (fstatSync(source).size !== size) throw new Error('clip_draft_source_size_changed');
    return checksum;
  } finally {
    closeSync(source);
  }
}
