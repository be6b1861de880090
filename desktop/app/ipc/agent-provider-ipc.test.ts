/*
 * Calls the handlers of the provider channels directly: a fake `ipc` puts each one in a map under
 * its channel, and the tests run them with small fakes of the settings and the refresh. The `as
 * never` casts let a test give just the collaborators that its handlers reach.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerDesktopProviderIpc } from './agent-provider-ipc.ts';

// The rejected `schedule` ends in the catch of `renewServer`, so both handlers still answer, and
// `save` turns `restartRequired` to false. The mock keeps the logged failure out of the test
// output.
test('a model service that was saved or removed is told as such, also when the server does not start anew', async (t) => {
  t.mock.method(console, 'error', () => {});
  const handlers = new Map<string, (sender: never, payload: unknown) => unknown>();
  registerDesktopProviderIpc({
    ipc: { handle: (channel: string, handler: never) => handlers.set(channel, handler) },
    agentProviderSettings: {
      save: () => ({ selectedProviderId: 'own', restartRequired: true }),
      remove: () => ({ providers: [] }),
    },
    agentBridgeRefresh: {
      // `async` turns the throw into a rejected promise, which is what the `.catch` on
      // `schedule()` takes.
      async schedule() {
        throw new Error('AGENT_BRIDGE_STOP_FAILED');
      },
    },
    memory: {},
  } as never);
  const ask = (name: string) => handlers.get(`agent-provider-settings:${name}`)!(undefined as never, {});
  assert.deepEqual(await ask('save'), { selectedProviderId: 'own', restartRequired: false });
  assert.deepEqual(await ask('remove'), { providers: [] });
});

test('a new service is saved with the key that was entered for its place to have pictures made', async () => {
  const handlers = new Map<string, (sender: never, payload: unknown) => unknown>();
  const keyFor = (address: unknown) => (address === 'https://api.test/v1' ? 'k' : '');
  const saved: unknown[] = [];
  registerDesktopProviderIpc({
    ipc: { handle: (channel: string, handler: never) => handlers.set(channel, handler) },
    agentProviderSettings: { save: (payload: { apiKey?: string }) => saved.push(payload.apiKey) },
    mediaProviderSettings: { keyFor },
  } as never);
  const service = { kind: 'cloud-api', baseUrl: 'https://api.test/v1' };
  // Each entry stops the known key in its own way: a key of its own, an id, another kind, and an
  // address for which `keyFor` gives an empty string.
  const others = [{ apiKey: 'own' }, { id: 'known' }, { kind: 'local-http' }, { baseUrl: 'https://b.test' }];
  for (const more of [{}, ...others]) {
    await handlers.get('agent-provider-settings:save')!(undefined as never, { ...service, ...more });
  }
  assert.deepEqual(saved, ['k', 'own', undefined, undefined, undefined]);
});
