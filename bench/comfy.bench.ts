// How long a request waits for ComfyUI, against the same process started by hand; and how fast the server answers others
// while the hardware is looked at. The ports are fixed, so it runs in a network of its own.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { probeComfy } from '../local-backend/comfy/comfy-health.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { startChild } from '../local-backend/processes/child-process.ts';
import { startTestServer } from '../server/test-server.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';

const PORT = 18188;
/**
 * This much is taken off the server's time before it is compared, as an allowance for one poll.
 * The process started by hand is asked every 5 ms and has no such wait.
 */
const POLL_MS = 500;
const ROUNDS = 5;
const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;
const timed = async (work: () => Promise<unknown>) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};
const untilAnswer = async (isReady: boolean) => {
  // It serves both ways: with `true` it waits until ComfyUI is ready, with `false` until it no
  // longer is.
  while ((await probeComfy(PORT)).ready !== isReady) await sleep(5);
};

if (!enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] })) {
  throw new Error('This machine gives no network of its own.');
}
const { root, remove } = copyComfyFolder();
const dataRoot = join(root, 'data');
mkdirSync(dataRoot);
// With a graphics card it starts whether or not its device is given.
const environment = {
  QUILLION_COMFY_ROOT: root,
  QUILLION_PROJECT_ROOT: dataRoot,
  TORCH_VERSION: '2.9.0+cu128',
};

/**
 * The floor is the time from starting the process to its first ready answer. The child is declared
 * outside the timed work so that it can be stopped after the clock, before the next round takes
 * the same port.
 */
const byHand: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  const command = join(root, 'python_embeded', 'python.exe');
  const args = ['-s', 'ComfyUI/main.py', '--cpu', '--port', String(PORT)];
  let child: ReturnType<typeof startChild> | undefined;
  byHand.push(
    await timed(async () => {
      child = startChild(command, args, { cwd: root, stdio: 'ignore' });
      await untilAnswer(true);
    }),
  );
  await child?.stop();
}

const server = await startTestServer({ ...environment, QUILLION_COMFY_IDLE_MS: '1' });
/**
 * The keys are themselves the `launchArgs` sent with each request, and the lists collect their
 * times. Both cases take turns in every round.
 */
const ensured: Record<string, number[]> = { '--cpu': [], '': [] };
for (let round = 0; round < ROUNDS; round += 1) {
  for (const [launchArgs, times] of Object.entries(ensured)) {
    const request = { kind: 'comfyui', launchArgs };
    times.push(await timed(() => server.ask('/api/runtime/ensure', request)));
    await server.ask('/api/runtime/release', request);
    // The next request must find no ComfyUI running, or it would be answered at once and measure
    // nothing. So the release is followed by a wait until the port is no longer ready, and by a
    // short pause.
    await untilAnswer(false);
    await sleep(200);
  }
}
await server.stop();
server.remove();

const floor = median(byHand);
console.log(`ComfyUI by hand: ready after ${floor.toFixed(0)} ms`);
for (const [launchArgs, times] of Object.entries(ensured)) {
  // With a median of 2500 ms and a floor of 1800 ms this gives (2500 − 500) / 1800 = 1.11, within
  // the aim of 1.20.
  const ratio = (median(times) - POLL_MS) / floor;
  const what = launchArgs ? 'its device is given' : 'its device is looked for first';
  console.log(
    `for a request, when ${what}: ${median(times).toFixed(0)} ms, ${ratio.toFixed(2)} × by hand and one poll (aim: at most 1.20)`,
  );
}

const probing = await startTestServer({ ...environment, TORCH_DELAY: '10' });
/**
 * The median of 200 questions, 20 ms apart, covers at least four seconds, so a few slow answers do
 * not move it, though a server that is held up for long does.
 */
const health = async () => {
  const times: number[] = [];
  for (let asked = 0; asked < 200; asked += 1) {
    times.push(await timed(() => probing.ask('/agent/health')));
    await sleep(20);
  }
  return median(times);
};
// The first series only warms up the server; its result is dropped.
await health();
const idle = await health();
/**
 * This is left running on purpose while the health is asked. The `catch` is attached at once
 * because stopping the server below may break the request off, and that must not end the
 * benchmark.
 */
const starting = probing.ask('/api/runtime/ensure', { kind: 'comfyui' }).catch(() => {});
// Half a second lets the request get under way before the busy series starts.
await sleep(500);
const busy = await health();
console.log(
  `the server's health while the hardware is looked at: ${busy.toFixed(2)} ms, ${(busy / idle).toFixed(2)} × the idle server (aim: at most 2)`,
);
// The server is stopped first, so the wait for the open request cannot last longer than the server
// does. The folders go when both are over.
await probing.stop();
await starting;
probing.remove();
remove();
