// How long the server takes to say that it is well while it searches 2,000 files for an agent, to when it rests.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startTestServer } from '../server/test-server.ts';

const FILES = 2000;
/**
 * The 95th percentile needs enough values above it: of 300 sorted times it is index 285, with 14
 * slower ones behind it.
 */
const LEAST = 300;

const server = await startTestServer();
const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
await server.ask('/api/projects', { projectId: 'film', initialDocument });
const { authorization } = await server.ask('/workspace/authorization');
const folder = join(authorization.projectRoot, '.quillion', 'projects', 'film', 'texts');
mkdirSync(folder);
/**
 * 43 characters * 500 make 21,500 bytes a file, and 43 MB in all 2,000. The query below occurs in
 * none of them.
 */
const text = 'Nothing to be found here, line after line.\n'.repeat(500);
for (let index = 0; index < FILES; index += 1) writeFileSync(join(folder, `${index}.txt`), text);

async function healthTimes(isOver: () => boolean): Promise<number> {
  const times: number[] = [];
  // Goes on until there are enough times and `isOver` agrees. With `() => true` it stops at
  // exactly 300.
  while (times.length < LEAST || !isOver()) {
    const begun = performance.now();
    await (await fetch(`${server.origin}/agent/health`)).arrayBuffer();
    times.push(performance.now() - begun);
  }
  return times.sort((one, other) => one - other)[Math.floor(times.length * 0.95)]!;
}

// A first run whose result is dropped, so that the times at rest don't include the start.
await healthTimes(() => true);
const rest = await healthTimes(() => true);
let isStopped = false;
/**
 * Runs beside the health requests: one search after the other until the flag is set, then the mean
 * time of a search. The first begins at once, so `count` is at least 1 when it divides.
 */
const searching = (async () => {
  let [count, begun] = [0, performance.now()];
  for (; !isStopped; count += 1)
    await server.ask('/workspace/search', { projectId: 'film', query: 'a lighthouse' });
  return (performance.now() - begun) / count;
})();
const busy = await healthTimes(() => true);
// Set before waiting, or the loop would never end. The search under way is still finished and
// counted.
isStopped = true;
const search = await searching;
console.log(
  `health while ${FILES} files are searched in ${search.toFixed(0)} ms: ${busy.toFixed(1)} ms (95 %), at rest ${rest.toFixed(1)} ms, ratio ${(busy / rest).toFixed(2)} (aim 3)`,
);
await server.stop();
server.remove();
