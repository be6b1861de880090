// What plug-ins ask of the running server: the clip editor stores its state on a canvas of thousands of cards, beside a plain
// edit there; and a page loads one of its large files once more, beside a bare server that streams the same file.
import { createReadStream, mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { canvasOf, openServerForEdits } from './server-edits.ts';

const CARDS = 3000;
const FILE_BYTES = 20 * 1024 * 1024;
const AIM = 1.5;
const ROUNDS = 40;
/**
 * These steps run like the others but are not recorded, so of the 50 steps in a comparison the
 * last 40 count.
 */
const WARM_UP = 10;
const PROJECT = 'cards';

const server = await openServerForEdits();
const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

/** By turns, so that whatever else the machine does meets both. */
async function compare(
  name: string,
  ours: (step: number) => Promise<void>,
  plain: typeof ours,
): Promise<void> {
  // The first list belongs to the plug-in's work and the second to the plain work, in the order in
  // which each step runs them.
  const times: [number[], number[]] = [[], []];
  for (let step = 0; step < WARM_UP + ROUNDS; step += 1) {
    for (const [index, work] of [ours, plain].entries()) {
      const start = performance.now();
      await work(step);
      if (step >= WARM_UP) times[index]!.push(performance.now() - start);
    }
  }
  const [own, floor] = times.map(median) as [number, number];
  // A plain time of 4 ms allows up to 6 ms. A miss sets only the exit code, so the remaining
  // comparison still runs and the servers are still closed.
  const isMet = own <= AIM * floor;
  if (!isMet) process.exitCode = 1;
  console.log(
    `${name}: ${own.toFixed(1)} ms, ${(own / floor).toFixed(2)} times the plain ${floor.toFixed(1)} ms` +
      ` (aim ${AIM}${isMet ? '' : ', MISSED'})`,
  );
}

/**
 * The plain edits go to a project of their own with as many cards, so they do not change the
 * revision or the state of the one with the clip editor.
 */
const move = await server.createProject('plain', canvasOf(CARDS));
await server.createProject(PROJECT, canvasOf(CARDS));
const { revision: expectedRevision } = await server.ask(`/api/projects/${PROJECT}`);
const { nodeId } = await server.ask('/api/plugins/clip-studio/instantiate', {
  projectId: PROJECT,
  expectedRevision,
});
const clips = Array.from({ length: 200 }, (_, index) => ({
  id: `clip-${index}`,
  startTime: index,
  duration: 1,
}));
/**
 * Each commit names the baseline it builds on and its answer brings the next one. Only the first
 * has to be asked for, and the steps must run one after another.
 */
let baseline = await server.ask(
  `/api/plugins/clip-studio/state-baseline?projectId=${PROJECT}&nodeId=${nodeId}`,
);
await compare(
  `A clip state among ${CARDS} cards`,
  async (step) => {
    // The title changes with every step, so no commit stores the same state again.
    const state = { title: `Cut ${step}`, tracks: { v1: clips } };
    const body = { projectId: PROJECT, nodeId, baseline, state };
    const answer = await server.ask('/api/plugins/clip-studio/commit-state', body);
    baseline = answer.stateBaseline;
  },
  move,
);

const folder = join(server.folder, '.quillion/plugins/large');
mkdirSync(folder, { recursive: true });
const file = join(folder, 'model.bin');
writeFileSync(file, Buffer.alloc(FILE_BYTES, 'model'));
writeFileSync(
  join(folder, 'manifest.json'),
  JSON.stringify({ id: 'large', version: '1.0.0', name: 'Large', entry: 'model.bin' }),
);
/**
 * The floor opens the file anew for every request and sends it without checks or headers of its
 * own.
 */
const bare = createServer((_, response) => createReadStream(file).pipe(response));
// Port 0 lets the system choose a free one, so the address can be read only once the server is
// listening.
await new Promise<void>((resolve) => bare.listen(0, '127.0.0.1', resolve));
const fetchFrom = (address: string) => async () => {
  // The body is read to its end before the clock stops. Its length shows whether the whole file
  // came, which also catches an error page sent in its place.
  const { byteLength } = await (await fetch(address)).arrayBuffer();
  if (byteLength !== FILE_BYTES) throw new Error(`${byteLength} bytes came from ${address}`);
};
await compare(
  'A file of 20 MB once more',
  fetchFrom(`${server.origin}/api/plugins/large/static/model.bin`),
  fetchFrom(`http://127.0.0.1:${(bare.address() as AddressInfo).port}/`),
);
bare.close();
await server.close();
