/*
 * Checks that readComfyState tells its states apart, without a running ComfyUI. Each case changes
 * a few sources over defaults in which nothing is found, nothing is starting and nothing answers,
 * and then compares only the state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyHealth } from './comfy-access.ts';
import { type ComfyStateSources, readComfyState } from './comfy-state.ts';
import { DEFAULT_INFERENCE_CONNECTION } from './settings/inference-connection.ts';

const READY: ComfyHealth = { ready: true, version: '0.3.68', busy: false, accelerator: { backend: 'cpu' } };

function sources(changes: Partial<ComfyStateSources> & { connection?: object }): ComfyStateSources {
  const { connection, ...others } = changes;
  return {
    readConnection: () => ({ ...DEFAULT_INFERENCE_CONNECTION, ...connection }),
    startableFolder: () => '',
    isStarting: () => false,
    probe: async () => ({ ready: false }),
    // Fails like a refused connection, so a remote case without an ask of its own must end as
    // away.
    ask: async () => {
      throw new Error('ECONNREFUSED');
    },
    ...others,
  };
}

test('what the chosen ComfyUI is doing is told apart', async () => {
  const folder = { startableFolder: () => '/comfy' };
  const elsewhere = { connection: { localComfyUrl: 'http://127.0.0.1:8188' } };
  const remote = { connection: { inferenceServiceMode: 'remote-comfyui', remoteComfyIp: '192.168.1.20' } };
  // One running entry and an empty queue are enough for busy in the last remote case.
  const answers: Record<string, object> = {
    '/system_stats': { json: { system: { comfyui_version: '0.3.26' } } },
    '/queue': { json: { queue_running: [[0]], queue_pending: [] } },
  };
  // The same silent probe gives not-found without a folder, stopped with one, and away on port
  // 8188, where the folder must not count. Too-old has to win although busy is reported too.
  for (const [state, changes] of [
    ['not-found', {}],
    ['stopped', folder],
    ['starting', { ...folder, isStarting: () => true }],
    ['ready', { probe: async () => READY }],
    ['busy', { probe: async () => ({ ...READY, busy: true }) }],
    ['busy', { probe: async () => ({ ready: false, isSilent: true }) }],
    ['too-old', { probe: async () => ({ ready: false, busy: false, isTooOld: true }) }],
    ['away', { ...folder, ...elsewhere }],
    ['away', remote],
    ['busy', { ...remote, ask: async ({ path }) => answers[path]! }],
  ] satisfies [string, Parameters<typeof sources>[0]][]) {
    assert.equal((await readComfyState(sources(changes))).state, state);
  }
});
