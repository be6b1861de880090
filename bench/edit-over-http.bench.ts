// Moves one node of a canvas through the running server, as an agent does. The floor is a bare server that writes and
// flushes that canvas three times and answers with it. Both are also measured by what does not depend on other work of
// the machine: the processor time and the fresh memory pages that an edit takes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { canvasOf, openServerForEdits } from './server-edits.ts';

/**
 * From the number of nodes to the highest ratio aimed at. With `undefined` the size is measured,
 * but no aim is printed.
 */
const AIMS = new Map([
  [300, undefined],
  [2000, 2.5],
  [10000, 2],
]);
const EDITS = 60;
const WARM_UP = 15;
const TICKS_PER_SECOND = 100;

interface Target {
  pid: number;
  /**
   * Must settle only when the whole answer has arrived, since `measure` times it from outside.
   */
  edit(step: number): Promise<void>;
}

interface Measured {
  ms: number;
  /**
   * An average over the counted edits, as is the processor time, whereas `ms` is a median.
   */
  processorMs: number;
  pageFaults: number;
}

const server = await openServerForEdits();

/** What a process has used so far; nothing where the system doesn't say. */
function usageOf(pid: number): { ticks: number; pageFaults: number } {
  const path = `/proc/${pid}/stat`;
  // NaN passes through the sums below, so the times still get printed and only these figures show
  // as NaN.
  if (!existsSync(path)) return { ticks: Number.NaN, pageFaults: Number.NaN };
  // The program's name stands in brackets and may hold spaces, so counting starts behind it. Index
  // 0 is then the third field of the line: 11 and 12 are processor time in user and system mode, 7
  // the page faults that needed no disk.
  const fields = readFileSync(path, 'utf8').split(') ').at(-1)!.split(' ').map(Number);
  return { ticks: fields[11]! + fields[12]!, pageFaults: fields[7]! };
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

/** By turns, so that whatever else the machine does meets both. */
async function measure(targets: readonly Target[]): Promise<Measured[]> {
  const times = targets.map((): number[] => []);
  let before = targets.map(({ pid }) => usageOf(pid));
  for (let step = 0; step < WARM_UP + EDITS; step += 1) {
    // Read again once the warm-up is over, so that the usage covers exactly the 60 edits it is
    // divided by.
    if (step === WARM_UP) before = targets.map(({ pid }) => usageOf(pid));
    for (const [index, target] of targets.entries()) {
      const start = performance.now();
      await target.edit(step);
      if (step >= WARM_UP) times[index]!.push(performance.now() - start);
    }
  }
  return targets.map(({ pid }, index) => {
    const { ticks, pageFaults } = usageOf(pid);
    return {
      ms: median(times[index]!),
      processorMs: ((ticks - before[index]!.ticks) * 1000) / TICKS_PER_SECOND / EDITS,
      pageFaults: (pageFaults - before[index]!.pageFaults) / EDITS,
    };
  });
}

/**
 * PUT keeps a document in memory; any other request writes it to three files, flushes each and
 * sends it back. Port 0 lets the system pick a free one, which the program prints once it listens.
 */
const bareServer = spawn(
  process.execPath,
  [
    '--input-type=module',
    '-e',
    `import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
    import { createServer } from 'node:http';
    let body;
    const server = createServer(async (request, response) => {
      const parts = await request.toArray();
      if (request.method === 'PUT') body = Buffer.concat(parts);
      else for (const name of ['a', 'b', 'c']) {
        const file = openSync(process.argv[1] + '/' + name, 'w');
        writeSync(file, body);
        fsyncSync(file);
        closeSync(file);
      }
      response.end(request.method === 'PUT' ? '' : body);
    });
    server.listen(0, '127.0.0.1', () => console.log(server.address().port));`,
    server.folder,
  ],
  { stdio: ['ignore', 'pipe', 'inherit'] },
);
/**
 * `once` gives a list holding one buffer. Turned into a number, it goes through its text, and the
 * line break at the end is ignored.
 */
const bareOrigin = `http://127.0.0.1:${Number(await once(bareServer.stdout, 'data'))}`;

async function bareWrites(document: CanvasDocument): Promise<Target> {
  // The bare server holds one document at a time, so a target is good only until the next call of
  // this function.
  await fetch(bareOrigin, { method: 'PUT', body: JSON.stringify(document) });
  return {
    pid: bareServer.pid!,
    async edit() {
      // Reading the text to its end makes the transfer part of the time.
      await (await fetch(bareOrigin, { method: 'POST', body: '{}' })).text();
    },
  };
}

async function compare(name: string, count: number, projectId: string): Promise<void> {
  const document = canvasOf(count);
  const moved: Target = { pid: server.pid, edit: await server.createProject(projectId, document) };
  // Both get the same document, and the results come back in the order of the targets.
  const [edit, bare] = await measure([moved, await bareWrites(document)]);
  const aim = AIMS.get(count);
  console.log(
    `${name}: ${edit!.ms.toFixed(1)} ms, ${(edit!.ms / bare!.ms).toFixed(1)} × the bare writes and answer` +
      `${aim ? ` (aim ${aim})` : ''}; processor ${edit!.processorMs.toFixed(1)} ms, ` +
      `${(edit!.processorMs / bare!.processorMs).toFixed(1)} ×; ${edit!.pageFaults.toFixed(0)} page faults`,
  );
}

for (const count of AIMS.keys()) await compare(`one of ${count} nodes moved`, count, `bench-${count}`);

/**
 * A process of its own that cleans up again and again, 200 ms apart, until it is killed. Nothing
 * counts as wanted, and its clock runs two days ahead, so that age spares no fresh file. Each
 * removal holds the lock of the project `bench`.
 */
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
    server.projectsRoot,
  ],
  { stdio: ['ignore', 'ignore', 'inherit'] },
);
// The id must be `bench`, the folder and lock that the cleaner uses; under another one the two
// would not meet.
await compare('one of 2000 nodes moved while files are removed', 2000, 'bench');
// Both children run without end and would keep this process alive.
cleaner.kill('SIGKILL');
bareServer.kill('SIGKILL');
await server.close();
