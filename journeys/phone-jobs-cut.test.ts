// What a phone has the desktop make while the server, or all of the application, is taken away: it is paid for once, it arrives,
// and nothing begins by itself.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { newNodeGeometry } from '../renderer/canvas-engine/edits/node-factory.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { openCloudSetup, saveCloudKey } from './cloud-setup.ts';
import { card, takeShot } from './page-actions.ts';
import { doorForPhones, openPhone, type Phone, pairingLink } from './phone-page.ts';
import { changeCanvas } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
const film = readFileSync(media.film('fox.mp4'));
let setup: ApplicationSetup;
let phone: Phone;
let desktop: Page;
let hand: Page;
/**
 * The film task answers RUNNING until this is set. The film test sets it between the kill and the
 * restart, so the finished film can reach only the second run.
 */
let isMade = false;

/**
 * One provider plays both services, and the last branch takes every path not named before it, the
 * picture order among them. The handler may read `provider.baseUrl` because it runs on requests,
 * after the constant has its value.
 */
const provider = await openTestProvider({ after }, async ({ url }, response) => {
  if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
  else if (url === '/v1/text_to_video') answerJson(response, { id: 'task-1' });
  else if (url === '/v1/tasks/task-1') {
    const output = [`${provider.baseUrl}/film.mp4`];
    answerJson(response, isMade ? { status: 'SUCCEEDED', output } : { status: 'RUNNING' });
  } else {
    // Keeps the picture order open for four seconds, long enough to kill the server before the
    // answer.
    await sleep(4000);
    answerJson(response, { data: [{ b64_json: picture }] });
  }
});

const by = (providerId: string, modelId: string) => ({
  prompt: '一只船',
  mediaRoute: { source: 'cloud', providerId, modelId },
});
const CARDS = [
  newNodeGeometry('image', { x: 0, y: 0 }, by('openai-image', 'gpt-image-2'), { id: 'boat' }),
  newNodeGeometry('video', { x: 500, y: 0 }, by('runway', 'gen4_turbo'), { id: 'film' }),
];

before(async () => {
  setup = await openCloudSetup();
  // Has to precede `start()`, since a process takes over its environment when it is started.
  Object.assign(setup.environment, await doorForPhones());
  [desktop, phone] = await Promise.all([setup.start(), openPhone()]);
  await desktop.waitForSelector('.canvas-view');
  // Both keys lead to the same test provider, so `orders` counts pictures and films together.
  for (const id of ['openai-image', 'runway']) await saveCloudKey(desktop, provider.baseUrl, id);
  await changeCanvas(desktop, () => ({ nodes: CARDS, edges: [] }));
  hand = await phone.open(pairingLink(await pair()));
  await hand.waitForSelector('[data-node-id="boat"]');
});
after(async () => {
  await phone?.close();
  await setup.close();
});

/**
 * Both tests expect this as the phone's answer although the work itself arrives: what is lost is
 * the record of the request, not its result.
 */
const RECORD_GONE = '桌面端操作记录已失效，请先核对画布和运行记录。';

/**
 * Asks from within the desktop page, where the session token can be had. It reads `desktop` at
 * each call, so after a restart that variable must hold the new page first.
 */
const pair = () =>
  desktop.evaluate(async () => {
    const { agentBridgeOrigin, getAgentBridgeSessionToken } = window.localBackend!;
    const headers = {
      'X-Quillion-Token': String(await getAgentBridgeSessionToken!()),
      'Content-Type': 'application/json',
    };
    const path = `${agentBridgeOrigin}/api/remote-mobile/open-pairing`;
    return (await fetch(path, { method: 'POST', headers, body: '{}' })).json();
  });
/**
 * Counts over the whole file, not per test: 1 after the picture, 2 after the film.
 */
const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
/**
 * Turns a refusal into its message, so a caller can leave the promise pending through a kill and
 * compare the text later.
 */
const generate = (nodeId: string): Promise<string> =>
  hand.evaluate(
    (id) =>
      window.localBackend!.remoteDesktopNodeAction!({
        projectId: 'default',
        nodeId: id,
        action: 'generate',
      }).then(
        () => 'done',
        (error: Error) => error.message,
      ),
    nodeId,
  );

/** The server of this application, a process of its own. */
function serverProcess(): number | undefined {
  // Entries in `environ` end with a NUL. Without it, port 4100 would also match a process with
  // port 41000.
  const port = `QUILLION_AGENT_PORT=${setup.environment.QUILLION_AGENT_PORT}\0`;
  const read = (pid: string, name: string) => {
    // A process can end between the listing and the reading, or deny access. The empty text then
    // simply fails to match.
    try {
      return readFileSync(`/proc/${pid}/${name}`, 'utf8');
    } catch {
      return '';
    }
  };
  const found = readdirSync('/proc').find(
    (pid) =>
      /^\d+$/.test(pid) &&
      /agentBridge\.js/.test(read(pid, 'cmdline')) &&
      read(pid, 'environ').includes(port),
  );
  // Undefined while no server runs, which is the gap that the first test waits through.
  return found === undefined ? undefined : Number(found);
}

test('a picture arrives although the server that the phone asked is gone in the meantime', async () => {
  const made = generate('boat');
  // Killing earlier could hit the server before anything was ordered, and there would be nothing
  // to save.
  await until(() => orders() === 1, 'the order');
  const before = serverProcess()!;
  process.kill(before, 'SIGKILL');
  await desktop.waitForSelector(`${card('boat')} img`);
  // Neither no process nor the old one will do: it takes a different process number to show a new
  // server.
  await until(() => ![undefined, before].includes(serverProcess()), 'another server');
  assert.equal(await made, RECORD_GONE);
  await hand.waitForSelector('[data-node-id="boat"] img');
  await takeShot(hand, 'phone-after-server');
  assert.equal(orders(), 1);
});

test('a film that was ordered from the phone arrives after the application was taken away, and is ordered once', async () => {
  const made = generate('film');
  // A question about `task-1` shows that the application has already received the number of its
  // order, so it has something to resume.
  await until(
    () => provider.seen.some(({ url }) => url === '/v1/tasks/task-1'),
    'the first look at the film',
  );
  await setup.kill();
  isMade = true;
  desktop = await setup.start();
  await desktop.waitForSelector(`${card('film')} video`);
  await pair();
  assert.equal(await made, RECORD_GONE);
  await hand.waitForSelector('[data-node-id="film"]');
  await takeShot(hand, 'phone-after-crash');
  // Leaves time for a mistaken second order to show up before they are counted.
  await sleep(2000);
  assert.equal(orders(), 2);
});
