// Changing a picture and looking at a film against the bare ffmpeg calls, from request to answer; and sending a large file: the
// second time against the first, and how long others wait meanwhile.
import { execFileSync } from 'node:child_process';
import { closeSync, mkdtempSync, openSync, rmSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { startTestServer } from '../server/test-server.ts';

/**
 * A test server with one empty project is asked over HTTP, and its answers are timed against
 * ffmpeg run directly or against its own first answer. Each comparison makes its source file,
 * imports it for an asset id and then asks for the work, and all of them use the same project, so
 * they run strictly in turn. Server and folders are removed even after a failure. The limits are
 * only printed; a refused request throws.
 */
const LARGE_BYTES = 1024 ** 3;
const ROUNDS = 3;

const projectId = 'film';
const root = mkdtempSync(join(tmpdir(), 'fabrio-media-bench-'));
const server = await startTestServer();
try {
  // The project has to exist before anything can be imported into it.
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  await compareCrops();
  await compareLooks();
  await compareDeliveries();
} finally {
  await server.stop();
  server.remove();
  rmSync(root, { recursive: true, force: true });
}

async function imported(kind: string, sourcePath: string) {
  // Each import moves the project on, so the revision is asked for anew. It also goes into the
  // node id, which keeps the sources apart.
  const { revision } = await server.ask(`/api/projects/${projectId}`);
  const item = { kind, nodeId: `source-${revision}`, sourcePath };
  const answer = await server.ask('/api/assets/import', { projectId, expectedRevision: revision, ...item });
  if (!answer.ok) throw new Error(answer.error);
  return { projectId, assetId: answer.assetId as string, sourceNodeId: item.nodeId };
}

async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

async function compareCrops(): Promise<void> {
  const photo = join(root, 'photo.jpg');
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=s=4000x3000,noise=alls=20', '-frames:v', '1', photo);
  const source = await imported('image', photo);
  // A centred cut of 80 % each way: (4000 − 3200) / 2 = 400 and (3000 − 2400) / 2 = 300. The
  // request below names no rectangle, so the two are only alike while the action cuts the same
  // one.
  const crop = 'crop=w=3200:h=2400:x=400:y=300:exact=1';
  const bare = () => ffmpeg('-i', photo, '-vf', crop, '-frames:v', '1', join(root, 'bare.png'));
  const whole = async () => {
    const answer = await server.ask('/api/media/transform', { ...source, actionId: 'image.crop' });
    if (!answer.ok) throw new Error(answer.error);
  };
  const times: [bare: number, whole: number][] = [];
  // The elements of the array are evaluated from left to right, so the bare call has ended before
  // the request starts.
  for (let round = 0; round < ROUNDS; round += 1) times.push([await timed(bare), await timed(whole)]);
  // Takes the smallest of each column by itself; the two may come from different rounds.
  const [floor, ours] = [0, 1].map((at) => Math.min(...times.map((pair) => pair[at]!))) as [number, number];
  console.log(
    `crop of 12 megapixels: ffmpeg ${floor.toFixed(0)} ms, from request to node ${ours.toFixed(0)} ms; ` +
      `${(ours / floor).toFixed(2)} × (at most 1.5)`,
  );
}

async function compareLooks(): Promise<void> {
  const film = join(root, 'film.mp4');
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);
  // A key frame at least every 50 frames, which is 2 seconds at 25 frames a second, so reaching a
  // moment may mean decoding up to that much before it.
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=25:d=20', '-g', '50', film);
  const { assetId } = await imported('video', film);
  const look = async (more: object) => {
    const answer = await server.ask('/api/media/inspect', { projectId, assetId, ...more });
    if (!answer.ok) throw new Error(answer.error);
  };
  // Standing before the input, -ss seeks in the file instead of decoding all that precedes the
  // moment.
  const grab = (time: number) =>
    ffmpeg('-ss', String(time), '-i', film, '-vf', 'scale=1024:-1', '-frames:v', '1', join(root, 'grab.jpg'));
  const rounds = {
    bare: [] as number[],
    looks: [] as number[],
    first: [] as number[],
    second: [] as number[],
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    // Round 0 asks for 1.3, 8.3 and 15.3, round 2 for 3.3, 10.3 and 17.3. No moment comes twice in
    // these looks, so an earlier answer can't serve a later round, and all lie within the 20
    // seconds.
    const times = [round + 1.3, round + 8.3, round + 15.3];
    rounds.bare.push(await timed(() => times.forEach(grab)));
    rounds.looks.push(await timed(() => look({ times })));
    // Both calls ask for the same moment and size and differ in brightness alone. The second may
    // therefore gain from the frame, but not from the finished picture of the first.
    const graded = (brightness: number) =>
      timed(() => look({ times: [times[0]], maxDim: 512, colorSettings: { brightness } }));
    rounds.first.push(await graded(10));
    rounds.second.push(await graded(20));
  }
  // Object.values follows the order in which the keys of rounds were written, so these names must
  // keep the same order.
  const [bare, looks, first, second] = Object.values(rounds).map((each) => Math.min(...each)) as [
    number,
    number,
    number,
    number,
  ];
  console.log(
    `three moments of a film: ffmpeg ${bare.toFixed(0)} ms, seen after ${looks.toFixed(0)} ms; ` +
      `${(looks / bare).toFixed(2)} × (at most 1.3)`,
  );
  console.log(
    `colours of one moment: first ${first.toFixed(0)} ms, then ${second.toFixed(0)} ms; ` +
      `${(second / first).toFixed(2)} of the first (at most 0.5)`,
  );
}

async function compareDeliveries(): Promise<void> {
  const large = join(root, 'large.bin');
  // Creates the empty file, since truncateSync needs one that exists; it is then lengthened
  // without writing a gibibyte from here.
  closeSync(openSync(large, 'w'));
  truncateSync(large, LARGE_BYTES);
  const { assetId } = await imported('file', large);
  const firstByte = () =>
    timed(async () => {
      // Only one byte is asked for, so the time shows what happens before sending starts and not
      // the transfer.
      const headers = { 'X-Quillion-Token': server.token, Range: 'bytes=0-0' };
      await (
        await fetch(`${server.origin}/files/id/${assetId}?projectId=${projectId}`, { headers })
      ).arrayBuffer();
    });
  // Asks one small question after another and keeps the slowest answer. The end is looked at
  // between questions, so one that began in time still counts in full.
  const longestWait = async (isOver: () => boolean) => {
    let longest = 0;
    while (!isOver()) {
      const wait = await timed(async () => (await fetch(`${server.origin}/agent/health`)).arrayBuffer());
      longest = Math.max(longest, wait);
    }
    return longest;
  };
  const rested = performance.now() + 2000;
  const atRest = await longestWait(() => performance.now() > rested);
  let isDone = false;
  // Not awaited here, so the questions below run while the file is being prepared. The flag is set
  // in finally, so a failed delivery ends their loop too.
  const delivering = firstByte().finally(() => {
    isDone = true;
  });
  const meanwhile = await longestWait(() => isDone);
  // The second request starts only after the first has been answered. There are no rounds, because
  // an asset can be asked for the first time just once.
  const [first, second] = [await delivering, await firstByte()];
  console.log(
    `first byte of 1 GiB: ${first.toFixed(0)} ms, then ${second.toFixed(1)} ms; ${(second / first).toFixed(3)} of ` +
      `the first (at most 0.05); others waited at most ${meanwhile.toFixed(0)} ms ` +
      `(at most 50), ${atRest.toFixed(0)} ms at rest`,
  );
}
