import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerDesktopProviderIpc } from './agent-provider-ipc.ts';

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
