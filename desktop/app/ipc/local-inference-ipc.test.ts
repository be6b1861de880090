/*
 * Checks the merged list of local inference tasks with two real activities, one for the host and
 * one that plays the server behind a fake `invoke`. Switching `isServerUp` off makes requests
 * fail, which shows what the pages still see from the last answer or from the journal on disk.
 * Each test has its own root folder, so no journal reaches the next one.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import type { LocalInferenceSnapshot } from '../../../config/contracts/models/inference-activity.ts';
import { createLocalInferenceActivity } from '../../../local-backend/inference/local-inference.ts';
import { startForsakenInference } from '../../../local-backend/inference/test-inference.ts';
import { isProcessAlive } from '../../../local-backend/processes/process-alive.ts';
import { installLocalInferenceActivityIpc } from './local-inference-ipc.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-activity-'));
after(() => rmSync(folder, { recursive: true }));

type Handler = (sender: never, payload?: unknown) => unknown;
let root: string;
let handlers: Map<string, Handler>;
let server: ReturnType<typeof createLocalInferenceActivity>;
let isServerUp: boolean;
const asked: unknown[][] = [];

beforeEach(() => {
  root = mkdtempSync(join(folder, 'root-'));
  handlers = new Map();
  server = createLocalInferenceActivity();
  isServerUp = true;
  asked.length = 0;
});

/**
 * Called by each test and not in `beforeEach`, because the first one has to leave its forsaken
 * processes behind before the journal is opened. The activity given last keeps the tests off the
 * shared default one.
 */
function install(): void {
  const ipc = { handle: (channel: string, handler: Handler) => handlers.set(channel, handler) };
  // Requests are noted before the check, so failed ones count too. A POST stands for cancelling;
  // anything else gets the snapshot of the tasks.
  const invoke = async (...request: unknown[]) => {
    asked.push(request);
    if (!isServerUp) throw new Error('AGENT_BRIDGE_START_FAILED');
    return request[1] === 'POST' ? { ok: true, pending: true } : server.snapshot();
  };
  installLocalInferenceActivityIpc(ipc as never, invoke, root, createLocalInferenceActivity());
}

const ask = (name: string, payload?: unknown) =>
  handlers.get(`media:local-inference-${name}`)!(undefined as never, payload);
const activity = (payload?: unknown) => ask('activity', payload) as Promise<LocalInferenceSnapshot>;
/**
 * `observationLost` is missing on a task that is in plain sight, so it is read as false.
 */
const shown = async () =>
  (await activity()).tasks.map(({ taskId, canCancel, observationLost }) => [
    taskId,
    canCancel,
    observationLost ?? false,
  ]);

test('what an ended host left at work comes first, then the tasks of the server; each process cancels its own', async () => {
  const left = await startForsakenInference(root, 'desktop');
  install();
  server.begin({ taskId: 'film' }, () => {});
  const { instanceId, tasks } = await activity({ projectId: 'a b' });
  // The id is that of the host, a colon, then that of the server.
  assert.match(instanceId, new RegExp(`^[^:]+:${server.snapshot().instanceId}$`));
  // The film was begun without a label, so the default names it.
  assert.deepEqual(
    tasks.map(({ label = 'film' }) => label),
    ['forsaken', 'film'],
  );
  // The host ends its own processes and answers `pending: false` itself. The list of requests
  // below shows that just the film's cancelling went to the server.
  assert.deepEqual(await ask('cancel', tasks[0]), { ok: true, pending: false });
  assert.deepEqual(left.map(isProcessAlive), [false, false]);
  assert.deepEqual(await ask('cancel', { taskId: 'film' }), { ok: true, pending: true });
  assert.deepEqual(asked, [
    ['/api/media/local-inference/activity?projectId=a+b', 'GET', undefined],
    ['/api/media/local-inference/cancel', 'POST', { taskId: 'film' }],
  ]);
});

test('tasks of a server that can’t be asked stay in sight, by what it said or wrote last', async () => {
  install();
  isServerUp = false;
  // Neither an answer nor a journal exists yet, so the list falls back to `NOTHING_KNOWN`.
  assert.match((await activity()).instanceId, /:bridge-unavailable$/);
  isServerUp = true;
  server.begin({ taskId: 'told' }, () => {});
  assert.deepEqual(await shown(), [['told', true, false]]);
  isServerUp = false;
  assert.deepEqual(await shown(), [['told', false, true]]);
  // From here on the server writes its journal, which is newer than its last answer. That is how
  // "written" is seen although no request told of it.
  server.configure(root, 'bridge');
  server.begin({ taskId: 'written' }, () => {});
  assert.deepEqual(await shown(), [
    ['told', false, true],
    ['written', false, true],
  ]);
  // One successful call renews the last answer; after it, both tasks have to outlast the next
  // outage.
  isServerUp = true;
  await shown();
  isServerUp = false;
  assert.deepEqual(await shown(), [
    ['told', false, true],
    ['written', false, true],
  ]);
});
