// What it costs to fetch a model, against the same body hashed and written and nothing more; how much faster a large file
// comes in parts from a host that limits each connection; and that no file is held in memory.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { get, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { Worker } from 'node:worker_threads';
import { createPinnedDownload } from '../local-backend/models/sources/pinned-download.ts';

/**
 * A model host in a worker thread serves bodies of one repeated pattern, and this thread downloads
 * them in three ways. First the pinned download alternates with a bare hash and write at full
 * speed, then one stream is compared with parts under a limited pace, and finally a 2 GiB file is
 * fetched while the memory is sampled. Every download goes to the same path, and timed removes the
 * file after each, so they can't overlap.
 */
const MIB = 1024 ** 2;
const SIZE = 512 * MIB;
const LARGE = 2048 * MIB;
const ROUNDS = 5;
const PACE = 128 * MIB;
const PATH = '/owner/name/resolve/main/model';

/** In a thread of its own, so that sending takes nothing from receiving. */
const host = new Worker(
  `import { parentPort } from 'node:worker_threads';
  import { startModelHost } from ${JSON.stringify(new URL('../stand-ins/model-host/model-host.ts', import.meta.url).href)};
  const part = Buffer.alloc(${MIB}, 'film');
  const file = (size) => ({ size, read: (start, end) => part.subarray(0, end - start) });
  const host = await startModelHost({ '${PATH}': file(${SIZE}), '${PATH}-large': file(${LARGE}) });
  parentPort.on('message', (pace) => {
    host.behave({ pace });
    parentPort.postMessage('done');
  });
  parentPort.postMessage(host.origin);`,
  { eval: true },
);
/**
 * The first message of the worker is its address, sent once the host is running. Later messages
 * only confirm a new pace.
 */
const [origin] = (await once(host, 'message')) as [string];
process.env.HF_ENDPOINT = origin;
/**
 * Waits for the confirmation, so the next download already meets the new pace. Calls mustn't
 * overlap, since the replies can't be told apart.
 */
const limit = async (pace: number) => {
  host.postMessage(pace);
  await once(host, 'message');
};

const folder = mkdtempSync(join(tmpdir(), 'fabrio-model-bench-'));
const target = join(folder, 'model');
const download = createPinnedDownload(fetch);
const digest = createHash('sha256');
// Hashes the body that the host sends, block by block, without holding 512 MiB. The four letters
// fit evenly into a MiB, so the pattern runs on unbroken from one block to the next.
for (let sent = 0; sent < SIZE; sent += MIB) digest.update(Buffer.alloc(MIB, 'film'));
const pin = { bytes: SIZE, sha256: digest.digest('hex'), anonymous: true };
const url = origin + PATH;
const stream = () => timed(() => download(url, target, pin));

try {
  const floors: number[] = [];
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    floors.push(await timed(() => hashAndWrite(url)));
    times.push(await stream());
  }
  const [floor, time] = [median(floors), median(times)];
  console.log(
    `fetching a model of ${SIZE / MIB} MiB takes ${(time / floor).toFixed(2)} times as long as hashing and writing` +
      ` it (${time.toFixed(0)} ms to ${floor.toFixed(0)} ms; at most 1.2)`,
  );

  // Each connection gets an eighth of PACE. Eight at once reach all of it, so the ideal ratio is 1
  // / 8 = 0.125, and the limit of 0.2 leaves room for the overhead.
  await limit(PACE / 8);
  const alone = await stream();
  const inParts = await timed(() => download(url, target, { ...pin, resumable: true }));
  console.log(
    `in 8 parts at once, from a host that limits each connection, it takes ${(inParts / alone).toFixed(2)} of the` +
      ` time of one stream (${inParts.toFixed(0)} ms to ${alone.toFixed(0)} ms; at most 0.2)`,
  );

  await limit(Number.POSITIVE_INFINITY);
  // Taken after the earlier downloads, so what the process already holds doesn't count. It covers
  // the whole process, the host's thread included.
  const before = process.memoryUsage().rss;
  let peak = before;
  const watch = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage().rss);
  }, 5);
  // Run through timed for the removal of the file; the time itself isn't used. No pin is given, so
  // there is no digest to compare with.
  await timed(() => download(`${url}-large`, target));
  clearInterval(watch);
  console.log(
    `fetching ${LARGE / MIB} MiB takes ${((peak - before) / MIB).toFixed(0)} MB more memory (at most 50)`,
  );
} finally {
  rmSync(folder, { recursive: true });
}
// The worker still listens for messages and would keep the process alive.
process.exit();

async function hashAndWrite(address: string): Promise<void> {
  // The host first answers with a redirect, and http.get doesn't follow one by itself, so the
  // second request is made by hand.
  const [redirect] = (await once(get(address), 'response')) as [IncomingMessage];
  const [response] = (await once(get(redirect.headers.location!), 'response')) as [IncomingMessage];
  const hash = createHash('sha256');
  // Passes each chunk on unchanged after hashing it, so the body is hashed and written in a single
  // pass.
  const hashing = new Transform({
    transform(chunk, _, done) {
      hash.update(chunk);
      done(null, chunk);
    },
  });
  // With flush the data is forced to disk before the file closes, and that time is part of the
  // floor.
  await pipeline(response, hashing, createWriteStream(target, { flush: true }));
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  const time = performance.now() - start;
  // After the clock has stopped. It throws if there is no file, so the work has to leave one at
  // target; the next download then starts without it.
  rmSync(target);
  return time;
}

function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[numbers.length >> 1]!;
}
