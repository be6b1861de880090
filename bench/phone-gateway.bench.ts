// What the way through the door for phones costs: a film of 500 MB and a thousand small requests, against the same from the
// server itself.
import { once } from 'node:events';
import { appendFileSync, copyFileSync, readFileSync } from 'node:fs';
import { Agent, get, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { freePort } from '../local-backend/processes/free-port.ts';
import { startTestMediaServer } from '../server/test-media-server.ts';

const SIZE = 500 * 1024 ** 2;
const SMALL = 1000;
const ROUNDS = 5;

/**
 * The port is chosen before the server starts, since the server is told of it through its
 * environment.
 */
const door = await freePort();
const host = await startTestMediaServer({
  QUILLION_REMOTE_HOST: '127.0.0.1',
  QUILLION_REMOTE_PORT: String(door),
});
const { server, media, projectId } = host;
/**
 * Requests through the door carry the token from this pairing, while direct ones carry the
 * server's own.
 */
const { token } = await server.ask('/api/remote-mobile/open-pairing', {});

// A short film with a long empty box at its end.
const path = join(media.folder, 'long.mp4');
copyFileSync(media.film('short.mp4', { seconds: 1 }), path);
/**
 * A box in an MP4 file starts with its length in four bytes, most significant first, and then its
 * four-letter type. The length includes these eight bytes, so the loop below writes eight fewer.
 */
const box = Buffer.alloc(8);
box.writeUInt32BE(SIZE);
box.write('free', 4);
appendFileSync(path, box);
// Writing in pieces keeps the whole box out of memory. There are 499 pieces of 1 MiB and a last
// one that is eight bytes shorter.
for (let left = SIZE - 8; left > 0; left -= 1024 ** 2)
  appendFileSync(path, Buffer.alloc(Math.min(left, 1024 ** 2)));
const { assetId } = await host.imported('video', path);
const { streamPath } = await server.ask('/api/media/project-streams', {
  projectId,
  assetKey: `${projectId}:${assetId}`,
});

/**
 * Connections are kept and used again, so the small requests do not each pay for opening a new
 * one.
 */
const agent = new Agent({ keepAlive: true });
/**
 * The order matters: the report takes the first way as the direct one and the second as the one
 * through the door.
 */
const ways = [
  { port: Number(new URL(server.origin).port), token: server.token },
  { port: door, token },
] as const;
type Way = (typeof ways)[number];

/**
 * Resolves when the whole answer has arrived. A connection error before the response rejects, and
 * any status but 200 throws, so a quick refusal cannot count as a fast read.
 */
async function read({ port, token: own }: Way, asked: string): Promise<void> {
  const headers = { 'X-Quillion-Token': own };
  const [answer] = (await once(get({ port, path: asked, agent, headers }), 'response')) as [IncomingMessage];
  if (answer.statusCode !== 200) throw new Error(`${asked}: ${answer.statusCode}`);
  // The body is thrown away as it comes. Without a reader the stream would stay paused and its end
  // would never be reached.
  answer.resume();
  await once(answer, 'end');
}
const film = (way: Way) => read(way, streamPath);
const small = async (way: Way) => {
  for (let count = 0; count < SMALL; count += 1) await read(way, '/api/projects');
};

await report('a film of 500 MB', film, 1.3);
/**
 * Taken after the first report, so the films already read there do not count as growth.
 */
const before = memory();
for (let count = 0; count < ROUNDS; count += 1) await film(ways[1]);
console.log(`${ROUNDS} more films leave the server ${(memory() - before).toFixed(0)} MB larger`);
await report('a thousand small requests', small, 2);
await server.stop();
host.remove();
process.exit();

async function report(what: string, work: (way: Way) => Promise<void>, aim: number): Promise<void> {
  const times: [direct: number, through: number][] = [];
  // One untimed run over each way comes first, so neither pays for its first connection inside the
  // measurement.
  for (const way of ways) await work(way);
  // By turns, so that whatever else the machine does meets both.
  for (let round = 0; round < ROUNDS; round += 1) {
    times.push([await timed(work, ways[0]), await timed(work, ways[1])]);
  }
  // The times of each way are sorted on their own, so the two medians may come from different
  // rounds. With 5 rounds each is the third smallest.
  const [direct = 0, through = 0] = [0, 1].map(
    (at) => times.map((pair) => pair[at]!).toSorted((one, other) => one - other)[ROUNDS >> 1]!,
  );
  console.log(
    `${what} takes ${(through / direct).toFixed(2)} times as long through the door` +
      ` (${through.toFixed(0)} ms to ${direct.toFixed(0)} ms; at most ${aim})`,
  );
}

async function timed(work: (way: Way) => Promise<void>, way: Way): Promise<number> {
  const start = performance.now();
  await work(way);
  return performance.now() - start;
}

/** Of the server, in MB. */
function memory(): number {
  try {
    // Linux gives this value in kB, so 204800 becomes 200. Where the file cannot be read or has no
    // such line, the result is NaN and the report prints that.
    return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${server.pid}/status`, 'utf8'))?.[1]) / 1024;
  } catch {
    return Number.NaN;
  }
}
