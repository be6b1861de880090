// What it costs to ask a local model's worker, against starting the same worker bare; and what a batch of speech saves when the
// model takes a second to load. Then how long others wait while large reference films are checked.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { hashInBlocks } from '../local-backend/files/metered-copy.ts';
import { createLocalInferenceActivity } from '../local-backend/inference/local-inference.ts';
import { validateAdapterManifest } from '../local-backend/models/adapters/adapter-manifest.ts';
import { requestEnvelope } from '../local-backend/models/workers/inference-protocol.ts';
import { createAdapterInvocation } from '../local-backend/models/workers/invoke-adapter.ts';
import { createApplicationResourceLayout } from '../local-backend/runtime/application-resources.ts';
import { installWorkers, speakingAdapter } from '../stand-ins/workers/worker-resources.ts';

const ROUNDS = 15;
const FILM_ROUNDS = 7;
const BATCH = '0123abcd-0000-4000-8000-000000000001';

const resources = installWorkers();
const folder = mkdtempSync(join(tmpdir(), 'fabrio-worker-bench-'));
const layout = createApplicationResourceLayout(resources.root);
const { invokeAdapter, shutdownAdapterSessions } = createAdapterInvocation(
  layout,
  createLocalInferenceActivity(),
);
const declared = speakingAdapter(resources.worker);
const adapter = validateAdapterManifest(declared, layout.workerRoot);
const payload = { model: { id: 'm', path: '/m' }, input: { prompt: 'hello world' }, outputDirectory: folder };
const speak = (options = {}) => invokeAdapter(adapter, 'generate', payload, options);

async function bare(): Promise<void> {
  const { command, args } = declared.runtime as { command: string; args: string[] };
  const worker = spawn(command, args, { stdio: ['pipe', 'ignore', 'ignore'] });
  // One line of JSON with the same payload that speak sends. Ending the input tells the worker
  // that nothing more will come.
  worker.stdin.end(`${JSON.stringify(requestEnvelope('generate', payload))}\n`);
  // The exit event can't have been missed, since nothing is awaited between spawning and
  // listening.
  await once(worker, 'exit');
}

const [alone, asked] = (await medians([bare, () => speak()], ROUNDS)) as [number, number];
// Set only now, because the comparison above has to run without the delay.
process.env.SPEAKING_WORKER_LOAD_MS = '1000';
const [loading] = (await medians([() => speak()], 3)) as [number];
// Not timed: the first line of the batch bears the loading, and the lines measured next share its
// id.
await speak({ audioBatch: { id: BATCH, last: false } });
const nextLine = () => speak({ audioBatch: { id: BATCH, last: false } });
const [second] = (await medians([nextLine], 3)) as [number];
// No line was sent as the last one, so the batch is still open and is ended here, before the loop
// is watched.
await shutdownAdapterSessions();

const film = join(folder, 'film.mp4');
writeFileSync(film, '');
// Lengthens the empty file to 1 GiB that reads as zeros, without writing that much from here.
truncateSync(film, 1024 ** 3);
const [waits, rests]: [number[], number[]] = [[], []];
for (let round = 0; round < FILM_ROUNDS; round += 1) {
  const begin = performance.now();
  waits.push(await longestWait(hashInBlocks(film)));
  // Rests for as long as the check has just taken. After a check of 800 ms the loop is watched at
  // rest for about 800 ms, so both maxima come from equal spans.
  rests.push(await longestWait(sleep(performance.now() - begin)));
}
const [checking, atRest] = [median(waits), median(rests)];
resources.remove();
rmSync(folder, { recursive: true });

console.log(
  `asking a worker takes ${(asked / alone).toFixed(2)} times as long as starting it bare (${asked.toFixed(0)} ms to` +
    ` ${alone.toFixed(0)} ms; at most 1.2), the second line of a batch ${(second / loading).toFixed(2)} times as long as a` +
    ` line of its own (at most 0.3); while 1 GiB of references is checked, others wait ${(checking - atRest).toFixed(0)} ms` +
    ` longer (at most 50)`,
);

/** In turns, so that a busy moment strikes all of them. */
async function medians(works: (() => Promise<unknown>)[], rounds: number): Promise<number[]> {
  const times = works.map(() => [] as number[]);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, work] of works.entries()) {
      const begin = performance.now();
      await work();
      times[index]!.push(performance.now() - begin);
    }
  }
  return times.map(median);
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}

/** How late the event loop is at the most. */
async function longestWait(work: Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  // The timer is due every millisecond. If something holds the loop for 40 ms, the next tick comes
  // at least 40 ms after the last, and that gap is kept if it is the longest. Ordinary lateness of
  // timers is in the figure too, which is why the resting value is subtracted in the end.
  const timer = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 1);
  await work;
  clearInterval(timer);
  return longest;
}
