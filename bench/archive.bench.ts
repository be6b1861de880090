// What it costs to put a large project into an archive, against reading, hashing and Base64-coding its files alone.
import { hash, randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createProjectStoreManager } from '../local-backend/repositories/manager/manager.ts';

const FILES = 8;
/**
 * 25 MiB for each file, 200 MiB in all with 8 files.
 */
const FILE_BYTES = 25 * 1024 ** 2;
const ROUNDS = 5;

const root = mkdtempSync(join(tmpdir(), 'fabrio-archive-bench-'));
const manager = createProjectStoreManager(root);
try {
  await manager.createProject('film', { nodes: [], edges: [] });
  // `createProject` has to come first: `writeFileSync` makes files but not the folders they lie
  // in.
  const assets = join(root, 'film', 'assets');
  for (let index = 0; index < FILES; index += 1) {
    // Random bytes can't be compressed to speak of, so the archive gains nothing from contents
    // that repeat.
    writeFileSync(join(assets, `${index}.mov`), randomBytes(FILE_BYTES));
  }
  const floors: number[] = [];
  const times: number[] = [];
  const memory: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // First, since the floor leaves its own memory behind.
    const before = process.memoryUsage().rss;
    let peak = before;
    // Takes a sample every 5 ms and keeps the highest, since memory may be given back before the
    // archive is finished.
    const watch = setInterval(() => {
      peak = Math.max(peak, process.memoryUsage().rss);
    }, 5);
    times.push(
      await timed(async () => {
        const { archivePath } = await manager.archiveProject('film');
        // The archive is deleted within the timed work, so this small cost counts too. No round
        // finds the archive of the one before.
        rmSync(archivePath);
      }),
    );
    // The watch ends before the floor runs, because `codeFiles` holds whole files in memory and
    // would raise the peak.
    clearInterval(watch);
    memory.push(peak - before);
    floors.push(await timed(async () => codeFiles(assets)));
  }
  const [floor, time] = [median(floors), median(times)];
  const size = FILES * FILE_BYTES;
  // Time is compared by medians, but memory by the worst round: 100 MiB of growth for these 200
  // MiB would be 0.50.
  console.log(
    `archiving ${size / 1024 ** 2} MiB takes ${(time / floor).toFixed(2)} times as long as reading, hashing and coding it` +
      ` (${time.toFixed(0)} ms to ${floor.toFixed(0)} ms; at most 4), with ${(Math.max(...memory) / size).toFixed(2)} of` +
      ` its size as extra memory (at most 0.5)`,
  );
} finally {
  manager.close();
  rmSync(root, { recursive: true, force: true });
}

/** Answers the length, so that nothing is left out. */
function codeFiles(folder: string): number {
  let length = 0;
  for (const name of readdirSync(folder)) {
    const bytes = readFileSync(join(folder, name));
    length += hash('sha256', bytes).length + bytes.toString('base64').length;
  }
  return length;
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Sorts a copy, so the caller's list keeps the order of the rounds. With 5 rounds it takes index
 * 2.
 */
function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[numbers.length >> 1]!;
}
