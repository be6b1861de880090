// Work of the agent goes on after the next start, however the application ended in the middle of it, and no step is made twice. An
// endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { readAgentBridgeCredential } from '../local-backend/runtime/agent-bridge-credential.ts';
import { SILENCE } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import {
  applicationWithModel,
  beginConversation,
  newestRun,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const opened = await applicationWithModel({ after });
const { endpoint, setup } = opened;
let { page } = opened;
// Where the server says who it is.
process.env.HOME = setup.folder;

async function endServer(signal: NodeJS.Signals): Promise<void> {
  const first = Number(setup.environment.QUILLION_AGENT_PORT);
  // The one before may still hold its port: the next one takes another.
  for (let port = first; port < first + 8; port += 1) {
    const server = readAgentBridgeCredential(port);
    if (!server) continue;
    // One that was killed leaves its file behind, and its number to whatever program comes next.
    const health = await fetch(`http://127.0.0.1:${port}/agent/health`).catch(() => null);
    if ((await health?.json())?.pid === server.pid) return void process.kill(server.pid, signal);
  }
  assert.fail('no server answers');
}

const ENDS: readonly (readonly [name: string, said: string, end: () => Promise<void>])[] = [
  ['in its first process', 'Make two cards', setup.kill],
  ['with a wish that reads like talk', '做两张卡片', setup.kill],
  [
    'in its server, and then in all others',
    'Make two more cards',
    async () => {
      await endServer('SIGKILL');
      await sleep(300);
      await setup.kill();
    },
  ],
  [
    'in a server that is asked to end, and then in all others',
    'Make two other cards',
    async () => {
      await endServer('SIGTERM');
      await sleep(300);
      await setup.kill();
    },
  ],
];

for (const [at, [name, said, end]] of ENDS.entries()) {
  test(`an application that ends ${name} goes on with its work`, async () => {
    const add = (id: string) =>
      toolCall(
        'canvas.edit',
        { operations: [{ op: 'addNode', node: { id, type: 'text', position: { x: 0, y: 0 }, title: id } }] },
        id,
      );
    const [one, two] = [`one_${at}`, `two_${at}`];
    endpoint.play(add(one), { pieces: ['Now ', SILENCE] });
    const asked = endpoint.requests.length;
    await openChat(page);
    await beginConversation(page);
    await sayInChat(page, said);
    await endpoint.request(asked + 2);
    await end();
    endpoint.play(add(two), { pieces: [`Both cards of ${at}.`] });
    page = await setup.start();
    await until(async () => (await newestRun(page))?.status === 'completed', 'the end of the request');
    await openChat(page);
    await seenInChat(page, `Both cards of ${at}.`);
    const ids = (await nodesOf(page)).map(({ id }) => id).filter((id) => id.endsWith(`_${at}`));
    assert.deepEqual(ids, [one, two]);
    assert.equal(endpoint.requests.length, asked + 4);
  });
}

test('a server that ends alone is followed by another one, and the work goes on', async () => {
  endpoint.play({ pieces: ['Wait ', SILENCE] });
  const asked = endpoint.requests.length;
  await beginConversation(page);
  await sayInChat(page, 'Make a last card');
  await endpoint.request(asked + 1);
  endpoint.play({ pieces: ['There was no need for one.'] });
  await endServer('SIGTERM');
  await seenInChat(page, 'There was no need for one.');
});
