// Moves one of 2000 nodes through the running server, as an agent does, against writing and flushing that canvas three
// times. Once alone, and once while another process removes payload files that nothing names any more.
import { spawn } from 'node:child_process';
import { closeSync, fsyncSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { startTestServer } from '../server/test-server.ts';

const EDITS = 60;
const WARM_UP = 15;

const folder = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
const projectsRoot = join(folder, 'projects');
const server = await startTestServer({ QUILLION_PROJECTS_ROOT: projectsRoot });

async function post(path: string, body: object): Promise<string> {
  const headers = { 'content-type': 'application/json', 'x-quillion-token': server.token };
  const answer = await fetch(server.origin + path, { method: 'POST', headers, body: JSON.stringify(body) });
  const text = await answer.text();
  if (!answer.ok) throw new Error(text.slice(0, 200));
  return text;
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

const nodes = Array.from({ length: 2000 }, (_, index) => ({
  id: `node-${index}`,
  type: index % 3 === 0 ? 'image' : 'text',
  position: { x: index * 10, y: 0 },
  size: { width: 320, height: 240 },
  data: { title: `镜头 ${index}`, text: 'x'.repeat(320), status: 'idle', slots: [] },
}));
const initialDocument: CanvasDocument = { version: 10, title: 'bench', nodes, edges: [] };
let { revision } = JSON.parse(await post('/api/projects', { projectId: 'bench', initialDocument }));
const text = JSON.stringify(initialDocument);

async function moveNode(step: number): Promise<number> {
  const value = { x: step, y: revision };
  const patch = [{ op: 'replace', path: '/nodes/7/position', value }];
  const start = performance.now();
  const answer = await post('/api/canvas/patch', { projectId: 'bench', expectedRevision: revision, patch });
  const time = performance.now() - start;
  revision = Number(/"revision":(\d+)/.exec(answer)?.[1]);
  return time;
}

function writeThreeTimes(): number {
  const start = performance.now();
  for (const name of ['a', 'b', 'c']) {
    const file = openSync(join(folder, name), 'w');
    writeSync(file, text);
    fsyncSync(file);
    closeSync(file);
  }
  return performance.now() - start;
}

async function measure(name: string): Promise<void> {
  const edits: number[] = [];
  const floors: number[] = [];
  for (let step = 0; step < WARM_UP + EDITS; step += 1) {
    edits.push(await moveNode(step));
    floors.push(writeThreeTimes());
  }
  const [edit, floor] = [edits, floors].map((times) => median(times.slice(WARM_UP))) as [number, number];
  console.log(
    `${name}: ${edit.toFixed(1)} ms, the bare writes ${floor.toFixed(1)} ms, ratio ${(edit / floor).toFixed(1)} (aim 5.5)`,
  );
}

await measure('one node of 2000 moved over HTTP');
const cleaner = spawn(
  process.execPath,
  [
    '--input-type=module',
    '-e',
    `import { removeUnusedPayloads } from '${import.meta.resolve('../local-backend/repositories/database/payload-cleanup.ts')}';
    import { createProjectFileLock } from '${import.meta.resolve('../local-backend/repositories/projects/project-lock.ts')}';
    const [root] = process.argv.slice(1);
    const lock = createProjectFileLock(root);
    for (;;) {
      await removeUnusedPayloads(root + '/bench', {
        isWanted: () => false,
        now: () => Date.now() + 2 * 24 * 60 * 60 * 1000,
        async exclusively(work) {
          const release = await lock.acquire(['bench']);
          work();
          release();
        },
      });
      await new Promise((resolve) => setTimeout(resolve, 200));
    }`,
    projectsRoot,
  ],
  { stdio: ['ignore', 'ignore', 'inherit'] },
);
await measure('the same while files are removed');
cleaner.kill('SIGKILL');
await server.stop();
server.remove();
rmSync(folder, { recursive: true, force: true });
