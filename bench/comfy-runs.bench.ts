// What it costs that a generation is never lost: queueing against the bare requests, settling a film of 100 MB against its
// bare download, and asking for the running models beside 2000 finished runs.
import { createHash, randomUUID } from 'node:crypto';
import {
  appendFileSync,
  createWriteStream,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { startTestServer } from '../server/test-server.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';

const COMFY = 'http://127.0.0.1:18188';
const ROUNDS = 15;
const FILM_BYTES = 99 * 1024 ** 2;
const FINISHED = 2000;
const projectId = 'film';
const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;
/**
 * Whatever the work returns is dropped, so a caller that needs a result, such as a run's id,
 * assigns it to a variable outside.
 */
const timed = async (work: () => Promise<unknown>) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

if (!enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] })) {
  throw new Error('This machine gives no network of its own.');
}
const { root, remove } = copyComfyFolder({ loadMs: 0 });
const dataRoot = join(root, 'data');
mkdirSync(dataRoot);
const server = await startTestServer({
  QUILLION_COMFY_ROOT: root,
  QUILLION_PROJECT_ROOT: dataRoot,
  QUILLION_PROJECTS_ROOT: dataRoot,
});
const post = async (url: string, body: object) => {
  const answer = await fetch(url, { method: 'POST', body: JSON.stringify(body) });
  return answer.json() as Promise<{ prompt_id: string }>;
};
/**
 * This is the highest resident size the server has reached, in MB. It does not fall again, so the
 * difference between two readings tells how far the peak was raised in between, not what is in use
 * now.
 */
const memory = () =>
  Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${server.pid}/status`, 'utf8'))?.[1]) / 1024;

/**
 * The film is the picture's graph with two nodes added: `film` takes output 0 of `picture`, and
 * `save` takes output 0 of `film`. The ids in those links must match the keys of the graph.
 */
const film = textToImage();
film.film = { class_type: 'CreateVideo', inputs: { images: ['picture', 0], fps: 24 } };
film.save = {
  class_type: 'SaveVideo',
  inputs: { video: ['film', 0], filename_prefix: 'film', format: 'mp4', codec: 'h264' },
};
// The names given here return below in the workflow ids, `user:fox.json` and `user:film.json`.
for (const [name, graph] of Object.entries({ fox: textToImage(), film })) {
  const dataBase64 = Buffer.from(JSON.stringify(graph)).toString('base64');
  await server.ask('/api/comfyui/workflows/import', { filename: `${name}.json`, dataBase64 });
}
await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
await server.ask('/api/runtime/ensure', { kind: 'comfyui' });

/**
 * One counter serves both sides, so no seed is used twice: the first bare prompt gets 1 and the
 * first run by the server gets 2. A repeated prompt could be answered from ComfyUI's cache.
 */
let seed = 0;
const sampler = () => ({ node_id: 'sampler', parameter: 'seed', value: ++seed });
const bare: number[] = [];
const ours: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  bare.push(
    await timed(async () => {
      // The bare side asks for the queue, the statistics and the catalogue one after another,
      // sends the prompt and then writes one record to disk. The `flush` makes the write wait for
      // the disk.
      await (await fetch(`${COMFY}/queue`)).json();
      await (await fetch(`${COMFY}/system_stats`)).json();
      const catalogue = await (await fetch(`${COMFY}/object_info`)).json();
      const { prompt_id } = await post(`${COMFY}/prompt`, { prompt: textToImage({ seed: ++seed }) });
      writeFileSync(join(root, 'record.json'), JSON.stringify([prompt_id, textToImage(), catalogue]), {
        flush: true,
      });
    }),
  );
  const request = { projectId, workflowId: 'user:fox.json', inputValues: [sampler()] };
  let runId = '';
  // Only the answer to the queueing is timed. The parentheses let the arrow function assign to the
  // outer `runId`, which the wait on the next line needs.
  ours.push(await timed(async () => ({ runId } = await server.ask('/api/comfyui/runs', request))));
  // Waiting for the run stays outside the clock, and it keeps this run from still being at work
  // when the next round begins.
  await server.ask(`/api/comfyui/runs/${runId}/wait`, { projectId });
}
const queueing = median(ours) / median(bare);
console.log(
  `queueing: ${median(ours).toFixed(0)} ms, bare ${median(bare).toFixed(0)} ms; ${queueing.toFixed(1)} × (aim: at most 3)`,
);

const run = await server.ask('/api/comfyui/runs', {
  projectId,
  workflowId: 'user:film.json',
  inputValues: [sampler()],
});
// The film must be finished before its file is looked for in the output folder.
await server.ask(`/api/comfyui/runs/${run.runId}/wait`, { projectId });
const output = join(root, 'ComfyUI', 'output');
const name = readdirSync(output).find((file) => file.endsWith('.mp4'))!;
/**
 * The film is filled up to exactly 99 MiB. If the file made has 1 MiB, a box of 98 MiB is added.
 */
const padding = FILM_BYTES - statSync(join(output, name)).size;
const box = Buffer.alloc(padding);
// An MP4 box begins with its size as four big-endian bytes, the header included, and then its
// type. Players pass over a `free` box, so the film stays valid although it has grown.
box.writeUInt32BE(padding);
box.write('free', 4);
appendFileSync(join(output, name), box);
/**
 * The bare download also hashes every chunk and writes it to a file as it arrives, without holding
 * the whole film in memory.
 */
const download = await timed(async () => {
  const hash = createHash('sha256');
  const answer = await fetch(`${COMFY}/view?filename=${name}`);
  await pipeline(
    answer.body!,
    async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        yield chunk;
      }
    },
    createWriteStream(join(root, 'download.mp4')),
  );
});
/**
 * The peak is read right before settling, so what queueing and the earlier runs needed is not
 * charged to it.
 */
const before = memory();
const settling = await timed(async () => {
  const answer = await server.ask('/api/comfyui/outputs/promote', { projectId, runId: run.runId });
  // A refusal would come back quickly and pass for a fast settling, so it ends the benchmark.
  if (!answer.ok) throw new Error(answer.error);
});
console.log(
  `settling a film of 99 MB: ${settling.toFixed(0)} ms, its bare download ${download.toFixed(0)} ms; ` +
    `${(settling / download).toFixed(1)} × (aim: at most 3), ${(memory() - before).toFixed(0)} MB more memory (aim: at most 50)`,
);

const poll = async () => {
  const times: number[] = [];
  for (let round = 0; round < 30; round += 1) {
    times.push(await timed(() => server.ask(`/api/media/local-inference/activity?projectId=${projectId}`)));
  }
  return median(times);
};
/**
 * This has to be measured before the records below are written, when only the few runs made above
 * exist.
 */
const alone = await poll();
const records = join(dataRoot, '.quillion', 'comfy-runs', projectId);
const record = JSON.parse(readFileSync(join(records, `${run.runId}.json`), 'utf8'));
// Each record is a copy of the finished film's under a new id, set after the spread so that it
// replaces the old one and agrees with the name of its file.
for (let index = 0; index < FINISHED; index += 1) {
  const runId = randomUUID();
  writeFileSync(join(records, `${runId}.json`), JSON.stringify({ ...record, runId }, null, 2));
}
// The first round of asking after the records appear is thrown away, so the figure shows the
// lasting cost and not that of meeting 2000 new files.
await poll();
const beside = await poll();
console.log(
  `asking for running models: ${beside.toFixed(1)} ms beside ${FINISHED} finished runs, ${alone.toFixed(1)} ms alone; ` +
    `${(beside / alone).toFixed(1)} × (aim: at most 1.5)`,
);
// The server is stopped before the folders it works in are removed.
await server.stop();
server.remove();
remove();
