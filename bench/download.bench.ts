// What it costs to download a file through all checks, against the bare request piped into a file.
import { once } from 'node:events';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { get, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { Worker } from 'node:worker_threads';
import { downloadRemoteMedia } from '../local-backend/network/remote-media-download.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';

const SIZE = 512 * 1024 ** 2;
const ROUNDS = 5;
const URL_OF_FILE = 'http://media.test/film';

// The address has to exist before the worker below can listen on it. Where no namespace can be
// made, the script says so and ends without measuring.
if (!enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['media.test', '11.0.0.1']] })) {
  console.log('this machine makes no namespaces');
  process.exit();
}

/** In a thread of its own, so that sending takes nothing from receiving. */
const server = new Worker(
  `const part = Buffer.alloc(1024 ** 2, 'film');
  require('node:http').createServer(async (request, response) => {
    response.writeHead(200, { 'Content-Length': ${SIZE}, 'Content-Type': 'video/mp4' });
    for (let sent = 0; sent < ${SIZE}; sent += part.length) {
      if (!response.write(part)) await require('node:events').once(response, 'drain');
    }
    response.end();
  }).listen(80, '11.0.0.1', () => require('node:worker_threads').parentPort.postMessage('ready'));`,
  { eval: true },
);
// The worker posts its message from the listen callback, so no request goes out before the port is
// open.
await once(server, 'message');

const folder = mkdtempSync(join(tmpdir(), 'fabrio-download-bench-'));
const targetPath = join(folder, 'film');
const bare: number[] = [];
const ours: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  bare.push(
    await timed(async () => {
      const [response] = (await once(get(URL_OF_FILE), 'response')) as [IncomingMessage];
      await pipeline(response, createWriteStream(targetPath));
    }),
  );
  // The limit equals the file's exact length, so the download just fits. Both runs write to the
  // same path, which `timed` frees after each.
  ours.push(
    await timed(() =>
      downloadRemoteMedia({ url: URL_OF_FILE, targetPath, maxBytes: SIZE, timeoutMs: 60_000 }),
    ),
  );
}
rmSync(folder, { recursive: true });
const [floor, time] = [median(bare), median(ours)];
console.log(
  `downloading ${SIZE / 1024 ** 2} MiB takes ${(time / floor).toFixed(2)} times as long as the bare request` +
    ` (${time.toFixed(0)} ms to ${floor.toFixed(0)} ms; at most 1.2)`,
);
// The worker still listens and would keep the process alive.
process.exit();

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  const time = performance.now() - start;
  // Removed after the clock is read, so that deleting isn't counted and the next run starts
  // without a file. Without `force` this throws if the work left nothing at the path.
  rmSync(targetPath);
  return time;
}

/**
 * Of 5 times the index is 5 >> 1 = 2, the third smallest.
 */
function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[numbers.length >> 1]!;
}
