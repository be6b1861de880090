// Thirty files that go along with a message, against copying and hashing them.

import { createHash, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { PassThrough } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { importAgentAttachments } from '../renderer/agent/conversations/references/attachments.ts';
import { testBackend } from '../renderer/backend/test-backend.ts';

const FILES = 30;
const FILE_BYTES = 10 * 1024 ** 2;

const root = mkdtempSync(join(tmpdir(), 'fabrio-attachments-bench-'));
const manager = createWorkerProjectStoreManager(join(root, 'projects'));

const pathOf = (name: string) => join(root, name);
/**
 * Random bytes make each file's content its own, so no file can be recognised as a copy of an
 * earlier one. The returned objects have only name, size and type. The bytes are on disk, where
 * `resolveSelectedFilePath` points by name.
 */
function made(round: string): File[] {
  return Array.from({ length: FILES }, (_, index) => {
    const name = `${round}-${index}.bin`;
    writeFileSync(pathOf(name), randomBytes(FILE_BYTES));
    return { name, size: FILE_BYTES, type: '' } as File;
  });
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

/**
 * The pieces are hashed as they pass from one file to the other, so each file is read once.
 * `flush` has the copy written through to disk before it is closed, which belongs to the cost
 * compared here.
 */
async function copyAndHash(name: string): Promise<void> {
  const hash = createHash('sha256');
  const seen = new PassThrough();
  seen.on('data', (piece) => hash.update(piece));
  await pipeline(
    createReadStream(pathOf(name)),
    seen,
    createWriteStream(pathOf(`${name}.copy`), { flush: true }),
  );
  hash.digest('hex');
}

const backend = testBackend({
  projectDiagnostics: () => manager.diagnostics('film'),
  resolveSelectedFilePath: async ({ name }: File) => pathOf(name),
  projectImportAssets: (given: never) => manager.importAssets('film', given),
});

try {
  await manager.createProject('film', { nodes: [], edges: [] } as never);
  // A first round without timing, so that starting the worker and loading code do not count.
  await importAgentAttachments('film', 'film', backend, made('warm'));
  // Made before the clock starts, since writing 300 MB of random bytes is not part of attaching.
  // The floor gets fresh files too, so both sides work on files just written.
  const own = made('own');
  const attached = await timed(() => importAgentAttachments('film', 'film', backend, own));
  const bare = made('bare');
  const copied = await timed(async () => {
    for (const { name } of bare) await copyAndHash(name);
  });
  console.log(
    `${FILES} files of 10 MB: attached in ${attached.toFixed(0)} ms, copied and hashed in ${copied.toFixed(0)} ms; ` +
      `${(attached / copied).toFixed(2)} × (at most 2)`,
  );
} finally {
  // The manager's projects lie inside `root`, so it is closed before the folder is removed.
  await manager.close();
  rmSync(root, { recursive: true, force: true });
}
