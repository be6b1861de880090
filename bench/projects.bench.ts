// What a project pays for its other canvases, and a list for its many projects.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { attachProjectCanvasStore } from '../local-backend/repositories/canvases/canvas-collection.ts';
import { closeProjectStore, openProjectStore } from '../local-backend/repositories/database/open-store.ts';
import { savedWrite } from '../local-backend/repositories/database/saved-write.ts';
import {
  createProjectStoreManager,
  type ProjectStoreManager,
} from '../local-backend/repositories/manager/manager.ts';
import { writeTextDocument } from '../local-backend/repositories/texts/text-document-storage.ts';

const CANVASES = 30;
const EDITS = 60;
const PROJECTS = 100;
const IMAGE_TEXT_BYTES = 2_000_000;

const root = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
const local = createProjectStoreManager(root);
const manager = attachProjectCanvasStore(root, local);

/** 200 cards of 10 KB: a canvas of 2 MB. */
function canvasOf(count = 200, canvasId?: string): CanvasDocument {
  // The ids carry the name of the canvas, so cards of different canvases in one project never
  // share one.
  const nodes = Array.from({ length: count }, (_, index) => ({
    id: `${canvasId ?? 'default'}-${index}`,
    type: 'text',
    position: { x: index * 10, y: 0 },
    size: { width: 320, height: 240 },
    data: { title: '', text: 'x'.repeat(10_000) },
  }));
  // Without an id the spread adds nothing, and the document has no such field at all.
  return { version: 10, title: 'bench', nodes, edges: [], ...(canvasId && { canonicalCanvasId: canvasId }) };
}

/**
 * Moves the eighth card and returns the time of the patch alone. The current revision is read
 * before the clock starts, since the patch must name it.
 */
async function moveNode(
  { openProject, canonicalPatch }: ProjectStoreManager,
  projectId: string,
  step: number,
) {
  const { revision } = await openProject(projectId);
  const value = { x: step, y: step };
  const start = performance.now();
  const answer = await canonicalPatch(projectId, {
    expectedRevision: revision,
    patch: [{ op: 'replace', path: '/nodes/7/position', value }],
  });
  // A refused edit would be quick and would lower the median, so it stops the run instead.
  if (!answer.ok) throw new Error(answer.error);
  return performance.now() - start;
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

await manager.createProject('one', canvasOf());
await manager.createProject('many', canvasOf());
// Counting starts at 1 because the project already has the canvas it was created with: 29 more
// make 30.
for (let index = 1; index < CANVASES; index += 1) {
  const canvasId = `canvas-${index}`;
  await manager.createCanvas('many', { canvasId });
  // The revision is read again after the canvas is made, so that the write names the one that
  // holds now.
  const { revision } = await manager.openProject('many');
  await manager.transact('many', {
    canvasId,
    expectedRevision: revision,
    document: canvasOf(200, canvasId),
  });
}
const alone: number[] = [];
const among: number[] = [];
// The two projects take turns with the same step, so both meet the same state of the machine.
for (let step = 0; step < EDITS; step += 1) {
  alone.push(await moveNode(manager, 'one', step));
  among.push(await moveNode(manager, 'many', step));
}
console.log(
  `an edit among ${CANVASES} canvases takes ${(median(among) / median(alone)).toFixed(2)} times as long as in a project` +
    ` of one (${median(among).toFixed(1)} ms to ${median(alone).toFixed(1)} ms; aim at most 1.2)`,
);

const ids = Array.from({ length: PROJECTS }, (_, index) => `project-${index}`);
for (const projectId of ids) {
  // The project has a single card, but its store also gets a text of 2 MB. This makes opening it
  // costly, while a list has no need of that text.
  await manager.createProject(projectId, canvasOf(1));
  const store = openProjectStore(root, projectId);
  savedWrite(store, () =>
    writeTextDocument(store.image.db, { documentId: 'd', nodeId: 'd', text: 'x'.repeat(IMAGE_TEXT_BYTES) }),
  );
  // Each store is closed before the next project is made, so the loop does not gather open ones.
  closeProjectStore(store);
}
local.close();
const list = () => local.listProjects();
const withSidecars = await timed(list);
// The first list was taken with these files in place. Removing them only now makes the second find
// the same projects without them.
for (const projectId of ids) rmSync(join(root, projectId, 'project.json'));
const fromPages = await timed(list);
/**
 * A new manager has opened nothing yet, so each project is really opened here. Making and closing
 * the manager is part of the time.
 */
const opening = await timed(async () => {
  const reader = createProjectStoreManager(root);
  for (const projectId of ids) await reader.openProject(projectId);
  reader.close();
});
// Both lists are set against the same opening time: 200 ms against 1000 ms would give 0.2, just
// the aim.
for (const [name, time] of [
  ['with', withSidecars],
  ['without', fromPages],
] as const) {
  console.log(
    `listing ${PROJECTS} projects ${name} sidecars takes ${(time / opening).toFixed(3)} of the time of opening them` +
      ` (${time.toFixed(0)} ms to ${opening.toFixed(0)} ms; aim at most 0.2)`,
  );
}
rmSync(root, { recursive: true, force: true });
