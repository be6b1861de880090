import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createDesktopApplicationLifecycle } from './application-lifecycle.ts';
import type { DesktopApplicationServices } from './application-services.ts';

test('an end that is taken back late opens again what it has closed', async () => {
  const events: string[] = [];
  const note = (event: string) => async () => void events.push(event);
  let stopped: object[] = [{ errorCode: 'TERMINATION_FAILED' }];
  const services = {
    projectStore: {
      drain: note('drain'),
      close: note('close'),
      resume: note('resume'),
      abortClose: note('abort'),
    },
    runtimeAuthority: {
      // Reads `stopped` anew at each call, so the test can change the outcome between the
      // attempts.
      async stopOwned() {
        events.push('stop');
        return stopped;
      },
    },
  } as unknown as DesktopApplicationServices;
  const lifecycle = createDesktopApplicationLifecycle({
    runtime: {
      app: { quit: note('quit') },
      dialogs: { message: async () => 0 },
    } as unknown as DesktopRuntime,
    ipc: { handle: () => () => {}, on: () => () => {}, value: () => () => {} },
    services,
    windows: [],
    prepareNetwork: async () => {},
    initialise: async () => {},
    onReady: () => false,
    createWindow: async () => {},
    reopen: () => events.push('reopen'),
    relaunch() {},
    async cancelUpdateDownload() {},
    dispose() {},
  });
  // Without this call `persistence()` gives nothing, and the requests below would be skipped.
  lifecycle.prepareShutdown();
  const logged = console.error;
  console.error = () => {};
  const update = await lifecycle.persistence()?.requestUpdate();
  console.error = logged;
  assert.equal(update?.closed, false);
  // `reopen` follows only because the stop had begun; an end cancelled earlier has closed no
  // services.
  assert.deepEqual(events, ['drain', 'close', 'stop', 'abort', 'resume', 'reopen']);
  assert.equal(lifecycle.isQuitting(), false);

  stopped = [];
  events.length = 0;
  assert.deepEqual(await lifecycle.persistence()?.request(undefined, true), { closed: true });
  assert.deepEqual(events, ['drain', 'close', 'stop', 'quit']);
  assert.equal(lifecycle.isQuitting(), true);
});
