// Moves one node of a canvas, against the bare writes and flushes that such an edit can't do without.
import {
  closeSync,
  fsyncSync,
  mkdtempSync,
  openSync,
  readdirSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { readSnapshot } from '../local-backend/repositories/canvases/snapshots.ts';
import { ProjectDatabase } from '../local-backend/repositories/database/engine.ts';
import { closeProjectStore, openProjectStore } from '../local-backend/repositories/database/open-store.ts';
import { bootstrap } from '../local-backend/repositories/projects/project-metadata.ts';
import type { ProjectStore } from '../local-backend/repositories/projects/project-store.ts';
import { canonicalPatch } from '../local-backend/repositories/writes/transact.ts';

/**
 * Each timed edit is followed at once by a round of raw file writes, flushes and database
 * serializations, so that both meet the same state of the machine. measure opens a store in a
 * temporary folder, fills it with generated nodes, makes ten untimed moves and then the timed
 * pairs. It prints the median of both, their ratio and the growth of the project directory, and
 * returns the median edit. The last lines compare that median for 500 and for 2000 nodes.
 */
const EDITS = 60;

/** Nodes of about 500 bytes, so that 2000 of them make a canvas of 1 MB. */
function canvasOf(count: number): CanvasDocument {
  const nodes = Array.from({ length: count }, (_, index) => ({
    id: `node-${index}`,
    type: index % 3 === 0 ? 'image' : 'text',
    position: { x: index * 10, y: 0 },
    size: { width: 320, height: 240 },
    data: { title: `镜头 ${index}`, text: 'x'.repeat(320), status: 'idle', slots: [] },
  }));
  return { version: 10, title: 'bench', nodes, edges: [] };
}

/**
 * Reads the revision anew before each patch, because the one before it has moved the store on;
 * that read is part of the timed edit. The path names the node by index, so the canvas needs at
 * least eight nodes.
 */
function moveNode(store: ProjectStore, step: number): void {
  const { revision } = readSnapshot(store)!;
  const answer = canonicalPatch(store, {
    expectedRevision: revision,
    patch: [{ op: 'replace', path: '/nodes/7/position', value: { x: step, y: step } }],
  });
  if (!answer.ok) throw new Error(answer.error);
}

/** The text three times with a flush, the image out twice, in once and checked, on disk twice with one flush. */
function bareWork(folder: string, store: ProjectStore, text: string, step: number): void {
  for (const name of ['a', 'b', 'c']) writeFile(join(folder, `${name}-${step}`), text, true);
  // The result is dropped: only the time of a second serialization counts here.
  store.image.db.serialize();
  const image = store.image.db.serialize();
  const db = new ProjectDatabase(image);
  db.all('PRAGMA integrity_check');
  db.close();
  writeFile(join(folder, 'copy'), image, false);
  writeFile(join(folder, 'image'), image, true);
}

function writeFile(path: string, content: string | Uint8Array, flush: boolean): void {
  const file = openSync(path, 'w');
  writeSync(file, Buffer.from(content));
  if (flush) fsyncSync(file);
  closeSync(file);
}

function timed(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/**
 * Sorts a copy, so the caller's list keeps its order. With 60 times it takes index 30, the upper
 * of the two in the middle.
 */
function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

/** A file with several names counts once. */
function bytesIn(folder: string): number {
  // Keyed by inode: hard links to one file share it, so a second name overwrites the entry with
  // the same size instead of adding to the sum.
  const sizes = new Map<number, number>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const { ino, size } = statSync(join(entry.parentPath, entry.name));
    if (entry.isFile()) sizes.set(ino, size);
  }
  return [...sizes.values()].reduce((sum, size) => sum + size, 0);
}

function measure(count: number): number {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
  const store = openProjectStore(root, 'bench');
  bootstrap(store, canvasOf(count));
  const text = JSON.stringify(readSnapshot(store)!.document);
  // Warms up the code and the store before anything is timed. The steps run from 0 down to -9, so
  // the first timed move, to 1, still changes the position.
  for (let step = 0; step < 10; step += 1) moveNode(store, -step);

  const before = bytesIn(store.projectDirectory);
  const edits: number[] = [];
  const floors: number[] = [];
  for (let step = 1; step <= EDITS; step += 1) {
    edits.push(timed(() => moveNode(store, step)));
    floors.push(timed(() => bareWork(root, store, text, step)));
  }
  // Taken after the warm-up, so only the timed edits count. If the directory grew by 60 MB over 60
  // edits, that is 1 MB for each, and the line below tells 1.00 GB for 1000.
  const perEdit = (bytesIn(store.projectDirectory) - before) / EDITS;
  const [edit, floor] = [median(edits), median(floors)];
  console.log(
    `${count} nodes (${(text.length / 1e6).toFixed(2)} MB): edit ${edit.toFixed(1)} ms, bare work ${floor.toFixed(1)} ms, ` +
      `ratio ${(edit / floor).toFixed(2)} (aim 3); 1000 edits leave ${((perEdit * 1000) / 1e9).toFixed(2)} GB`,
  );
  closeProjectStore(store);
  rmSync(root, { recursive: true, force: true });
  return edit;
}

const small = measure(500);
const large = measure(2000);
console.log(`four times the nodes take ${(large / small).toFixed(2)} times as long (aim 5)`);
