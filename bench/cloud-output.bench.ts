// Fetching a long film that a cloud provider made: the host's memory against the film's size, and the time against the bare
// download of the same file.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { Agent } from 'undici';
import { queryMediaProviderTask } from '../desktop/media/providers/media-requests.ts';

/**
 * This must stay a whole number of MiB: the worker sends parts of 1 MiB, and 200 of them give
 * exactly the announced `Content-Length`.
 */
const SIZE = 200 * 1024 ** 2;
const ROUNDS = 5;
/**
 * The address is pasted into the source text of the worker, so it is turned into a quoted literal.
 * It is absolute because evaluated code has no file of its own from which a relative import could
 * start.
 */
const LOOPBACK = JSON.stringify(new URL('../stand-ins/https/loopback.ts', import.meta.url).href);

/** In a thread of its own, so that sending takes nothing from receiving. */
const server = new Worker(
  `const part = Buffer.alloc(1024 ** 2, 'film');
  import(${LOOPBACK}).then(({ createHttpsServer }) => {
    const server = createHttpsServer(async (request, response) => {
      const { port } = server.address();
      const output = ['https://127.0.0.1:' + port + '/film.mp4'];
      if (request.url !== '/film.mp4') return response.end(JSON.stringify({ status: 'SUCCEEDED', output }));
      response.writeHead(200, { 'Content-Length': ${SIZE}, 'Content-Type': 'video/mp4' });
      for (let sent = 0; sent < ${SIZE}; sent += part.length) {
        if (!response.write(part)) await require('node:events').once(response, 'drain');
      }
      response.end();
    });
    server.listen(0, '127.0.0.1', () => require('node:worker_threads').parentPort.postMessage(server.address().port));
  });`,
  { eval: true },
);
/**
 * The worker listens on port 0, which lets the system pick a free one, and posts the number only
 * once it is listening. Requests after this line therefore find the server up.
 */
const [port] = await once(server, 'message');
const baseUrl = `https://127.0.0.1:${port}`;
/**
 * Only requests that pass through this agent skip the check of the certificate; `send` adds it to
 * each request, for our fetching and for the bare download alike.
 */
const dispatcher = new Agent({ connect: { rejectUnauthorized: false } });
const send: typeof fetch = (input, init) => fetch(input, { ...init, dispatcher } as RequestInit);
const settings = { provider: () => ({ providerId: 'runway', baseUrl, apiKey: 'key' }) };
const context = {
  providerId: 'runway',
  modelId: 'gen4_turbo',
  kind: 'video',
  endpoint: '/v1/text_to_video',
} as const;

async function ours(): Promise<void> {
  const query = { providerId: 'runway', taskId: '1', context };
  const { response } = await queryMediaProviderTask(settings, query, send);
  const { base64 } = response._media as { base64: string };
  // Base64 turns every 3 bytes, or a last incomplete group, into 4 characters. For 209,715,200
  // bytes that is 4 × 69,905,067 = 279,620,268, so a film cut short is noticed by length alone.
  if (base64.length !== 4 * Math.ceil(SIZE / 3)) throw new Error('incomplete');
}

async function bare(): Promise<void> {
  const { byteLength } = await (await send(`${baseUrl}/film.mp4`)).arrayBuffer();
  if (byteLength !== SIZE) throw new Error('incomplete');
}

async function median(work: () => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  // Of five sorted times this takes the one at index 2. The comparator is needed, as `sort` would
  // otherwise order numbers as text.
  return times.sort((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}

const before = process.memoryUsage().rss;
// The first fetch must come before any other download: `maxRSS` is the highest value in the life
// of the process, so a bare download made earlier would count in it.
await ours();
/**
 * `maxRSS` is given in KiB and `rss` in bytes, hence the factor. The worker shares this process,
 * but it is already listening when `before` is read.
 */
const peak = process.resourceUsage().maxRSS * 1024 - before;
const [floor, time] = [await median(bare), await median(ours)];
console.log(
  `a film of ${SIZE / 1024 ** 2} MiB takes ${(peak / SIZE).toFixed(1)} times its size in memory (at most 3.5), and ` +
    `${(time / floor).toFixed(2)} times the bare download (${time.toFixed(0)} to ${floor.toFixed(0)} ms; at most 2)`,
);
// The server in the worker would keep the process alive for good.
process.exit();
