/*
 * Checks how calls of the pages become requests to the server. A fake `ipc` collects the handlers
 * that `registerForwardedIpc` sets up from the real operations, and a fake `invoke` returns,
 * records or rejects the path that it gets. No server runs: the tests judge the paths, and the
 * answers that come back through the handlers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OPERATIONS } from '../../../config/contracts/operations/index.ts';
import { registerForwardedIpc } from './forwarded-ipc.ts';

test('the model catalogue is asked for with what narrows it, and for nothing else', async () => {
  const handlers = new Map<string, (sender: never, ...args: unknown[]) => unknown>();
  const ipc = {
    isHandled: () => false,
    handle: (channel: string, handler: never) => handlers.set(channel, handler),
  };
  registerForwardedIpc({ ipc, requests: { invoke: async (path: string) => path } } as never);
  const ask = (...args: unknown[]) => handlers.get('model-catalog:get')!(undefined as never, ...args);
  assert.equal(await ask(), '/api/models');
  assert.equal(await ask('', { retryRuntime: true, productId: 7 }), '/api/models');
  // A space in a value becomes `+`, and a flag that is true becomes `1`. In the call before, the
  // empty category, the lone `retryRuntime` and `productId` leave no trace in the path.
  assert.equal(
    await ask('image', { modelId: 'a b', retryRuntime: true, indexOnly: true }),
    '/api/models?category=image&modelId=a+b&retryRuntime=1&indexOnly=1',
  );
});

test('a market out of reach is an answer, so that the skills of this machine are shown', async () => {
  const handlers = new Map<string, (sender: never, payload?: unknown) => unknown>();
  registerForwardedIpc({
    ipc: {
      isHandled: () => false,
      handle(channel: string, handler: never) {
        handlers.set(channel, handler);
        return () => {};
      },
    } as never,
    requests: { invoke: () => Promise.reject(new Error('skill_market_http_500')) } as never,
  });
  const ask = (channel: string) => Promise.resolve(handlers.get(channel)!(undefined as never));
  assert.deepEqual(await ask('skill-market:get'), {
    state: 'error',
    error: 'skill_market_http_500',
    skills: [],
    config: { enabled: false, indexUrl: '', timeoutMs: 8000 },
  });
  // A channel without an entry in `FALLBACKS` hands the same error on to the page.
  await assert.rejects(ask('skill-catalog:get'), { message: 'skill_market_http_500' });
});

test('no name in a call leads the server to another path than the one that the call is for', async () => {
  const asked: string[] = [];
  const handlers = new Map<string, (sender: never, payload?: unknown) => unknown>();
  registerForwardedIpc({
    ipc: {
      isHandled: () => false,
      handle: (channel: string, handler: never) => handlers.set(channel, handler),
    },
    requests: { invoke: async (path: string, method = 'GET') => asked.push(`${method} ${path}`) },
  } as never);
  // Takes the operations from the real table, so a new one with a name in its route is checked
  // without a change here.
  const named = Object.values(OPERATIONS).filter(
    ({ channel, route }) => handlers.has(channel) && /:\w+/.test(String(route)),
  );
  // If the filter found nothing, the loop below would pass without checking anything.
  assert.ok(named.length > 15);
  for (const { channel, route } of named) {
    // "GET /api/x/:id?y=1" gives the verb "GET" and the path "/api/x/:id"; the query is dropped.
    const [verb = '', path = ''] = String(route).split(/[ ?]/);
    const names = [...path.matchAll(/:(\w+)/g)].map(([, name]) => name!);
    // Slashes, a bare parent step, the same step in percent signs, which URL parsers also follow,
    // and the characters that begin a query or a fragment.
    for (const id of ['a/../../b', '..', '%2e%2e', 'a?b#c']) {
      asked.length = 0;
      const payload = Object.fromEntries(names.map((name) => [name, id]));
      // Starting inside `then` makes a handler that throws at once count as a refusal, just like
      // one that rejects.
      const refused = await Promise.resolve()
        .then(() => handlers.get(channel)!(undefined as never, payload))
        .then(
          () => false,
          () => true,
        );
      if (refused) continue;
      const [method, target = ''] = asked[0]!.split(' ');
      // `URL` resolves parent steps. `encodeURIComponent` leaves ".." as it is, so that id passes
      // only by being refused, while "%2e%2e" becomes "%252e%252e" and stays a plain name.
      const { pathname } = new URL(target, 'http://server');
      const expected = path.replaceAll(/:\w+/g, encodeURIComponent(id));
      assert.deepEqual([method, pathname], [verb, expected], channel);
    }
  }
});
