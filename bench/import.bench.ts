// Files on their way into a project: what it costs to bring in what the project has already, against the first time; and
// how long others wait for their edits meanwhile, against a project at rest.
import { createHash, randomBytes } from 'node:crypto';
import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import type { AssetImportItem } from '../config/contracts/asset-operations.ts';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';

/**
 * Two projects are kept by one manager: film takes in the files, and other takes the edits whose
 * delay is measured. compareImports brings the same files in twice, under new nodes the second
 * time. compareEdits times small edits first at rest and then while a large file is on its way
 * into film. At the end, the manager is closed before its folder is removed.
 */
const FILES = 64;
const FILE_BYTES = 4 * 1024 ** 2;
const LARGE_BYTES = 2 * 1024 ** 3;
const EDITS = 100;

const root = mkdtempSync(join(tmpdir(), 'fabrio-import-bench-'));
const manager = createWorkerProjectStoreManager(join(root, 'projects'));
const text = { id: 'a', type: 'text', position: { x: 0, y: 0 }, size: { width: 200, height: 100 } };
const canvas = (content: string) => ({ nodes: [{ ...text, data: { title: '', text: content } }], edges: [] });
try {
  for (const projectId of ['film', 'other']) await manager.createProject(projectId, canvas(''));
  await compareImports();
  await compareEdits();
} finally {
  await manager.close();
  rmSync(root, { recursive: true, force: true });
}

async function compareImports(): Promise<void> {
  const files = Array.from({ length: FILES }, (_, index) => {
    // Random bytes make each file different from the others, so that in the first round none of
    // them is known already.
    const bytes = randomBytes(FILE_BYTES);
    const sourcePath = join(root, `${index}.mp4`);
    writeFileSync(sourcePath, bytes);
    return { sourcePath, sha256: createHash('sha256').update(bytes).digest('hex'), byteSize: FILE_BYTES };
  });
  const importAll = async (round: string) => {
    const items = files.map((file, index): AssetImportItem => {
      return {
        ...file,
        kind: 'video',
        nodeId: `${round}-${index}`,
        metadata: { duration: 1, width: 1, height: 1 },
      };
    });
    // Read outside the measured time, and again for each round, because the first import has
    // changed the revision.
    const { revision } = await manager.openProject('film');
    const begun = performance.now();
    const answer = await manager.importAssets('film', { items, expectedRevision: revision });
    if (!answer.ok) throw new Error(answer.error);
    return performance.now() - begun;
  };
  const first = await importAll('first');
  const second = await importAll('second');
  console.log(
    `${FILES} files of 4 MB: first ${first.toFixed(0)} ms, known ${second.toFixed(0)} ms; ` +
      `${(second / first).toFixed(2)} of the first (at most 0.2)`,
  );
}

async function compareEdits(): Promise<void> {
  const sourcePath = join(root, 'large.mov');
  const file = openSync(sourcePath, 'w');
  const block = randomBytes(16 * 1024 ** 2);
  // Writes the same 16 MB block 128 times to reach 2 GB, without holding more than the block in
  // memory.
  for (let written = 0; written < LARGE_BYTES; written += block.length) writeSync(file, block);
  closeSync(file);

  // Comes before the import starts, or there would be no rest to compare with.
  const atRest = await timedEdits(() => false);
  let isDone = false;
  const { revision } = await manager.openProject('film');
  const items = [
    { kind: 'video' as const, nodeId: 'large', sourcePath, metadata: { duration: 1, width: 1, height: 1 } },
  ];
  // Not awaited yet, so that the edits below run beside it. The flag is set on failure as well,
  // which ends the edits in either case.
  const importing = manager.importAssets('film', { items, expectedRevision: revision }).finally(() => {
    isDone = true;
  });
  const meanwhile = await timedEdits(() => isDone);
  if (!(await importing).ok) throw new Error('import_refused');
  console.log(
    `edits of another project: 95 % under ${atRest.toFixed(1)} ms at rest, ${meanwhile.toFixed(1)} ms during an ` +
      `import of 2 GB; ${(meanwhile / atRest).toFixed(2)} × (at most 3)`,
  );
}

/** In milliseconds, for all but the slowest twentieth. */
async function timedEdits(isOver: () => boolean): Promise<number> {
  let { revision } = await manager.openProject('other');
  const times: number[] = [];
  // Ends after 100 edits or as soon as the import is over, so that no edit begun at rest slips
  // into the second figure.
  for (let edit = 0; edit < EDITS && !isOver(); edit += 1) {
    const begun = performance.now();
    const answer = await manager.transact('other', {
      expectedRevision: revision,
      document: canvas(`${revision}`),
    });
    if (!answer.ok) throw new Error(answer.error);
    times.push(performance.now() - begun);
    // The next edit builds on the revision just answered and needs no reading in between. The text
    // is the revision too, so the content differs from edit to edit.
    revision = answer.revision;
  }
  times.sort((one, other) => one - other);
  // For 100 edits it is index 95 of the sorted times, with 95 at or below it. Without a single
  // edit there is nothing to tell, and the answer is NaN.
  return times[Math.floor(times.length * 0.95)] ?? Number.NaN;
}
