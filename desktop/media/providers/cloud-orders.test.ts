/*
 * Sends orders through createCloudOrders to a provider opened by the test and checks what stays on
 * disk. Calling open again on the same folder plays a restart: the new instance shares only the
 * files with the former one, so whatever it knows must have been written down. The later tests
 * move the mocked clock to see when records go.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type {
  CloudMediaInput,
  MediaProviderSubmitRequest,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { createCloudOrders } from './cloud-orders.ts';
import { submitMediaProviderRequest } from './media-requests.ts';
import { answerJson, openTestProvider } from './test-provider.ts';

type Provider = Awaited<ReturnType<typeof openTestProvider>>;

function folderOf(context: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-orders-'));
  context.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** As after a start of the application. */
const open = (
  folder: string,
  { settingsFor, send }: Provider,
  formerIds?: Parameters<typeof createCloudOrders>[2],
) =>
  createCloudOrders(
    folder,
    (request, beforeLeaving) => submitMediaProviderRequest(settingsFor({}), request, send, beforeLeaving),
    formerIds,
  );

const orderOf = (
  nodeId: string,
  input: CloudMediaInput = { prompt: 'rain' },
): MediaProviderSubmitRequest => ({
  source: 'canvas',
  providerId: 'custom',
  kind: 'image',
  route: { modelId: 'some-model' },
  input,
  order: { orderId: randomUUID(), projectId: 'film', canvasId: 'film', nodeId },
});

test('an order is on record when it arrives, and its answer outlives the application', async (context) => {
  const folder = folderOf(context);
  const onRecord: string[][] = [];
  const provider = await openTestProvider(context, async (_, response) => {
    // The order file is written before the request goes out, so a second instance that lists while
    // the provider still holds the request already finds the fox.
    onRecord.push((await open(folder, provider).list('film')).map(({ nodeId }) => nodeId));
    answerJson(response, { data: [{ b64_json: 'cG5n' }] });
  });
  const request = orderOf('fox');
  const { orderId, projectId } = request.order!;
  await open(folder, provider).submit(request);
  assert.deepEqual(onRecord, [['fox']]);
  const later = open(folder, provider);
  assert.equal((await later.list('film'))[0]!.orderId, orderId);
  const { response } = await later.answer({ orderId, projectId });
  assert.deepEqual(response._media, { base64: 'cG5n', contentType: 'image/png' });
  await later.settle({ orderId, projectId });
  assert.deepEqual(await later.list('film'), []);
  assert.equal(provider.seen.length, 1);
});

test('what was paid for goes with its project to another id', async (context) => {
  const folder = folderOf(context);
  const provider = await openTestProvider(context, (_, response) =>
    answerJson(response, { data: [{ b64_json: 'cG5n' }] }),
  );
  const request = orderOf('fox');
  const { orderId } = request.order!;
  await open(folder, provider).submit(request);
  // Nothing is stored under older, so it is skipped; film has a folder and is brought along.
  const formerIds = async (id: string) => (id === 'next' ? ['older', 'film'] : []);
  const later = open(folder, provider, formerIds);
  assert.deepEqual(await later.list('other'), []);
  const [order, ...others] = await later.list('next');
  // The canvas had the same id as the project, film, so it changes with it; a canvas with an id of
  // its own would keep it.
  assert.deepEqual([order?.orderId, order?.canvasId, others], [orderId, 'next', []]);
  assert.ok((await later.answer({ orderId, projectId: 'next' })).response._media);
  assert.deepEqual(await later.list('film'), []);
});

test('what was surely not taken leaves no record; of anything else it is said where to look', async (context) => {
  const folder = folderOf(context);
  const provider = await openTestProvider(context, ({ body }, response) => {
    // A 422 is a refusal, and a 503 with a JSON error comes from the service itself; both drop the
    // record. A 502, a 503 in plain text and a cut connection leave open whether the order was
    // taken.
    if (body.includes('refused')) answerJson(response, { error: 'no' }, 422);
    else if (body.includes('fault')) answerJson(response, { error: 'oh' }, 502);
    else if (body.includes('busy')) answerJson(response, { error: { message: 'overloaded' } }, 503);
    else if (body.includes('gateway')) response.writeHead(503).end('upstream reset');
    else response.destroy();
  });
  const orders = open(folder, provider);
  await assert.rejects(orders.submit(orderOf('a', { prompt: 'refused' })), /^Error: media_provider_http_422/);
  // Had this one left, its prompt rain would have met the cut connection and its record would have
  // stayed, so the empty list below also shows that nothing was sent.
  await assert.rejects(orders.submit({ ...orderOf('b'), providerId: 'runway', route: { modelId: 'none' } }));
  await assert.rejects(orders.submit(orderOf('a', { prompt: 'busy' })), { code: 'media_provider_busy' });
  assert.deepEqual(await orders.list('film'), []);
  const unconfirmed = { code: 'media_provider_order_unconfirmed' };
  for (const prompt of ['fault', 'lost', 'gateway']) {
    const request = orderOf(prompt, { prompt });
    await assert.rejects(orders.submit(request), unconfirmed);
    await assert.rejects(open(folder, provider).answer(request.order!), unconfirmed);
  }
  assert.equal((await orders.list('film')).length, 3);
  // A month later its card, or its project, is gone.
  context.mock.timers.enable({ apis: ['Date'], now: Date.now() + 31 * 24 * 3600 * 1000 });
  // 31 days are more than the 30 that an order is kept, so it is left out; its file only gets an
  // oldSince at first.
  assert.deepEqual(await orders.list('film'), []);
});

test('what was paid for outlives a clock that was wrong for a while', async (context) => {
  const folder = folderOf(context);
  const provider = await openTestProvider(context, (_, response) =>
    answerJson(response, { data: [{ b64_json: 'cG5n' }] }),
  );
  const request = orderOf('fox');
  await open(folder, provider).submit(request);
  const now = Date.now();
  const day = 24 * 3600 * 1000;
  context.mock.timers.enable({ apis: ['Date'], now });
  const countAfter = async (days: number) => {
    context.mock.timers.setTime(now + days * day);
    return (await open(folder, provider).list('film')).length;
  };
  // On day 400 the order is left out and marked oldSince day 400, but not removed. Back on day 1
  // it is one day old and listed again.
  assert.deepEqual([await countAfter(400), await countAfter(1)], [0, 1]);
  assert.ok((await open(folder, provider).answer(request.order!)).response._media);
  // Day 31 lies before the mark of day 400, so the mark moves to 31. On day 33 it is two days old,
  // more than the one day of doubt, and both files go, so day 2 finds nothing.
  assert.deepEqual([await countAfter(31), await countAfter(33), await countAfter(2)], [0, 0, 0]);
});
