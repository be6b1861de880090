/*
 * Runs the relay between a real test server and two fake windows, and counts the notices that each
 * window gets. Both subscribe, a chosen model has to reach each of them once, and then the server
 * is stopped and started while the second window closes. The counts afterwards show that the relay
 * connected again by itself, and that neither a closed nor an unsubscribed window hears more.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { startTestServer } from '../../server/test-server.ts';
import { createEvents } from '../runtime/events.ts';
import { createIpcRegistry } from '../runtime/ipc.ts';
import type { PageEvents } from '../runtime/page.ts';
import { registerModelProductEventsIpc } from './model-product-events.ts';

function windowOfTest() {
  // Notices pile up and are never cleared, so the counts below are totals over the whole test.
  const notices: JsonObject[] = [];
  const events = createEvents<PageEvents>();
  const page = {
    on: events.on,
    destroyed: false,
    send: (_channel: string, notice: JsonObject) => void notices.push(notice),
  };
  return {
    notices,
    sender: { page } as never,
    close: () => events.emit('left', undefined),
  };
}

async function until(holds: () => boolean): Promise<void> {
  for (let waited = 0; !holds(); waited += 20) {
    assert.ok(waited < 10_000, 'it never came');
    await wait(20);
  }
}

test('every window learns of another chosen model once, also after the server came back', async () => {
  const server = await startTestServer();
  after(() => server.remove());
  const ipc = createIpcRegistry();
  let isUp = true;
  // The port is read once here, so the server has to come back on the same one.
  const relay = registerModelProductEventsIpc({
    ipc,
    app: { on: () => undefined },
    requests: { getSessionToken: async () => server.token },
    services: { agentBridgePort: Number(new URL(server.origin).port) },
    isServerReady: () => isUp,
  });
  const choose = (modelId: string) => {
    const route = { source: 'local', providerId: 'comfyui', modelId };
    return server.ask('/api/comfyui/connection', { lastUsedMediaRoute: { kind: 'image', route } }, 'PUT');
  };
  const first = windowOfTest();
  const second = windowOfTest();
  const chosen = ({ notices }: typeof first) =>
    notices.filter(({ source }) => source === 'media-model-routes').length;
  const greeted = ({ notices }: typeof first) =>
    notices.filter(({ type }) => type === 'project.hello').length;

  ipc.send('model-products:subscribe', first.sender, []);
  ipc.send('model-products:subscribe', second.sender, []);
  await until(() => greeted(first) === 1);
  await choose('a');
  await until(() => chosen(first) === 1 && chosen(second) === 1);

  // Set before the stop, so that the relay keeps waiting instead of trying a server that is going
  // down.
  isUp = false;
  await server.stop();
  await server.start();
  isUp = true;
  second.close();
  await until(() => greeted(first) === 2);
  await choose('b');
  await until(() => chosen(first) === 2);
  assert.equal(chosen(second), 1);

  ipc.send('model-products:unsubscribe', first.sender, []);
  await choose('c');
  // That nothing comes can't be polled for, so a wrong notice gets 100 ms to arrive.
  await wait(100);
  assert.equal(chosen(first), 2);
  relay.dispose();
});
