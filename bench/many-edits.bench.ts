// What a thousand edits of a canvas leave: on disk at once and after the next cleaning, against the canvas and its hundred
// steps of undo; and in memory, against what the server took before them.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { removeUnusedPayloads } from '../local-backend/repositories/database/payload-cleanup.ts';
import { canvasOf, openServerForEdits } from './server-edits.ts';

const EDITS = 1000;
const CARDS = 3000;
const STEPS = 100;

/** A file with several names counts once. */
function megabytesIn(folder: string): number {
  const sizes = new Map<number, number>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const { ino, size } = statSync(join(entry.parentPath, entry.name));
    if (entry.isFile()) sizes.set(ino, size);
  }
  return sizes.values().reduce((sum, size) => sum + size, 0) / 1e6;
}

/** NaN where the system doesn't say. */
function memoryOf(pid: number): number {
  const path = `/proc/${pid}/status`;
  const kilobytes = existsSync(path) && /VmRSS:\s+(\d+)/.exec(readFileSync(path, 'utf8'))?.[1];
  return kilobytes ? Number(kilobytes) / 1000 : Number.NaN;
}

const server = await openServerForEdits();
const canvas = canvasOf(CARDS);
const needed = (Buffer.byteLength(JSON.stringify(canvas)) * (STEPS + 1)) / 1e6;
const move = await server.createProject('bench', canvas);
for (let step = 0; step < 20; step += 1) await move(step);
const before = memoryOf(server.pid);
for (let step = 0; step < EDITS; step += 1) await move(step);
const after = memoryOf(server.pid);

const project = join(server.projectsRoot, 'bench');
const left = megabytesIn(project);
await removeUnusedPayloads(project, {
  exclusively: async (work) => work(),
  isWanted: () => false,
  now: () => Date.now() + 15 * 60 * 1000,
});
const kept = megabytesIn(project);
console.log(
  `${EDITS} edits of ${CARDS} cards leave ${left.toFixed(0)} MB, cleaned ${kept.toFixed(0)} MB: ` +
    `${(kept / needed).toFixed(1)} × the canvas and its steps (aim 2.5)`,
);
console.log(
  `the server's memory: ${after.toFixed(0)} MB, ${(after / before).toFixed(1)} × that after 20 edits`,
);
await server.close();
